// Tests of how the actions on a mail are carried out, and what a failure of each means.
#include "outside/scanfw/middleman.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <thread>

#include "outside/scanfw/bag_testing.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/smtp/pickup.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/sqlite.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using com::Variant;
using scanfw_testing::Array;
using scanfw_testing::Bag;
using scanfw_testing::Properties;
using scanfw_testing::Receivers;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing_support::FilesIn;

constexpr char kRawMail[] = "Subject: =?utf-8?Q?a?=\r\n\r\nlone\nline, \xFF and \0 stay\r\n.\r\n";
const std::string kMail(kRawMail, sizeof kRawMail - 1);

struct Database {
  explicit Database(const std::string& path) {
    EXPECT_EQ(sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE, nullptr), SQLITE_OK);
  }
  ~Database() { sqlite3_close(handle); }
  sqlite3* handle = nullptr;
};

// An installation with a middle layer, and a mail to bob and cy that some module has caught.
class Scene {
 public:
  Scene() {
    sys::MakeFolder(folder() + "/saved");
    const Database config(folder() + "/config.mdb");
    sqlite::Execute(config.handle,
                    "DROP TABLE IF EXISTS Quarantine; CREATE TABLE Quarantine (DBPath TEXT(260));"
                    "INSERT INTO Quarantine VALUES ('')");
    EXPECT_EQ(sys::Module::Load("scanfw.dll").Find<HRESULT()>("DllRegisterServer")(), S_OK);
    middleman_ = com::Create<IMiddleManTx>(CLSID_MiddleManTx);
    EXPECT_EQ(middleman_->Init(Bag({{MIDDLEMAN_PROP_CONFIG_REG_ROOT, Variant(u"SOFTWARE\\Orvel\\QL15")}}).get()), S_OK);
  }

  const std::string& folder() const { return installation_.folder(); }
  Variant Path(const char* below) const { return Variant(text::FromUtf8(folder() + "/" + below)); }

  // `more` takes the place of properties with the same name. `failed` becomes the actions that failed.
  HRESULT Submit(DWORD actions, const Properties& more = {}, const std::string& mail = kMail, DWORD* failed = nullptr) {
    Properties properties = {
        {QLS_ACTIONS_PROP_CURRENT_ACTION, Variant(LONG(actions))},
        {QLS_ACTIONS_PROP_MAIL_SENDER, Array({u"1", u"ann@example.org"})},
        {QLS_ACTIONS_PROP_MAIL_RECIPIENTS, Receivers({u"bob@localhost", u"cy@localhost"})},
        {QLS_ACTIONS_PROP_MAIL_RECIPIENTS_MC, Variant(ULONG(1))},
        {QLS_ACTIONS_PROP_MAIL_SUBJECT, Variant(u"a")},
        {QLS_ACTIONS_PROP_MAIL_MESSAGE_ID, Variant(u"<1@example.org>")},
        {QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, Variant(u"spf")},
        {QLS_ACTIONS_PROP_BLOCK_REPORT, Variant(u"not from there")},
        {QLS_ACTIONS_QUARANTINE_PROP_PROCESS_TIME, Variant(46382.5).As(VT_DATE)},
        {QLS_ACTIONS_QUARANTINE_PROP_PLUGIN_ID, Variant(7)},
        {QLS_ACTIONS_QUARANTINE_PROP_EMAIL_ID, Variant(u"{E1}")},
        {QLS_ACTIONS_MOVETOFOLDER_PROP_FOLDER, Path("saved/a.eml")},
        {QLS_ACTIONS_MVEXCH_PROP_FOLDER, Variant(u"Spam\\Old")},
        {QLS_ACTIONS_GLOBAL_PROP_MOVE_FOLDER, Path("saved/global.eml")},
        {QLS_ACTIONS_GLOBAL_PROP_FORWARD_RECIPIENT, Variant(u"global@example.com")},
        {QLS_ACTIONS_GLOBAL_PROP_LOG_FILE, Path("saved/global.csv")},
        {QLS_ACTIONS_FORWARD_PROP_SMTP_TO, Variant(u"admin@example.com")},
        {QLS_ACTIONS_FORWARD_PROP_SMTP_FROM, Variant(u"\"Ann\" <ann@example.net>")},
        {QLS_ACTIONS_FAKENDR_PROP_SENDER, Variant(u"\"Ann\" <ann@example.net>")},
        {QLS_ACTIONS_FAKENDR_PROP_LOCAL_RECIPIENTS, Array({u"bob@localhost"})},
        {QLS_ACTIONS_LOGCSV_PROP_LOG_FILE, Path("saved/module.csv")},
        {QLS_ACTIONS_LOGCSV_PROP_ACTION_STRING, Variant(u"Save to Folder <\"\"x\"\">")},
    };
    properties.insert(properties.end(), more.begin(), more.end());
    const com::Ptr<IStream> stream = com::NewMemoryStream(mail);
    stream->Seek(0, STREAM_SEEK_END, nullptr);
    const auto bag = Bag(properties);
    const HRESULT result = middleman_->Submit(bag.get(), stream.get());
    Variant value;
    if (failed && SUCCEEDED(bag->Read(QLS_ACTIONS_PROP_FAILED_ACTIONS, &value, nullptr))) *failed = value.ulVal;
    return result;
  }

