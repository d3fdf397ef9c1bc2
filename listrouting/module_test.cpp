// The list router at work in a real engine: who gets a mail that is for a list and for others.
#include <gmock/gmock.h>

#include <filesystem>

#include "modules/framework/testing/module_scene.h"
#include "mta/module.h"
#include "outside/scanfw/pickup.h"
#include "platform/com/error.h"
#include "platform/smtp/pickup.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"

namespace {

using namespace mta_testing;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::FilesIn;
using testing_support::TakeFiles;

constexpr char kMail[] = "Message-ID: <1@example.com>\r\nSubject: hello\r\n\r\nbody\r\n";

// Runs the router together with a scripted module in one engine. A test sees the outcome in three
// places: the flags that Send returns, the files for the list server in incoming_, and the copies
// for the others in the SMTP pickup folder.
class ListMailTest : public testing::Test {
 protected:
  ListMailTest() {
    std::filesystem::create_directories(incoming_);
    // The rows must be there before Start, since the router reads them when its context starts.
    // Their spelling differs from the addresses the tests send, so matching has to bridge upper
    // and lower case, umlauts included, and the xn-- form of a domain.
    scene_.Execute(
        "config.mdb",
        u"INSERT INTO ls_settings (listname, domain) VALUES ('News', 'Example.org'), ('Büro', 'example.org'), "
        u"('news', 'Bücher.example')");
    scene_.Execute("config.mdb", u"UPDATE ls_mailbox SET mbxname = '-Subscribe' WHERE mbxname = '-subscribe'");
  }

  void Start(DWORD source = kSourceSubmission) {
    engine_.emplace(std::vector{TestModule{.name = "first"}}, source, std::vector<std::string>{"listroute"});
    // A failed ASSERT leaves only this helper, not the test that called it.
    ASSERT_EQ(engine_->started(), S_OK) << scene_.Log();
  }
  DWORD Send(const std::vector<std::string>& recipients, const std::string& sender = "ann@example.com") {
    TestMessage message(*engine_, {.text = kMail, .sender = sender, .recipients = recipients});
    EXPECT_EQ(message.Process(), S_OK);
    return message.flags();
  }
  // Until it is known as a list.
  void WaitForList(const std::string& address) {
    while (Send({address}) == 0) usleep(1000);
  }
  // What the list router has logged since the last call.
  std::string NewLog() {
    const std::string log = sys::ReadWholeFile(scene_.folder() + "/log/listroute_mta.orvel_log.txt").value_or("");
    // With log_size_ at 100 and a log of 150 bytes, this returns the last 50 and moves log_size_
    // to 150.
    return log.substr(std::exchange(log_size_, log.size()));
  }
  void WaitForLog(const std::string& text) {
    // The pieces are added up, so a text that is written in two parts is found too. What is read
    // here does not come again from NewLog.
    for (std::string log; log.find(text) == log.npos; log += NewLog()) usleep(1000);
  }

