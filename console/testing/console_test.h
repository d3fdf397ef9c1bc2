// The fixture of the console's tests: a new installation, and its console.
//
//   TEST_F(ConsoleTest, AnOwnDnsServerNeedsAName) {
//     ui::Page& page = OpenPage("Anti-spam/Anti-spam settings", 1134);
//     ui::user::Click(page.Button(1280));
//     host_.ExpectBox(472);
//     EXPECT_FALSE(page.sheet()->Apply());
//   }
#pragma once

#include <gmock/gmock.h>

#include "console/testing/console_driver.h"
#include "platform/testing/installation.h"

namespace console {

class ConsoleTest : public testing::Test, public testing_support::TestInstallation, public ConsoleDriver {};

}  // namespace console
