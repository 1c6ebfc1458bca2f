#include "ui/tray/about_dialog.h"

#include <gtest/gtest.h>

#include "config/testing.h"
#include "ui/testing.h"

namespace {

TEST(AboutDialog, growsWithWhatItShows) {
    TestApplication application;
    const TestSite site{{"WWWHOST", "support.example.com"}};
    AboutDialog dialog;
    const auto shown = [&] {
        for (int layout = 0; layout < 3; ++layout)  // each asks the next one
            QCoreApplication::processEvents();
        QStringList names;
        for (const auto* label : dialog.findChildren<QLabel*>())
            if (label->isVisible())
                names.append(label->objectName());
        return names.join(" ").toStdString();
    };
    const std::string always = "logoLabel label_2 label_3 buildLabel label_5 addressLabel ";
    dialog.show();
    EXPECT_EQ(shown(), always + "label_7");
    EXPECT_EQ(dialog.findChild<QLabel*>("addressLabel")->text(), "support.example.com");

    const int height = dialog.height();
    dialog.setStatus("connected <now>");
    dialog.setScheduleIndicatorVisible(true);
    EXPECT_EQ(shown(), always + "statusLabelLabel statusLabel vorlaScheduleIndicator label_7");
    EXPECT_GT(dialog.height(), height);
    dialog.setStatus("");
    dialog.setScheduleIndicatorVisible(false);
    EXPECT_EQ(shown(), always + "label_7");
    EXPECT_EQ(dialog.height(), height);
}

}  // namespace
