// How a marked mail looks to its readers.
#include <gmock/gmock.h>

#include <future>

#include "mta/actions/testing/scene.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/stream.h"
#include "platform/system/registry.h"
#include "platform/testing/repeat.h"
#include "platform/text/format.h"

namespace {

using namespace mta_testing;
using testing_support::Repeat;

// Each field passed in must end with its own line break, for the one added here is the blank line
// before the body.
std::string MailWith(const std::string& header) {
  return "Message-ID: <1@example.org>\r\nDate: today\r\n" + header + "\r\nbody\r\n";
}

class MarksTest : public testing::Test {
 protected:
  const ActionScene scene_;
};

TEST_F(MarksTest, MarksMails) {
  // All rows work on one database, so an option holds until a later row changes it: the first row
  // turns tagxheader off for those after it. Bit 0x20 asks for the tag and 0x400 for the reason.
  // The old subject keeps its bytes, be they encoded words, a NUL or KOI8-R. With the marks in
  // fields alone the wish for a receipt stays; once the reason goes into the subject as well, it
  // is removed.
  const struct {
    DWORD actions;
    const char16_t* options;
    std::string header;
    std::string marked;
  } cases[] = {
      {0x20, u"tagpos = 0, tagxheader = 0",
       "Subject: a\r\nDisposition-Notification-To: b\r\ndisposition-notification-to: c\r\n", "Subject: [SPAM] - a\r\n"},
      {0x20, u"tagpos = 0", "Subject: a\r\nTo: b\r\nsubject: c\r\n",
       "Subject: [SPAM] - a\r\nTo: b\r\nsubject: [SPAM] - c\r\n"},
      {0x20, u"tagpos = 0", "", "Subject: [SPAM] - \r\n"},
      {0x420, u"tagpos = -1", "Subject: =?utf-8?Q?=C3=BC?=\r\nX-A: b\r\n",
       "Subject: =?utf-8?Q?=C3=BC?= - [SPAM] - listed\r\nX-A: b\r\n"},
      {0x20, u"tagpos = -1", "Subject: =?utf-8?Q?a=00b?=\r\n", "Subject: =?utf-8?Q?a=00b?= - [SPAM]\r\n"},
      {0x20, u"tagpos = 0", std::string("Subject: a\0b\r\n", 14), std::string("Subject: [SPAM] - a\0b\r\n", 23)},
      {0x20, u"tagpos = 0", "Subject: \xCD\xC9\xD2\r\nContent-Type: text/plain; charset=koi8-r\r\n",
       "Subject: [SPAM] - \xCD\xC9\xD2\r\nContent-Type: text/plain; charset=koi8-r\r\n"},
      {0x20, u"tagxheader = 1", "Subject: a\r\nDisposition-Notification-To: b\r\n",
       "Subject: a\r\nDisposition-Notification-To: b\r\nX-ORVELQL-SPAM: SPAM\r\nX-ORVELQL-SPAM-REASON: listed\r\n"},
      {0x420, u"tagxheader = 1", "Subject: a\r\nDisposition-Notification-To: b\r\n",
       "Subject: a - listed\r\nX-ORVELQL-SPAM: SPAM\r\nX-ORVELQL-SPAM-REASON: listed\r\n"},
  };
  for (const auto& c : cases) {
    scene_.ChooseActions(c.actions);
    scene_.Configure(u"UPDATE actions SET " + std::u16string(c.options));
    const TestEngine engine({ActionScene::Filter()});
    TestMessage message(engine, {.text = MailWith(c.header)});
    EXPECT_EQ(message.Process(), S_OK);
    // Compared as a whole: a marked mail still goes to its recipients, so no flag for deleting or
    // rejecting it may stand beside this one.
    EXPECT_EQ(message.flags(), kEngineModified);
    EXPECT_EQ(message.Text(), MailWith(c.marked));
  }
}

TEST_F(MarksTest, TagsMailsThatNobodyCanRead) {
  const std::string many_parts = "Content-Type: multipart/mixed; boundary=b\r\n\r\n" + Repeat("--b\r\n\r\n", 5'001);
  // In the first row the folded line stays with its subject, a Subject inside the value of X-A
  // does not count, and one with a blank before its colon does. The third row has 20,001 subjects
  // of 12 bytes, 240,012 in all and above the limit of 10,000, so they are dropped for a single
  // new one.
  const struct {
    DWORD actions;
    std::string text, tagged;
  } cases[] = {
      {0x20, "To: b\r\nSubject: a\r\n c\r\nX-A: Subject: d\r\nSUBJECT : e\r\n" + many_parts,
       "Subject: [SPAM] - a c\r\nSUBJECT: [SPAM] - e\r\nTo: b\r\nX-A: Subject: d\r\n" + many_parts},
      {0x20, many_parts, "Subject: [SPAM] - \r\n" + many_parts},
      {0x20, "Date: today\r\n" + Repeat("Subject: a\r\n", 20'001) + many_parts,
       "Subject: [SPAM] - \r\nDate: today\r\n" + many_parts},
      {0x10, many_parts, many_parts},
  };
  for (const auto& c : cases) {
    // This clears the rows of all modules, also the global one that the scene set to 0x48. The
    // filter's own choice has to come second, or it would be wiped out.
    scene_.Configure(u"UPDATE actions SET actionsflag = 0");
    scene_.ChooseActions(c.actions);
    const TestEngine engine({ActionScene::Filter()});
    TestMessage message(engine, {.text = c.text});
    EXPECT_EQ(message.Process(), kUnreadableMail);
    EXPECT_EQ(message.flags(), c.text == c.tagged ? 0u : kEngineModified);
    EXPECT_EQ(message.Text(), c.tagged);
  }
}

// Somebody else's work is done before it can be read, and then it fails.
class SlowStream final : public com::StreamBase {
 public:
  explicit SlowStream(std::function<void()> work) : work_(std::move(work)) {}

 private:
  // The comma runs the work first, so the reader is held inside its read until the work is done.
  HRESULT ReadAt(ULONGLONG, void*, ULONG, ULONG*) override { return work_(), E_FAIL; }
  HRESULT WriteAt(ULONGLONG, const void*, ULONG) override { return E_FAIL; }
  HRESULT Resize(ULONGLONG) override { return E_FAIL; }
  ULONGLONG Size() override { return 1; }

  const std::function<void()> work_;
};

TEST_F(MarksTest, LetsOthersPassWhileItTagsALargeMail) {
  scene_.ChooseActions(0x20);
  const TestEngine engine({ActionScene::Filter()});
  std::future<LONG> other;
  const auto stream = com::Make<SlowStream>([&] {
    // The second mail goes through the same engine on another thread while the first is held in
    // its read. If the first held a lock that both need, the second could not finish.
    other = std::async(std::launch::async, [&] { return TestMessage(engine, {.text = MailWith("")}).Process(); });
    // A limited wait lets the test fail instead of hanging.
    EXPECT_EQ(other.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  });
  TestMessage message(engine, {});
  com::Variant mark(1);
  message.handle().setProp(ORVEL_MTAMSGPROPS_IS_UNREADABLE, &mark);
  message.handle().SetIStream(stream.get());
  EXPECT_EQ(message.Process(), kUnreadableMail);
  // Without a read the work never ran, and get() must not be called on an empty future.
  ASSERT_TRUE(other.valid());
  EXPECT_EQ(other.get(), S_OK);
}

// Both the report and the mail that comes back in it.
TEST_F(MarksTest, MarksReturnedMails) {
  const auto report = [](const std::string& type, const std::string& subject, const std::string& returned) {
    return "Message-ID: <1@example.org>\r\nDate: today\r\nSubject: " + subject +
           "\r\nContent-Type: multipart/report; report-type=delivery-status; boundary=b\r\n\r\n"
           "This is a multi-part message in MIME format.\r\n\r\n--b\r\n\r\nSorry.\r\n"
           "--b\r\nContent-Type: message/delivery-status\r\n\r\nReporting-MTA: dns; example.com\r\n"
           "--b\r\nContent-Type: " +
           type + "\r\n\r\nSubject: " + returned + "\r\nDate: then\r\n\r\nbody\r\n--b--\r\n";
  };
  scene_.ChooseActions(0x420);
  const TestEngine engine({ActionScene::Filter()});
  for (const char* type : {"message/rfc822", "Message/RFC822"}) {
    // The first letter tells the two spellings apart. The enclosed mail is expected to be marked
    // under the lower-case one alone, the report's own subject under both.
    const bool is_marked = *type == 'm';
    TestMessage message(engine, {.text = report(type, "failed", "hello")});
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_EQ(message.Text(),
              report(type, "[SPAM] - failed - listed", is_marked ? "[SPAM] - hello - listed" : "hello"));
  }
}

// A field by which archives know spam, also when nothing else about the mail changes.
TEST_F(MarksTest, MarksSpamForArchives) {
  // Only the setting 1 turns the field on; 0 and 2 leave it out. Bit 0x1 prevents it even beside
  // 0x40, which alone would bring it.
  const struct {
    DWORD setting;
    DWORD actions;
    bool is_marked;
  } cases[] = {{1, 0x10, true},  {1, 0x200, true}, {1, 0x40, true}, {1, 0x1, false},
               {1, 0x41, false}, {0, 0x10, false}, {2, 0x10, false}};
  for (const auto& c : cases) {
    sys::RegKey config;
    config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
    config.SetNumber(u"addlbspamxheader", c.setting);
    scene_.ChooseActions(c.actions);
    const TestEngine engine({ActionScene::Filter()});
    TestMessage message(engine, {.text = MailWith("Subject: a\r\n")});
    EXPECT_EQ(message.Process(), S_OK);
    // A single flag is tested here, since the chosen actions may set others.
    EXPECT_EQ(bool(message.flags() & kEngineModified), c.is_marked) << std::hex << c.actions;
    EXPECT_EQ(message.Text().find("X-ORVELQL-LBSPAM: SPAM\r\n") != std::string::npos, c.is_marked);
  }
}

}  // namespace
