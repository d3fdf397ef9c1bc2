// The small controls, the progress window and the DNS test button.
#include "console/common/dialogs_testing.h"
#include "console/common/file_prompts.h"
#include "console/common/host_check.h"
#include "console/common/hyper_link.h"
#include "console/common/progress_dialog.h"
#include "console/common/small_controls.h"
#include "console/common/sorted_string_list.h"
#include "platform/system/file.h"
#include "platform/testing/clock.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;

// A dialog with one control of each kind under test. It brings its own resources, so changes to
// the console's real dialogs do not touch these tests.
class BareWindow : public ui::Dialog {
 public:
  // Counts on from 10 to 13 and must match the numbers in the resource text below.
  enum { kList = 10, kLink, kButton, kHtml };

  BareWindow() : Dialog(1, OwnResources()) {}

 private:
  static const ui::Resources& OwnResources() {
    static constexpr std::string_view kFile =
        "dialog 1 \"Bare\"\n  list 10\n    column \"Text\"\n  link 11\n  button 12\n  html 13\n";
    static constexpr std::string_view kMenu = "menu 20\n  item 21 \"One\"\n";
    // Static, because the dialog is given a reference and the resources must outlive the
    // constructor's call.
    static const ui::Resources resources(std::array{ui::ResourceFile{"bare.dialog", kFile.begin(), kFile.end()},
                                                    ui::ResourceFile{"menu.dialog", kMenu.begin(), kMenu.end()}});
    return resources;
  }
};

class ControlsTest : public testing::Test, public Desk {
 protected:
  static std::vector<std::u16string> Shown(const SortedStringList& list) {
    std::vector<std::u16string> texts;
    list.ForEach([&](const std::u16string& text) { texts.push_back(text); });
    return texts;
  }

  BareWindow window_;
};

TEST_F(ControlsTest, AListOfTextsKeepsItsOrderOnceItHasOne) {
  SortedStringList list(window_, BareWindow::kList, SortedStringList::Mode::kUnsorted);
  window_.Open();
  // Of six texts four are taken: the empty one is skipped, and "B" equals "b" without regard to
  // case. That holds for ASCII only, so "é" and "É" both stay.
  EXPECT_EQ(list.Append({u"b", u"", u"é", u"B", u"_", u"É"}), 4u);
  list.Add(u"a");
  // Row 0 holds "b", which "B" would only repeat; the list stays as it was.
  EXPECT_FALSE(list.Replace(0, u"B"));
  EXPECT_TRUE(list.Replace(0, u"Z"));
  EXPECT_THAT(Shown(list), ElementsAre(u"Z", u"é", u"_", u"É", u"a"));
  // Until now new texts went to the end. From this click on they go to their sorted place, so "ab"
  // lands behind "a". "Z" stands before "_", as ASCII letters are compared in upper case.
  ClickHeader(list, 0);
  list.Add(u"ab");
  EXPECT_THAT(Shown(list), ElementsAre(u"a", u"ab", u"Z", u"_", u"É", u"é"));
  // The second click reverses the order. "c" then replaces "é" in row 0 and moves down between "Z"
  // and "ab".
  ClickHeader(list, 0);
  list.Replace(0, u"c");
  EXPECT_THAT(Shown(list), ElementsAre(u"É", u"_", u"Z", u"c", u"ab", u"a"));
}

TEST_F(ControlsTest, ALinkOpensOnlyWebAndMailAddressesAndTheHelp) {
  CHyperLink link(window_, BareWindow::kLink);
  window_.Open();
  // Besides other schemes these are a leading blank and a line break within a web address. Each
  // must bring up the box, and the list of opened addresses further down shows that none got
  // through.
  for (const char16_t* address :
       {u"file:///etc/passwd", u"/bin/sh", u"--option", u" http://a", u"http://a\nb", u"javascript:x"}) {
    link.SetURL(address);
    host.ExpectBox(20505);
    Click(window_.Label(BareWindow::kLink));
  }
  for (const char16_t* address : {u"HTTPS://example.com/a b;c", u"help:1120", u"mailto:ann@example.com"}) {
    link.SetURL(address);
    Click(window_.Label(BareWindow::kLink));
  }
  // The help address is missing here because it goes to the help as the number 1120.
  EXPECT_THAT(host.addresses, ElementsAre(u"HTTPS://example.com/a b;c", u"mailto:ann@example.com"));
  EXPECT_THAT(host.help_numbers, ElementsAre(1120));
  EXPECT_EQ(window_.Label(BareWindow::kLink).text(), u"mailto:ann@example.com");
}

TEST_F(ControlsTest, AMenuButtonTellsWhatWasChosen) {
  std::vector<int> chosen;
  CMenuButton button(window_, BareWindow::kButton, [&](int item) { chosen.push_back(item); });
  window_.Open();
  // No menu is set yet, so this click must do nothing.
  Click(window_.Button(BareWindow::kButton));
  button.SetMenu(20);
  // 0 stands for a menu closed without a choice, which the button must not report. Only 21
  // arrives.
  for (const int item : {0, 21}) {
    host.ExpectMenu(item);
    Click(window_.Button(BareWindow::kButton));
  }
  button.SetMenuDisabled(true);
  Click(window_.Button(BareWindow::kButton));
  EXPECT_THAT(chosen, ElementsAre(21));
}