  // scene_ comes first because incoming_ is built from its folder, and so it also outlives
  // engine_.
  framework_testing::ModuleScene scene_;
  const std::string incoming_ = scene_.folder() + "/listsvc/Incoming";
  std::optional<TestEngine> engine_;
  size_t log_size_ = 0;
};

TEST_F(ListMailTest, GoesToTheListServerAndToTheOtherRecipients) {
  // The expected addresses keep the spelling they were sent with. The fifth case has near misses:
  // a longer name, a longer domain, and a command suffix without a list's name. Where lists is
  // empty no file is expected, and others is not looked at.
  const struct {
    std::vector<std::string> recipients;
    std::vector<std::string> lists;
    std::vector<std::string> others;
  } cases[] = {
      {{"bob@localhost"}, {}, {"bob@localhost"}},
      {{"news@example.org"}, {"news@example.org"}, {}},
      {{"bob@localhost", "NEWS-subscribe@EXAMPLE.org", "\"a, b\"@example.com", "bÜro@example.org"},
       {"NEWS-subscribe@EXAMPLE.org", "bÜro@example.org"},
       {"bob@localhost", "\"a, b\"@example.com"}},
      {{"news@xn--bcher-kva.example"}, {"news@xn--bcher-kva.example"}, {}},
      {{"xnews@example.org", "news@example.org.uk", "-subscribe@example.org"}, {}, {}},
      {{}, {}, {}},
  };
  Start();
  for (const auto& c : cases) {
    std::string for_lists = "x-sender:ann@example.com\r\n", for_others = for_lists;
    for (const std::string& address : c.lists) for_lists += "x-receiver:" + address + "\r\n";
    for (const std::string& address : c.others) for_others += "x-receiver:" + address + "\r\n";
    const bool is_routed = !c.lists.empty();
    EXPECT_EQ(Send(c.recipients), is_routed ? DWORD(kEngineDelete) : 0);
    EXPECT_EQ(TakeFiles(incoming_, "*.emx"), std::vector(is_routed, for_lists + kMail));
    EXPECT_EQ(TakeFiles(smtp::PickupFolder(), "ORVELQL*"),
              std::vector(is_routed && !c.others.empty(), for_others + "x-orvel-smtp: end\r\n" + kMail));
  }
}

// The only recipient is a list, so the router answers kModuleStop, the 2 in the log. The engine's
// flags stay 0: the mail is not deleted, and no file is written before it is accepted.
TEST_F(ListMailTest, OnlyPassesTheOtherModulesWhileTheSenderWaits) {
  Start(kSourceEndOfData);
  EXPECT_EQ(Send({"news@example.org"}), 0);
  EXPECT_THAT(scene_.Log(), HasSubstr("dwModuleResult[2]"));
  EXPECT_THAT(FilesIn(incoming_), IsEmpty());
  EXPECT_THAT(FilesIn(smtp::PickupFolder()), IsEmpty());
}

// Takes the place of the pickup submitter in the channels. The function passed in decides whether
// a submission succeeds, returns an error or throws.
class BrokenSubmitter final : public com::Object<IPickupSubmitter> {
 public:
  explicit BrokenSubmitter(std::function<HRESULT()> submit) : submit_(std::move(submit)) {}

  HRESULT Init(IPropertyBag*) override { return S_OK; }
  HRESULT UnInit(IPropertyBag*) override { return S_OK; }
  HRESULT Reserved3() override { return E_NOTIMPL; }
  HRESULT SubmitPickupStreamEx(IPropertyBag*, IUnknown*) override { return submit_(); }
  HRESULT Reserved5() override { return E_NOTIMPL; }
  HRESULT GetProperty(const char16_t*, VARIANT* value) override {
    com::Variant mode(3);
    return VariantCopy(value, &mode);
  }

