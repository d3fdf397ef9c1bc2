// What the engine makes of a message itself: its id, its envelope, and what the monitor learns of it.
#include <gmock/gmock.h>

#include "mta/module.h"
#include "mta/properties.h"
#include "mta/testing/engine.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/clock.h"
#include "platform/text/convert.h"

namespace {

using namespace mta_testing;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

class MessageTest : public testing::Test {
 protected:
  // A member of the fixture, so it is there before the test's body makes an engine and outlasts
  // the engines that the body holds as locals.
  const EngineInstallation installation_;
};

// Under a disk that takes no byte more.
class FullStream final : public com::Object<IStream> {
 public:
  explicit FullStream(com::Ptr<IStream> stream) : stream_(std::move(stream)) {}
  HRESULT Read(void* data, ULONG size, ULONG* read) override { return stream_->Read(data, size, read); }
  // The one call that differs from the wrapped stream. Reading and seeking go through, so the mail
  // can be loaded and only saving it fails.
  HRESULT Write(const void*, ULONG, ULONG*) override { return STG_E_MEDIUMFULL; }
  HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override {
    return stream_->Seek(distance, origin, position);
  }
  HRESULT SetSize(ULONGLONG size) override { return stream_->SetSize(size); }
  HRESULT CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) override {
    return stream_->CopyTo(to, size, read, written);
  }
  HRESULT Commit(DWORD flags) override { return stream_->Commit(flags); }
  HRESULT Revert() override { return E_NOTIMPL; }
  HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
  HRESULT Stat(STATSTG* status, DWORD flags) override { return stream_->Stat(status, flags); }
  HRESULT Clone(IStream**) override { return E_NOTIMPL; }

 private:
  const com::Ptr<IStream> stream_;
};

// A message without an id gets one, and keeps it.
TEST_F(MessageTest, GivesEachMessageAnId) {
  struct Case {
    const char* headers;
    DWORD result;
    const char* id;  // a pattern
    bool is_new;
  };
  constexpr char kGenerated[] = "<[0-9A-F]+@[^>]+>";
  // In the second mail Message-ID is empty and the engine's own header supplies the id. In the
  // fourth the module asks for deletion, and the new id must be saved all the same.
  const Case cases[] = {
      {"Message-ID: <1@example.com>\r\n", 0, "<1@example.com>", false},
      {"x-orvel-ql-message-id: <2>\r\nMessage-ID:\r\n", 0, "<2>", false},
      {"Subject: hello\r\n", 0, kGenerated, true},
      {"Message-ID: \r\n", kModuleDelete, kGenerated, true},
  };
  for (const Case& c : cases) {
    TestEngine engine({{.name = "any", .result = c.result}});
    const std::string mail = std::string(c.headers) + "\r\nbody\r\n";
    TestMessage message(engine, {.text = mail});
    EXPECT_EQ(message.Process(), S_OK);
    const std::string id = text::ToUtf8(message.Get(ORVEL_MTAMSGPROPS_MESSAGE_ID).Text());
    EXPECT_THAT(id, MatchesRegex(c.id));
    // The flag tells the caller that the stream has changed. A mail that brought its id must come
    // back byte for byte and without the flag.
    EXPECT_EQ(bool(message.flags() & kEngineModified), c.is_new);
    if (!c.is_new) {
      EXPECT_EQ(message.Text(), mail);
      continue;
    }
    EXPECT_THAT(message.Text(), HasSubstr("x-orvel-ql-message-id: " + id + "\r\n"));
    // The saved mail goes through a second time. Its new header has to be found again, or each
    // pass would give the mail another id.
    TestMessage again(engine, {.text = message.Text()});
    EXPECT_EQ(again.Process(), S_OK);
    EXPECT_EQ(text::ToUtf8(again.Get(ORVEL_MTAMSGPROPS_MESSAGE_ID).Text()), id);
  }
}

TEST_F(MessageTest, SaysNothingOfAnIdThatWasNotSaved) {
  constexpr char kMail[] = "Subject: hello\r\n\r\nbody\r\n";
  for (const bool is_full : {false, true}) {
    // Each round has one reason for not saving: with the full stream the module succeeds, and with
    // the working stream the module fails in its ProcessMessage step.
    TestEngine engine({{.name = "any", .fails = is_full ? std::nullopt : std::optional(ModuleStep::kProcessMessage)}});
    const com::Ptr<IStream> stream = com::NewMemoryStream(kMail);
    MTA_INTERFACE::CMessage message(engine.context());
    // The pointer to the FullStream is a temporary that ends with this statement, so the message
    // has to hold a reference of its own until ProcessMessage.
    message.SetIStream(is_full ? com::Ptr<IStream>(com::Make<FullStream>(stream)).get() : stream.get());
    DWORD flags = 0;
    EXPECT_EQ(message.ProcessMessage(&flags), is_full ? S_OK : E_FAIL);
    // An id that could not be written is no failure of the message, hence S_OK above. But the
    // flags must stay 0, or the caller would look for a change that the stream does not have.
    EXPECT_EQ(flags, 0u);
    std::string text;
    // Reads the inner stream and not the wrapper, to see what has really reached it.
    com::ReadAll(stream.get(), &text);
    EXPECT_EQ(text, kMail);
  }
}

