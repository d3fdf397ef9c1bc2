// The pages of the update servers and the proxy, and the check for updates against a real web server and proxy.
#include "console/testing/console_test.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/testing/files.h"
#include "platform/testing/proxy_server.h"
#include "update/testing/update_server.h"

namespace console {
namespace {

using namespace testing;
using namespace ui::user;
using testing_support::ProxyServer;

// Its lastbuild of 7 is the number that the proxy test stores as Build. With 7 published as the
// newest build too, the check there ends in box 303.
constexpr char kOnePatch[] =
    "<patches><patch><patchnameid>One</patchnameid><patchcreationdate>2026-12-01</patchcreationdate>"
    "<patchlink>https://example.com/1</patchlink><lastbuild>7</lastbuild></patch></patches>";

class UpdatePagesTest : public ConsoleTest {
 protected:
  // `below` is appended to the product key as it stands, so it begins with a backslash, or is
  // empty for the product key itself.
  static sys::RegKey Key(const std::u16string& below) {
    sys::RegKey key;
    key.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + below);
    return key;
  }
  ui::Page& Updates() { return OpenPage("General/General settings", 1145); }

  // The dialog is modal, so what is done in it must be set up before the click that opens it. This
  // changes only the page's copy of the proxy; the table gets it when the sheet is applied.
  void EnterProxy(ui::Page& page, WORD port, const std::string& password) {
    host_.ExpectDialog(1181, [=](ui::Dialog& dialog) {
      // A second call on the same page finds both boxes ticked by the first, and another click
      // would switch them off again.
      for (const int check : {1263, 1431})
        if (!dialog.Button(check).checked()) Click(dialog.Button(check));
      Type(dialog.Edit(1381), u"127.0.0.1");
      Type(dialog.Edit(1430), text::Format(u"%d", port));
      Type(dialog.Edit(1432), text::FromUtf8(ProxyServer::kUser));
      Type(dialog.Edit(1171), text::FromUtf8(password));
      Click(dialog.Button(ui::kOk));
    });
    Click(page.Button(1423));
  }

  // One whole check: opens the page, starts the check and expects its dialog and then `box`. The
  // sheet is closed at the end so that the next call can open it afresh.
  void CheckNow(int box) {
    ui::Page& page = OpenPage("General/Update checks", 6792);
    host_.ExpectDialog(10053, [](ui::Dialog& dialog) {
      // Escape must not close the dialog while the check is running.
      ui::user::Key(dialog, ui::KeyCode::kEscape);
      EXPECT_TRUE(dialog.is_open());
    });
    host_.ExpectBox(box);
    Click(page.Button(1149));
    host_.Verify();
    page.sheet()->Cancel();
  }
};

TEST_F(UpdatePagesTest, OneServerOfTheShownTypeIsPreferred) {
  EXPECT_TRUE(Updates().Item(1329).visible());
  frame().sheet()->Cancel();
  // 'ftp' is of type 0 and preferred among its own type. The page shows type 1, so it must neither
  // list 'ftp' nor change it.
  config_->Execute(u"INSERT INTO au_servers (server, preferred, type) VALUES ('a', 0, 1), ('ftp', 1, 0), ('b', 1, 1)");
  ui::Page& page = Updates();
  EXPECT_FALSE(page.Item(1329).visible());
  EXPECT_EQ(page.Combo(1328).text(), u"b");
  Choose(page.Combo(1328), u"a");
  EXPECT_TRUE(page.sheet()->Apply());
  // Choosing 'a' takes the mark from 'b' alone; 'ftp' keeps its 1 because only rows of the chosen
  // server's type are updated.
  EXPECT_THAT(Stored(u"au_servers", {u"server", u"preferred"}), ElementsAre("a|1", "ftp|1", "b|0"));
}

TEST_F(UpdatePagesTest, ARefusedOrCancelledProxyLeavesNothing) {
  ui::Page& page = Updates();
  Type(page.Edit(1466), u"9");
  // The space in "a b" makes the password one that may not be stored, box 48. The 200 letters pass
  // that test but cannot be encrypted, box 23222.
  for (const auto& [password, box] : {std::pair<std::string, int>{"a b", 48}, {std::string(200, 'x'), 23222}}) {
    EnterProxy(page, 3128, password);
    host_.ExpectBox(box);
    EXPECT_FALSE(page.sheet()->Apply());
  }
  // The 9 typed above is not stored either: the password is refused before anything is written, so
  // the 3 of a new installation stays.
  EXPECT_THAT(Stored(u"au_settings", {u"consec_failures"}), ElementsAre("3"));
  EnterProxy(page, 3128, "good");
  page.sheet()->Discard();

  // A new page with another change is saved here. The proxy row staying "0|" shows that the
  // discarded proxy did not live on into the next sheet.
  Type(Updates().Edit(1466), u"9");
  EXPECT_TRUE(frame().sheet()->Ok());
  EXPECT_THAT(Stored(u"proxy_settings", {u"proxy_enabled", u"proxy_address"}), ElementsAre("0|"));
}

TEST_F(UpdatePagesTest, TheProxyAndTheServerFollowOthersUntilTheyAreChangedHere) {
  config_->Execute(u"INSERT INTO au_servers (server, preferred, type) VALUES ('a', 0, 1), ('b', 1, 1)");
  ui::Page& page = Updates();
  // Makes 'a' the preferred server and `proxy` the stored address, as another console would, then
  // refreshes the page and returns what its label says.
  const auto set_by_others = [&](const char16_t* proxy) {
    config_->Execute(u"UPDATE au_servers SET preferred = (server = 'a')");
    config_->Execute(text::Format(u"UPDATE proxy_settings SET proxy_enabled = 1, proxy_address = '%s'", proxy));
    page.OnRefresh();
    return text::ToUtf8(page.Label(1424).text());
  };
  EXPECT_THAT(set_by_others(u"one.example"), HasSubstr("one.example"));
  EXPECT_EQ(page.Combo(1328).text(), u"a");
  EXPECT_FALSE(page.modified());
  // From here on the choice of 'b' is the page's own, so the next refresh must not bring back 'a'.
  // The proxy is still untouched and goes on following the table.
  Choose(page.Combo(1328), u"b");
  EXPECT_THAT(set_by_others(u"two.example"), HasSubstr("two.example"));
  // These come after the last refresh, so the page knows neither. Applying must keep
  // three.example, not write back two.example, and must take the preference from 'c' although the
  // page never listed it.
  config_->Execute(u"UPDATE proxy_settings SET proxy_address = 'three.example'");
  config_->Execute(u"INSERT INTO au_servers (server, preferred, type) VALUES ('c', 1, 1)");
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"proxy_settings", {u"proxy_address"}), ElementsAre("three.example"));
  EXPECT_THAT(Stored(u"au_servers", {u"server", u"preferred"}), ElementsAre("a|0", "b|1", "c|0"));

  EnterProxy(page, 3128, "good");
  EXPECT_THAT(set_by_others(u"four.example"), HasSubstr("127.0.0.1"));
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"proxy_settings", {u"proxy_address"}), ElementsAre("127.0.0.1"));
}