 private:
  const std::function<HRESULT()> submit_;
};

// The mail goes on as it was sent, and the list server has no file.
TEST_F(ListMailTest, StaysInTheChainWhenACopyCannotBeMade) {
  const auto submitter = [](std::function<HRESULT()> submit) {
    return com::Variant(com::Make<BrokenSubmitter>(std::move(submit)).get());
  };
  // The cases go from no submitter, through a wrong type and an object of another kind, to one
  // that returns an error or throws. ERROR_DISK_FULL is 112, or 0x70, hence 0x80070070. In the
  // last case the submitter would succeed, but the address holds a line break and would add a
  // receiver line of its own.
  const struct {
    const char* reason;
    com::Variant submitter;
    std::string other = "bob@localhost";
  } cases[] = {
      {"PickupSm not found in channels", {}},
      {"PickupSm channel does not have the right type [3]", com::Variant(1)},
      {"Failed to get PickupSm from channels", com::Variant(ado::NewConnection().get())},
      {"# HRESULT       : [0x80070070]", submitter([] { return HRESULT_FROM_WIN32(ERROR_DISK_FULL); })},
      {"# HRESULT       : [0x80070005]", submitter([]() -> HRESULT { throw _com_error(E_ACCESSDENIED); })},
      {"[no more]", submitter([]() -> HRESULT { throw std::runtime_error("no more"); })},
      {"A recipient has no valid address.", submitter([] { return S_OK; }), "bob@localhost\r\nx-receiver:eve@x"},
  };
  Start();
  for (const auto& c : cases) {
    // This has to happen before the router's turn, so that the channel holds the case's submitter
    // when the copy is made.
    engine_->script().modules[0].work = [&](IPropertyBag*, VARIANT* channels) {
      VariantCopy(&channels[QLCHAN_PICKUP_SUBMITTER], &c.submitter);
    };
    EXPECT_EQ(Send({"news@example.org", c.other}), 0) << c.reason;
    EXPECT_THAT(NewLog(), HasSubstr(c.reason));
    EXPECT_THAT(FilesIn(incoming_), IsEmpty());
  }
}

TEST_F(ListMailTest, StaysInTheChainWhenTheListServersFileCannotBeWritten) {
  Start();
  const std::vector<std::string> recipients = {"news@example.org", "bob@localhost"};
  // The line break in the sender would put a second receiver into the file's head.
  EXPECT_EQ(Send(recipients, "ann@example.com\r\nx-receiver:eve@example.com"), 0);
  {
    const testing_support::FullDisk full(20);
    EXPECT_EQ(Send(recipients), 0);
  }
  EXPECT_THAT(FilesIn(incoming_), IsEmpty());
  sys::RemoveFolder(incoming_);
  EXPECT_EQ(Send(recipients), 0);
  // The list server's file is written before the copy is submitted, so none of the three failures
  // may leave a copy for bob.
  EXPECT_THAT(FilesIn(smtp::PickupFolder()), IsEmpty());
}

TEST_F(ListMailTest, FollowsTheSettings) {
  Start();
  EXPECT_EQ(Send({"jobs@example.org"}), 0);
  scene_.Execute("config.mdb", u"INSERT INTO ls_settings (listname, domain) VALUES ('jobs', 'example.org')");
  scene_.RefreshModules(*engine_);
  WaitForList("jobs@example.org");
  EXPECT_THAT(NewLog(), HasSubstr("refresh[0][1]"));

  // What the tables hold is wrong until somebody changes it, and the lists stay as they are.
  scene_.Execute("config.mdb",
                 u"INSERT INTO ls_settings (listname, domain) VALUES ('late', 'example.org'), ('half', NULL)");
  // The NULL domain makes the whole reading fail, so late is not known either, although its own
  // row is in order. The database itself could be read, so there is no new attempt until the
  // counter changes again.
  scene_.RefreshModules(*engine_);
  WaitForLog("Querying database...EXCEPTION of type _com_error");
  EXPECT_EQ(Send({"late@example.org"}), 0);
  EXPECT_EQ(Send({"jobs@example.org"}), DWORD(kEngineDelete));
  scene_.Execute("config.mdb", u"DELETE FROM ls_settings WHERE domain IS NULL");
  scene_.RefreshModules(*engine_);
  WaitForList("late@example.org");
}

// Nobody has to change the settings once more.
TEST_F(ListMailTest, TriesAgainAsLongAsTheDatabaseCannotBeRead) {
  const std::string database = scene_.folder() + "/config.mdb", away = database + ".away";
  Start();
  scene_.Execute("config.mdb", u"INSERT INTO ls_settings (listname, domain) VALUES ('jobs', 'example.org')");
  // Without the file the database cannot be opened, which is the failure that refresh wants
  // repeated.
  sys::MoveFile(database, away, false);
  scene_.RefreshModules(*engine_);
  WaitForLog("Failed to open database connection");
  EXPECT_EQ(Send({"news@example.org"}), DWORD(kEngineDelete));
  sys::MoveFile(away, database, false);
  // No further change is announced here; only time passes, and the router has to try again by
  // itself.
  scene_.clock().Sleep(10'000);
  WaitForList("jobs@example.org");
}

}  // namespace