  std::vector<std::string> Quarantined(const std::string& columns = "content", const std::string& store = "") const {
    const std::string path = (store.empty() ? folder() + "/Quarantine" : store) + "/quarantine.edb";
    std::vector<std::string> mails;
    if (!sys::FileExists(path)) return mails;
    const Database database(path);
    const sqlite::Statement statement(database.handle, "SELECT " + columns + " FROM mails");
    for (sqlite::Rows rows(statement); rows.Next();) mails.emplace_back(rows.Bytes(0));
    return mails;
  }

  // All that lies about: "quarantine" and so on, in this order.
  std::string Stored() const {
    const struct {
      const char* name;
      std::vector<std::string> files;
      bool are_mails = false;
    } places[] = {
        {"quarantine", Quarantined(), true},
        {"file", FilesIn(folder() + "/saved", "a*.eml"), true},
        {"global", FilesIn(folder() + "/saved", "global.eml"), true},
        {"pickup", FilesIn(smtp::PickupFolder(), "ORVELQL*.eml")},
        {"csv", FilesIn(folder() + "/saved", "module.csv")},
        {"global-csv", FilesIn(folder() + "/saved", "global.csv")},
        {"hidden", FilesIn(folder() + "/saved", ".*")},
        {"hidden", FilesIn(smtp::PickupFolder(), ".*")},
    };
    std::string stored;
    for (const auto& place : places) {
      for (const std::string& file : place.files) {
        stored.append(stored.empty() ? "" : " ").append(place.name);
        EXPECT_TRUE(!place.are_mails || file == kMail) << place.name;
      }
    }
    return stored;
  }

 private:
  const testing_support::TestInstallation installation_;
  com::Ptr<IMiddleManTx> middleman_;
};

TEST(MiddleLayerTest, CarriesOutActions) {
  const struct {
    DWORD actions;
    const char* stored;
  } cases[] = {
      {0x800, "quarantine"},
      {0x2, "file"},
      {0x4, "global pickup global-csv"},
      {0x8, "pickup"},
      {0x80, "pickup"},
      {0x40, "csv"},
      {0x840, "quarantine csv"},
      {0xA, "file pickup"},
      {0x8CE, "quarantine file global pickup pickup pickup csv global-csv"},
      {0x1420, ""},
  };
  for (const auto& c : cases) {
    Scene scene;
    EXPECT_EQ(scene.Submit(c.actions), S_OK);
    EXPECT_EQ(scene.Stored(), c.stored) << std::hex << c.actions;
  }
}

