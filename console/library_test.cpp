// The console as its program finds it: a library that is registered for its class.
#include "console/framework/snapin_ids.h"
#include "console/testing/console_test.h"
#include "platform/system/loader.h"

namespace console {
namespace {

TEST_F(ConsoleTest, TheLibraryIsFoundByItsClassAndHasThePages) {
  auto* const can_unload = sys::Module::Load("cfgconsole.dll").Find<HRESULT()>("DllCanUnloadNow");
  {
    ui::Frame frame(CLSID_Snapin);
    const ui::About about = frame.about();
    EXPECT_EQ(about.name, frame.root().name);
    EXPECT_TRUE(about.description.starts_with(about.name));
    EXPECT_EQ(about.version, u"15.0");

    EXPECT_TRUE(frame.FollowLink(u"console:Anti-spam/Anti-spam settings#1134"));
    ASSERT_EQ(host_.sheets.size(), 1u);
    EXPECT_EQ(host_.sheets[0]->page().id(), 1134);
    EXPECT_EQ(can_unload(), S_FALSE);
  }
  EXPECT_TRUE(host_.sheets.empty());
  EXPECT_EQ(can_unload(), S_OK);
}

}  // namespace
}  // namespace console
