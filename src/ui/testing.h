#pragma once

#include <QScreen>

#include "ui/application.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

// The application for one test, on a screen that nobody sees.
class TestApplication : public HarlApplication {
public:
    TestApplication() {
#ifdef __SANITIZE_ADDRESS__
        __lsan_ignore_object(primaryScreen());  // which Qt's invisible screen forgets
#endif
    }
};