// The record would tell of what wasn't done, so it is left to the caller.
TEST(MiddleLayerTest, MakesTheOtherCopiesWhenOneIsImpossible) {
  const struct {
    DWORD actions;
    const char16_t* name;
    Variant value;
    DWORD failed;
    const char* stored;
  } cases[] = {
      {0xCA, QLS_ACTIONS_MOVETOFOLDER_PROP_FOLDER, Variant(u"/missing/a.eml"), 0x42, "pickup pickup"},
      {0xA, QLS_ACTIONS_MOVETOFOLDER_PROP_FOLDER, Variant(), 0x2, "pickup"},
      {0x6, QLS_ACTIONS_PROP_MAIL_RECIPIENTS_MC, Variant(ULONG(0)), 0x4, "file"},
      {0x6, QLS_ACTIONS_PROP_MAIL_RECIPIENTS, Receivers({}), 0x4, "file"},
      {0x6, QLS_ACTIONS_PROP_MAIL_RECIPIENTS, Receivers({u"bob@localhost", u"c\ny@localhost"}), 0x4, "file"},
      {0x6, QLS_ACTIONS_MVEXCH_PROP_FOLDER, Variant(u""), 0x4, "file"},
      {0x804, QLS_ACTIONS_MVEXCH_PROP_FOLDER, Variant(u""), 0x4, "quarantine"},
      {0xA, QLS_ACTIONS_FORWARD_PROP_SMTP_TO, Variant(u""), 0x8, "file"},
  };
  for (const auto& c : cases) {
    Scene scene;
    DWORD failed = 0;
    EXPECT_TRUE(FAILED(scene.Submit(c.actions, {{c.name, c.value}}, kMail, &failed))) << text::ToUtf8(c.name);
    EXPECT_EQ(failed, c.failed);
    EXPECT_EQ(scene.Stored(), c.stored);
  }
}