TEST_F(ControlsTest, TheBodyOfAnHtmlTextComesBackAsItWasGiven) {
  CWebEditCtrl preview(window_, BareWindow::kHtml);
  window_.Open();
  // The tag counts in either case, and a text without one is all body. In the last text a closing
  // tag precedes the opening one and must not end the body. The length counts visible characters:
  // "a&amp;b" has 3, a lone "&nbsp;" has 0.
  const struct {
    const char16_t *html, *body;
    size_t length;
  } kCases[] = {{u"<html><title>t</title><BODY bgcolor=red> <B>a&amp;b</BODY></html>", u" <B>a&amp;b", 3},
                {u"<p>ab", u"<p>ab", 2},
                {u"</body><body><p>&nbsp;</p>", u"<p>&nbsp;</p>", 0}};
  for (const auto& each : kCases) {
    preview.LoadHtml(each.html);
    EXPECT_EQ(preview.GetBodyHtml(), each.body);
    EXPECT_EQ(preview.GetTextLength(), each.length);
  }
}

TEST_F(ControlsTest, ProgressCountsWideAndSurvivesAnEmptyRange) {
  CProgressDlg progress(674);
  progress.Create();
  // The position counts from the lower end: 20 in 10 to 20 is 100%. The range of 8,000,000,000
  // does not fit into 32 bits, and 5 to 5 would divide by zero if it were not handled.
  const struct {
    LONGLONG lower, upper, position;
    const char16_t* percent;
  } kCases[] = {
      {0, 100, 37, u"37%"}, {10, 20, 20, u"100%"}, {0, 8'000'000'000, 2'000'000'000, u"25%"}, {5, 5, 5, u"0%"}};
  for (const auto& each : kCases) {
    progress.SetRange(each.lower, each.upper);
    progress.SetPos(each.position);
    EXPECT_EQ(progress.Label(1004).text(), each.percent);
  }
  EXPECT_FALSE(progress.CheckCancel());
  // The two keys together give one request, which the first CheckCancel takes, so the second one
  // returns false.
  Key(progress, ui::KeyCode::kEnter);
  Key(progress, ui::KeyCode::kEscape);
  EXPECT_TRUE(progress.CheckCancel());
  EXPECT_FALSE(progress.CheckCancel());
}

TEST_F(ControlsTest, CopiedBytesAddUpOverFilesFromAnyThread) {
  CProgressDlg progress(0);
  progress.Create();
  progress.SetByteRange(0, 1'024'000);
  // These calls come from a worker while the loop runs, and the later one from the test's own
  // thread; both must reach the same bar.
  ui::Loop::Await([&] {
    for (const ULONGLONG bytes : {102'400, 307'200, 51'200}) progress.AddBytes(bytes);
  });
  EXPECT_EQ(progress.Progress(1003).position(), 30);
  progress.AddBytes(204'800);
  EXPECT_EQ(progress.Progress(1003).position(), 50);
}

TEST_F(ControlsTest, TheImportPromptCarriesItsCheckBoxInAndOut) {
  bool replace = true;
  host.ExpectFile(std::nullopt);
  EXPECT_FALSE(PromptOpenFileName(TextFiles(), &replace));
  host.ExpectFile({{"/list.txt", false}});
  EXPECT_EQ(PromptOpenFileName(TextFiles(), &replace), "/list.txt");
  // The box was still ticked in the second prompt, so the cancelled first one left the variable
  // alone. The answer of the second then clears it.
  EXPECT_TRUE(host.file_requests.back().ticked);
  EXPECT_FALSE(replace);
}

class HostCheckButtonTest : public ControlsTest {
 protected:
  HostCheckButtonTest() {
    // Sends the lookups to the test's own server, which knows no name until a test adds one.
    net::SetSystemDnsServer(server_.address());
    window_.Open();
  }

  HostCheckOutcome Test(int box) {
    host.ExpectBox(box);
    const HostCheckOutcome outcome = RunHostCheck(hostcheck::kSpf, button());
    // Whatever the outcome, the button must be usable again after the check.
    EXPECT_TRUE(button().enabled());
    return outcome;
  }
  ui::Control& button() { return window_.Item(BareWindow::kButton); }

  testing_support::DnsServer server_;
};

TEST_F(HostCheckButtonTest, ThePersonIsToldHowItWent) {
  EXPECT_EQ(Test(545), HostCheckOutcome::kFailed);
  EXPECT_THAT(text::ToUtf8(host.boxes.back().text), testing::HasSubstr("example.com does not exist"));
  // One MX record is enough for the name to exist and for the check to pass.
  server_.Add("example.com", net::DnsType::kMx, {"10", "mx.example.com"});
  EXPECT_EQ(Test(544), HostCheckOutcome::kPassed);
  // Without the database the same box appears as for a failed check, but the outcome tells the two
  // apart.
  sys::DeleteFile(installation.folder() + "/config.mdb");
  EXPECT_EQ(Test(545), HostCheckOutcome::kNoSettings);
}

TEST_F(HostCheckButtonTest, ItGivesUpAfterFifteenSecondsInWhichTheWindowLives) {
  testing_support::TestClock clock;
  // The empty name puts every name below it, so no query gets an answer.
  server_.SetBelow("", {{.is_silent = true}});
  // Runs only if the check keeps the loop going while it waits, which is how the test sees that
  // the window lives. The button is disabled meanwhile, and the test clock then moves on by 15
  // seconds.
  ui::Loop::Post([&] {
    EXPECT_FALSE(button().enabled());
    clock.Sleep(15000);
  });
  EXPECT_EQ(Test(543), HostCheckOutcome::kTimedOut);
}

}  // namespace
}  // namespace console