TEST_F(MessageTest, HandsTheEnvelopeOn) {
  struct Case {
    const char* given;
    const char16_t* sender;
  };
  // The prefix goes only when it is in small letters and has a second "=": "prvs=1234abcd=" is cut
  // off, while "PRVS=1234abcd=" and the "prvs=" right before "ann" stay. Small letters are made of
  // ASCII capitals only, so "Ä" keeps its form. A null sender counts as an empty one.
  const Case cases[] = {
      {"Ann@Example.COM", u"ann@example.com"},
      {"prvs=1234abcd=Ann@Example.COM", u"ann@example.com"},
      {"PRVS=1234abcd=Ann@Example.COM", u"prvs=1234abcd=ann@example.com"},
      {"prvs=ann@example.com", u"prvs=ann@example.com"},
      {"\xC3\x84nn@example.com", u"Änn@example.com"},
      {"", u""},
      {nullptr, u""},
  };
  TestEngine engine({{.name = "any"}});
  for (const Case& c : cases) {
    TestMessage message(engine, {.text = "Message-ID: 1\r\n\r\n", .recipients = {"Bob@localhost", ""}});
    message.handle().SetSender(c.given, 7);
    EXPECT_EQ(message.Process(), S_OK);
    const com::Variant sender = message.Get(ORVEL_MTASMTP_SenderEmailAddress);
    // The property is an array of texts, read here directly from its memory: first the flags as a
    // decimal number, 7 as "7", then the address.
    const BSTR* const texts = static_cast<const BSTR*>(sender.parray->pvData);
    EXPECT_EQ(com::View(texts[0]), u"7");
    EXPECT_EQ(com::View(texts[1]), c.sender);
    const com::Variant recipients = message.Get(ORVEL_MTASMTP_RecipientList);
    com::Bstr address;
    const LONG second_address[] = {0, 1};
    EXPECT_EQ(SafeArrayGetElement(recipients.parray, second_address, address.Out()), S_OK);
    // A recipient's address keeps its capitals, unlike the sender's.
    EXPECT_EQ(address.view(), u"Bob@localhost");
  }
}

TEST_F(MessageTest, RaisesAnErrorWithoutAStream) {
  TestEngine engine({{.name = "any"}});
  MTA_INTERFACE::CMessage message(engine.context());
  DWORD flags = 0;
  try {
    message.ProcessMessage(&flags);
    // Reached only when nothing was thrown. A missing stream must come out as an exception and not
    // as a returned code.
    FAIL();
  } catch (const _com_error& error) {
    EXPECT_EQ(error.Error(), E_POINTER);
  }
}

// Texts from outside are only shown. The setting decides with each message anew how much is logged.
TEST_F(MessageTest, LogsWhatTheSettingAsksFor) {
  struct Case {
    DWORD level;
    bool is_logged;
  };
  testing_support::TestClock clock;
  TestEngine engine({{.name = "any"}});
  int number = 0;
  // The order matters, since a level that is refused leaves the one before in force. 7 is above
  // the highest level, 3, so the 2 of the round before still holds and the id is logged. After 1
  // it is not.
  for (const Case& c : {Case{0, false}, Case{2, true}, Case{7, true}, Case{1, false}, Case{3, true}}) {
    sys::RegKey config;
    config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
    config.SetNumber(u"MTADebugLevel", c.level);
    // ReadDebugLevel looks at the registry again only when 1000 ticks have passed since its last
    // look. Without this step the new setting would go unnoticed.
    clock.Sleep(1000);
    // The log keeps the lines of earlier rounds, so each round needs an id of its own to search
    // for.
    const std::string id = std::to_string(++number);
    TestMessage message(engine, {.text = "Message-ID: " + id + "%d 100%%" + std::string(2000, 'x') + "\r\n\r\n"});
    EXPECT_EQ(message.Process(), S_OK);
    const bool is_logged = installation_.Log().find("Message-ID[" + id + "%d 100%xxx") != std::string::npos;
    EXPECT_EQ(is_logged, c.is_logged) << c.level;
  }
}

