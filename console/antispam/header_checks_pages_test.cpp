// The own rules of the header checks' two pages.
#include "console/testing/console_test.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;

constexpr char kNode[] = "Anti-spam/Filters/Header checks";

using HeaderChecksPagesTest = ConsoleTest;

TEST_F(HeaderChecksPagesTest, ALimitMustFitItsColumn) {
  // Each row names a page, the tick that goes with the number, the number's field, the message
  // that refuses it and the column it ends in. The middle row tries an empty text instead of 0,
  // because that field is bound without a lowest value.
  const struct {
    int page, check, edit, refusal;
    const char16_t* column;
    const char16_t* too_low;
  } kLimits[] = {{10024, 1017, 1021, 243, u"maxrecipcount", u"0"},
                 {10024, 1080, 1022, 20006, u"remoteimage_bytecount", u""},
                 {10046, 1020, 1022, 255, u"numaddr", u"0"}};
  for (const auto& limit : kLimits) {
    ui::Page& page = OpenPage(kNode, limit.page);
    Click(page.Button(limit.check));
    // The largest signed 32-bit number is 2147483647. The first of these is one too many, and
    // 4294967295 would turn into -1 if it were squeezed into 32 bits.
    for (const char16_t* number : {limit.too_low, u"2147483648", u"4294967295"}) {
      Type(page.Edit(limit.edit), number);
      host_.ExpectBox(limit.refusal);
      EXPECT_FALSE(page.sheet()->Apply());
    }
    Type(page.Edit(limit.edit), u"2147483647");
    ASSERT_TRUE(page.sheet()->Ok());
    EXPECT_THAT(Stored(u"SELECT * FROM antispam2", {limit.column}), ElementsAre("2147483647"));
  }
}

TEST_F(HeaderChecksPagesTest, WhatTheFilterTakesForOnStaysOn) {
  // Any value but 0 has to load as a tick. The click on another box makes the page save, and the
  // -1 is then written back as 1.
  config_->Execute(u"UPDATE edt SET embeddedgifblocker_enabled = -1");
  ui::Page& page = OpenPage(kNode, 10046);
  Click(page.Button(1383));
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM edt", {u"embeddedgifblocker_enabled", u"checkpdfspam_enabled"}),
              ElementsAre("1|1"));
}

TEST_F(HeaderChecksPagesTest, TheExceptionsAreStoredAsTheyStoodAtOk) {
  // The NULL entry must do no harm: it takes up no row in the list, and it is gone after the save.
  config_->Execute(u"INSERT INTO antispam2_recinsubjex VALUES ('Sales@example.com'), (NULL), ('old@example.com')");
  ui::Page& page = OpenPage(kNode, 10046);
  const auto add = [this](ui::Dialog& list, const char16_t* address) {
    host_.ExpectDialog(10022, [=](ui::Dialog& entry) {
      Type(entry.Edit(216), address);
      Click(entry.Button(ui::kOk));
    });
    if (address[0] == 's') host_.ExpectBox(230);
    Click(list.Button(1120));
  };
  Click(page.Button(1079));
  // The expectation is set before the click that opens the dialog, because its callback plays the
  // user while the dialog is open.
  host_.ExpectDialog(1049, [&](ui::Dialog& list) {
    add(list, u"info@example.com");
    add(list, u"sales@example.com");
    ui::user::Select(list.Rows(1001), {1});
    host_.ExpectBox(127);
    Key(list.Rows(1001), ui::KeyCode::kDelete);
    ClickHeader(list.Rows(1001), 0);
    Click(list.Button(ui::kOk));
  });
  Click(page.Button(1082));
  host_.ExpectDialog(1049, [&](ui::Dialog& list) {
    add(list, u"never@example.com");
    host_.ExpectBox(20008, ui::kNo);
    Key(list, ui::KeyCode::kEscape);
    host_.ExpectBox(20008, ui::kYes);
    Key(list, ui::KeyCode::kEscape);
  });
  Click(page.Button(1082));
  // This row arrives after the list was edited, and the save must keep it, so it cannot simply
  // replace the whole table with what the page shows.
  config_->Execute(u"INSERT INTO antispam2_recinsubjex VALUES ('theirs@example.com')");  // by another console
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM antispam2_recinsubjex", {u"mime_email"}),
              ElementsAre("info@example.com", "Sales@example.com", "theirs@example.com"));
}

TEST_F(HeaderChecksPagesTest, TheDnsTestIsOfferedOnceTheCheckIsStored) {
  testing_support::DnsServer server;
  server.Add("example.com", net::DnsType::kA, {"192.0.2.1"});
  server.Add("example.com", net::DnsType::kMx, {"10", "mail.example.com"});
  // Points the configuration at the test's own server, so the outcome does not hang on real DNS
  // answers.
  config_->Execute(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(server.address()) + u"'");
  ui::Page& page = OpenPage(kNode, 10046);
  Click(page.Button(1044));
  // Click returns false for a disabled button. A tick alone does not enable the test; Apply does,
  // and taking the tick away disables it again without a save.
  EXPECT_FALSE(Click(page.Button(1192)));
  ASSERT_TRUE(page.sheet()->Apply());
  host_.ExpectBox(544);
  EXPECT_TRUE(Click(page.Button(1192)));
  Click(page.Button(1044));
  EXPECT_FALSE(Click(page.Button(1192)));
}

}  // namespace
}  // namespace console
