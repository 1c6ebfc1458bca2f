#pragma once

#include <QScreen>

#include "ui/application.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

// The application for one test, on a screen that nobody sees.
using TestApplication = HarlApplication;

#ifdef __SANITIZE_ADDRESS__
// That screen is forgotten by Qt.
inline const bool isScreenIgnored = (qAddPreRoutine([] {
                                         if (auto* screen = QGuiApplication::primaryScreen())
                                             __lsan_ignore_object(screen);
                                     }),
                                     true);
#endif