// As at a start: the switch adds the steps to the errors, and never takes the errors away.
TEST_F(MessageTest, FollowsTheDebugSwitch) {
  testing_support::TestClock clock;
  // The module fails in each round, so that there is an error to look for at either setting of the
  // switch.
  TestEngine engine({{.name = "broken", .fails = ModuleStep::kProcessMessage}});
  // Only "Debug" is set here, not MTADebugLevel, which would come first. 0 stands for level 1 and
  // 1 for level 2, and the last 0 shows that the way back works too.
  for (const DWORD debug : {0, 1, 0}) {
    sys::RegKey config;
    config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
    config.SetNumber(u"Debug", debug);
    clock.Sleep(1000);
    // The log grows from round to round. Its size now marks where the lines of this round begin.
    const size_t before = installation_.Log().size();
    EXPECT_EQ(TestMessage(engine, {.text = "Message-ID: <1@x>\r\n\r\n"}).Process(), E_FAIL);
    const std::string lines = installation_.Log().substr(before);
    EXPECT_THAT(lines, HasSubstr("MTAM_ProcessMessage[broken]...FAILED")) << debug;
    EXPECT_EQ(lines.find("Message-ID[<1@x>]") != lines.npos, debug == 1) << debug;
  }
}

// Also the last ones before a pause, and those that get no lines.
TEST_F(MessageTest, CountsForTheMonitorWhileItRuns) {
  TestEngine engine({{.name = "any"}});
  // The same id three times still counts as three messages.
  for (int i = 0; i < 3; ++i) TestMessage(engine, {.text = "Message-ID: <1@x>\r\n\r\n"}).Process();
  const std::string count = sys::JoinPath(installation_.folder(), "ORVELMON/processed.txt");
  // The number reaches the file some time after the messages, so the test looks up to 2000 times
  // with pauses of 10. The engine is still alive meanwhile: the count must not wait for its end.
  for (int look = 0; look < 2000 && sys::ReadWholeFile(count) != "3\n"; ++look) sys::Sleep(10);
  EXPECT_EQ(sys::ReadWholeFile(count), "3\n");
}

// Two lines for each message, but none for one that is known. What is scanned while its sender waits comes again.
TEST_F(MessageTest, ReportsToTheMonitor) {
  // A fixed local time makes the arrival and the verdict times in the expected text constant.
  const testing_support::TestClock clock(*text::FromLocal({2026, 12, 26, 9, 5, 0, 42}));
  // The subject decodes to a, tab, b, line break, 1, tab, 2. Unblanked, it would add fields and a
  // line to the log. The expected text has "a b 1 2".
  constexpr char kMail[] = "Message-ID: <m@x>\r\nFrom: Ann <ann@x>\r\nSubject: =?utf-8?q?a=09b=0A1=092?=\r\n\r\n";
  const auto run = [&](DWORD source, TestModule module) {
    TestEngine engine({std::move(module)}, source);
    TestMessage message(engine, {.text = kMail, .recipients = {"bob@x", "eve@x"}});
    // Set before Process, so that the lines carry this id and not a random one that no expected
    // text could contain.
    com::Variant id(u"{ID}");
    message.handle().setProp(ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID, &id);
    message.Process();
  };
  run(kSourceEndOfData, {.name = "spf", .properties = {{ORVEL_ASEMSGPROPS_SPAM, com::Variant(LONG(-1))}}});
  run(kSourceSubmission, {.name = "broken", .fails = ModuleStep::kProcessMessage});
  run(kSourceOutbound, {.name = "any"});

  // Two lines come from the first run and two from the second; the third adds none. The lines of
  // source 5, the end of data, leave out the message id and the subject. Results 2 and 4 are
  // kResultBlocked and kResultFailed.
  EXPECT_EQ(sys::ReadWholeFile(sys::JoinPath(installation_.folder(), "ORVELMON/monitor.log")),
            std::string("5\t1\t{ID}\t1\t2026-12-26T09:05:00.042\tAnn <ann@x>\tbob@x, eve@x\n"
                        "5\t2\t{ID}\t2\t2026-12-26T09:05:00.042\tBlocked as spam by \t\n"
                        "1\t1\t{ID}\t1\t2026-12-26T09:05:00.042\tAnn <ann@x>\tbob@x, eve@x\t<m@x>\ta b 1 2\n"
                        "1\t2\t{ID}\t4\t2026-12-26T09:05:00.042\tProcessing failed: broken\t<m@x>\n"));
}

}  // namespace