TEST(MiddleLayerTest, FailsWhenACopyFails) {
  Scene scene;
  EXPECT_TRUE(FAILED(scene.Submit(0x802, {{QLS_ACTIONS_MOVETOFOLDER_PROP_FOLDER, Variant(u"/proc/self/a.eml")}})));
  EXPECT_EQ(scene.Stored(), "quarantine");
  EXPECT_THAT(sys::ReadWholeFile(scene.folder() + "/log/actions.orvel_log.txt").value_or(""),
              HasSubstr("Message <1@example.org>: cannot save it as /proc/self/a.eml: "));
  {
    const testing_support::FullDisk full(60'000);
    const std::string large(64'000, 'x');
    for (const DWORD action : {0x800, 0x2, 0x4, 0x8}) EXPECT_TRUE(FAILED(scene.Submit(action, {}, large))) << action;
  }
  EXPECT_EQ(scene.Stored(), "quarantine");
  {
    const testing_support::TestClock clock;
    const Database other(scene.folder() + "/Quarantine/quarantine.edb");
    const sqlite::Transaction lock(other.handle);
    EXPECT_TRUE(FAILED(scene.Submit(0x800)));
  }
  EXPECT_EQ(scene.Submit(0x800), S_OK);
  EXPECT_EQ(scene.Stored(), "quarantine quarantine");

  sys::DeleteFile(scene.folder() + "/config.mdb");
  EXPECT_TRUE(FAILED(scene.Submit(0x800)));
}

TEST(MiddleLayerTest, SucceedsWhenOnlyAReportOrARecordFails) {
  Scene scene;
  const Variant nowhere = scene.Path("missing/a");
  EXPECT_EQ(scene.Submit(0xC4, {{QLS_ACTIONS_GLOBAL_PROP_MOVE_FOLDER, nowhere},
                                {QLS_ACTIONS_GLOBAL_PROP_LOG_FILE, nowhere},
                                {QLS_ACTIONS_LOGCSV_PROP_LOG_FILE, nowhere},
                                {QLS_ACTIONS_FAKENDR_PROP_SENDER, Variant(u"")}}),
            S_OK);
  EXPECT_EQ(scene.Stored(), "pickup");
}

TEST(MiddleLayerTest, KeepsAllAboutAMailInTheQuarantine) {
  Scene scene;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(scene.Submit(0x800), S_OK);
  const std::string columns =
      "emailid || '|' || processtime || '|' || pluginid || '|' || moduleid || '|' || blockreport || '|' || messageid "
      "|| '|' || sender || '|' || recipients || '|' || subject";
  const std::string mail =
      "{E1}|46382.5|7|spf|not from there|<1@example.org>|ann@example.org|bob@localhost, cy@localhost|a";
  EXPECT_THAT(scene.Quarantined(columns), ElementsAre(mail, mail));
  EXPECT_TRUE(sys::FolderExists(scene.folder() + "/Quarantine/Logs"));
  EXPECT_EQ(sys::FindFiles(scene.folder() + "/Quarantine", "*")->size(), 2u);

  const std::string moved = scene.folder() + "/it's moved";
  sqlite::Execute(Database(scene.folder() + "/config.mdb").handle,
                  "UPDATE Quarantine SET DBPath = '" + scene.folder() + "/it''s moved'");
  EXPECT_EQ(scene.Submit(0x800), S_OK);
  EXPECT_THAT(scene.Quarantined("content", moved), ElementsAre(kMail));
}

TEST(MiddleLayerTest, AQuarantineGivesBackTheRoomOfWhatIsDeleted) {
  Scene scene;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(scene.Submit(0x800, {}, kMail + std::string(1'000'000, 'x')), S_OK);
  const std::string store = scene.folder() + "/Quarantine/quarantine.edb";
  sqlite::Execute(Database(store).handle, "DELETE FROM mails WHERE id < 3; PRAGMA incremental_vacuum");
  EXPECT_LT(sys::FileSize(store), 1'100'000u);
}

TEST(MiddleLayerTest, NeverOverwritesASavedMail) {
  Scene scene;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(scene.Submit(0x2), S_OK);
  for (const char* name : {"a.eml", "a_2.eml", "a_3.eml"}) {
    EXPECT_EQ(sys::ReadWholeFile(scene.folder() + "/saved/" + name), kMail);
  }
}

TEST(MiddleLayerTest, ForwardsFromAnAddressThatEveryServerTakes) {
  const struct {
    const char16_t* from;
    const char16_t* envelope;
    std::string sender;
  } cases[] = {
      {u"Sales <\"a b\"@example.net>", u"ann@example.org", "\"a b\"@example.net"},
      {u"Sales Desk", u"ann@example.org", "ann@example.org"},
      {u"Sales Desk", u"\"<boss@localhost>\"@evil.example", "\"<boss@localhost>\"@evil.example"},
      {u"Sales desk@example.net", u"ann@example.org", "ann@example.org"},
      {u"<desk@example..net>", u"ann@[192.0.2.1]", "ann@[192.0.2.1]"},
      {u"Sales Desk", u"", "<>"},
      {u"Sales Desk", u"root", "<>"},
  };
  for (const auto& c : cases) {
    Scene scene;
    EXPECT_EQ(scene.Submit(0x8, {{QLS_ACTIONS_FORWARD_PROP_SMTP_FROM, Variant(c.from)},
                                 {QLS_ACTIONS_PROP_MAIL_SENDER, Array({u"1", c.envelope})}}),
              S_OK);
    EXPECT_THAT(FilesIn(smtp::PickupFolder(), "ORVELQL*.eml"),
                ElementsAre(testing::StartsWith("x-sender:" + c.sender + "\r\n")));
  }
}

TEST(MiddleLayerTest, ExchangesOnlyTheSubjectOfAForward) {
  const std::u16string many(300, u'\u00FC');
  const std::string endless = std::string(2'000'000, 'a').insert(0, "To: x\r\nSubject: a\r\n ");
  const struct {
    const char16_t* subject;
    std::string mail;
    std::string forwarded;
  } cases[] = {
      {u"", "Subject: a\n\nb", "Subject: a\n\nb"},
      {u"b - a", "To: x\r\nSUBJECT : a\r\n b\r\n\tc\r\nX-Subject: d\r\nSubject: e\r\n\r\nSubject: f",
       "To: x\r\nSubject: b - a\r\nX-Subject: d\r\nSubject: e\r\n\r\nSubject: f"},
      {u"line\r\nBcc: eve@example.com", "Subject:", "Subject: line  Bcc: eve@example.com\r\n"},
      {u"b", endless, "Subject: b\r\n" + endless},
      {u"=?", "\r\nSubject: body", "Subject: =?utf-8?Q?=3D=3F?=\r\n\r\nSubject: body"},
      {u"Gr\u00FC\u00DFe 1", "From: x\nSubject: a\nTo: y\n\n",
       "From: x\nSubject: =?utf-8?Q?Gr=C3=BC=C3=9Fe_1?=\r\nTo: y\n\n"},
  };
  for (const auto& c : cases) {
    Scene scene;
    EXPECT_EQ(scene.Submit(0x8, {{QLS_ACTIONS_FORWARD_PROP_SUBJECT, Variant(c.subject)}}, c.mail), S_OK);
    EXPECT_THAT(FilesIn(smtp::PickupFolder(), "ORVELQL*.eml"),
                ElementsAre("x-sender:ann@example.net\r\nx-receiver:admin@example.com\r\nx-orvel-unwanted:yes\r\nx-"
                            "orvel-smtp: end\r\n" +
                            c.forwarded));
  }

  Scene scene;
  std::u16string receivers;
  for (int i = 0; i < 1000; ++i) receivers += u"somebody@example.com, ";
  for (const std::u16string& subject : {many, receivers, std::u16string(3000, u'x')}) {
    const std::string large = "To: x\r\n" + std::string(100'000, 'y') + "\r\nSubject: a\r\n\r\n";
    EXPECT_EQ(scene.Submit(0x8, {{QLS_ACTIONS_FORWARD_PROP_SUBJECT, Variant(subject)}}, large), S_OK);
  }
  for (const std::string& file : FilesIn(smtp::PickupFolder())) {
    const size_t begin = file.find("\r\nSubject: ") + 2;
    ASSERT_NE(begin, 1u);
    for (size_t line = begin, end; (end = file.find("\r\n", line)) != file.npos; line = end + 2) {
      EXPECT_LE(end - line, 78u);
    }
  }
}

TEST(MiddleLayerTest, ReportsToTheSender) {
  Scene scene;
  EXPECT_EQ(scene.Submit(0x80), S_OK);
  sys::ReplaceFile(scene.folder() + "/saved/template.txt",
                   "Gr\xFC\xDF"
                   "e\n");
  EXPECT_EQ(scene.Submit(0x80, {{QLS_ACTIONS_FAKENDR_PROP_TEMPLATE_PATH, scene.Path("saved/template.txt")},
                                {QLS_ACTIONS_FAKENDR_PROP_LOCAL_RECIPIENTS, Array({})},
                                {QLS_ACTIONS_FAKENDR_PROP_RECIPIENT, Variant(u"cy@localhost")}}),
            S_OK);
  const std::string envelope =
      "x-sender:<>\r\nx-receiver:ann@example.net\r\nx-orvel-report:yes\r\nx-orvel-smtp: end\r\n";
  const auto report = [&](const char* text, const char* recipient) {
    return testing::AllOf(testing::StartsWith(envelope), HasSubstr("multipart/report; report-type=delivery-status"),
                          HasSubstr(text), HasSubstr("Final-Recipient: rfc822; " + std::string(recipient) + "\r\n"),
                          HasSubstr("\r\nSubject: =?utf-8?Q?a?=\r\n\r\n"), Not(HasSubstr("lone")));
  };
  EXPECT_THAT(FilesIn(smtp::PickupFolder(), "ORVELQL*"),
              testing::UnorderedElementsAre(report("\r\n  bob@localhost\r\n", "bob@localhost"),
                                            report("\r\n\r\nGr=C3=BC=C3=9Fe\r\n", "cy@localhost")));

  for (const Variant& null_sender : {Variant(u"<>"), Array({u"1", u""}), Variant()}) {
    EXPECT_EQ(scene.Submit(0x80, {{QLS_ACTIONS_PROP_MAIL_SENDER, null_sender}}), S_OK);
  }
  EXPECT_EQ(FilesIn(smtp::PickupFolder()).size(), 2u);
}

TEST(MiddleLayerTest, WritesRecordsThatHoldAnyText) {
  Scene scene;
  const testing_support::TestClock clock(*text::ToFileTime({.year = 2026, .month = 12, .day = 26, .hour = 9}));
  EXPECT_EQ(scene.Submit(0x44, {{QLS_ACTIONS_PROP_MAIL_SUBJECT, Variant(u" =a \"b\",\r\n\"c\u0085\u00FC;=d;e; \"@f")}}),
            S_OK);
  const auto record = [](const char* action) {
    return testing::MatchesRegex(
        "\"2026-12-2[0-9]\",\"[0-9:]+\",\"ann@example.org\",\"bob@localhost, cy@localhost\","
        "\"' =a \"\"b\"\",  \"\"c \xC3\xBC;'=d;e;' \"\"@f\",\"spf\",\"not from there\",\"" +
        std::string(action) + "\"\r\n");
  };
  EXPECT_THAT(sys::ReadWholeFile(scene.folder() + "/saved/module.csv").value(), record("Save to Folder <\"\"x\"\">"));
  EXPECT_THAT(sys::ReadWholeFile(scene.folder() + "/saved/global.csv").value(), record("Save to Folder <\"\"x\"\">"));
}

TEST(MiddleLayerTest, KilledSubmissionsLeaveWholeCopiesOrNone) {
  Scene scene;
  const std::string mail(300'000, 'x');
  for (int i = 0; i < 15; ++i) {
    testing_support::Child submitter([&] {
      while (scene.Submit(0x806, {}, mail) == S_OK) continue;
      return false;
    });
    usleep(5000 + i * 3000);
    submitter.Kill();
  }
  EXPECT_EQ(scene.Submit(0x806, {}, mail), S_OK);
  for (const auto& copies :
       {scene.Quarantined(), FilesIn(scene.folder() + "/saved", "a*"), FilesIn(smtp::PickupFolder(), "ORVELQL*.eml")}) {
    EXPECT_THAT(copies, Not(IsEmpty()));
    for (const std::string& copy : copies) EXPECT_TRUE(copy.ends_with(mail)) << copy.size();
  }
}

TEST(MiddleLayerTest, ServesSeveralEnginesAtOnce) {
  Scene scene;
  std::vector<std::thread> engines;
  for (int i = 0; i < 4; ++i) {
    engines.emplace_back([&] {
      for (int mail = 0; mail < 10; ++mail) EXPECT_EQ(scene.Submit(0x842), S_OK);
    });
  }
  for (std::thread& engine : engines) engine.join();
  EXPECT_EQ(scene.Quarantined().size(), 40u);
  EXPECT_EQ(FilesIn(scene.folder() + "/saved", "a*.eml").size(), 40u);
  const std::string records = sys::ReadWholeFile(scene.folder() + "/saved/module.csv").value();
  EXPECT_EQ(std::count(records.begin(), records.end(), '\n'), 40);
}

}  // namespace