TEST_F(UpdatePagesTest, WithoutAnAddressTheCheckLeadsToTheHelp) {
  host_.ExpectBox(23231);
  // CheckNow would not do here, since it expects the dialog of a running check.
  Click(OpenPage("General/Update checks", 6792).Button(1149));
  EXPECT_THAT(host_.help_numbers, ElementsAre(20204));
}

TEST_F(UpdatePagesTest, WhatWasNotLookedForIsSaid) {
  update_testing::UpdateServer server;
  server.PublishPatches("<patches/>");
  // Only the patch list has an address so far. Below it is the other way round, and each half has
  // a box of its own for what was left out.
  CheckNow(23233);
  Key(u"\\Config").SetText(u"PatchListUrl", u"");
  Key(u"\\Config").SetText(u"NewBuildUrl", text::FromUtf8(server.Url("build.txt")));
  server.Publish("build.txt", "0");
  CheckNow(23232);
}

TEST_F(UpdatePagesTest, TheCheckTellsItsOutcomesApartThroughAProxy) {
  update_testing::UpdateServer server;
  const ProxyServer proxy;
  Key(u"").SetNumber(u"Build", 7);
  Key(u"\\Config").SetNumber(u"Debug", 1);
  Key(u"\\Rules\\WEBSITES\\COMPANY").SetText(u"DOWNLOAD", u"https://example.com/get");
  EnterProxy(Updates(), proxy.port(), ProxyServer::kPassword);
  ASSERT_TRUE(frame().sheet()->Ok());

  // Build 7 is installed. 10 is newer only if compared as a number, since as text it would sort
  // before 7. Line ends after the number do no harm, while a page of HTML, an empty file and a
  // patch list cut short all count as failures, box 304.
  const struct {
    const char *build, *patches;
    int box;
  } cases[] = {{"10\n", kOnePatch, 301},    {"7\r\n", kOnePatch, 303}, {"6", "<patches/>", 300},
               {"<html>8", kOnePatch, 304}, {"", kOnePatch, 304},      {"7", "<patches>", 304}};
  for (size_t i = 0; const auto& c : cases) {
    SCOPED_TRACE(c.build);
    // The names run from build0.txt to build5.txt; the proxy's log is searched for the first one
    // below.
    const std::string name = text::Format("build%d.txt", int(i++));
    server.Publish(name, c.build);
    Key(u"\\Config").SetText(u"NewBuildUrl", text::FromUtf8(server.Url(name)));
    server.PublishPatches(c.patches);
    CheckNow(c.box);
  }
  // Just two of the six checks may lead to the address stored under DOWNLOAD.
  EXPECT_THAT(host_.addresses, ElementsAre(u"https://example.com/get", u"https://example.com/get"));
  // Both kinds of file must have gone through the proxy, not straight to the server.
  EXPECT_THAT(proxy.Log(), AllOf(HasSubstr("build0.txt"), HasSubstr("patches.xml")));

  server.PublishPatches("<patches/>");
  EnterProxy(Updates(), proxy.port(), "wrong");
  ASSERT_TRUE(frame().sheet()->Ok());
  // The server still has good files, so only the refused password can make this check fail.
  CheckNow(304);
  EXPECT_THAT(text::ToUtf8(host_.boxes.back().text), HasSubstr("newest build cannot be fetched"));
  // Looks through each file in the log folder, after checks with both the right and the wrong
  // password.
  EXPECT_THAT(testing_support::FilesIn(sys::LogFolder()), Each(Not(HasSubstr(ProxyServer::kPassword))));
}

}  // namespace
}  // namespace console
