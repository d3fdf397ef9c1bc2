// An outside program compacts a configuration database that the suite has open.
#include "jetstore/maint/jetmaint.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <thread>

#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using testing::HasSubstr;

class JetManTest : public testing::Test {
 protected:
  JetManTest() {
    // The class is found through the registry, so it is registered before it is looked up below.
    // The log goes to the folder of this test, where ReadLog finds it.
    sys::ChangeRegistryAtOnce([&] {
      sys::Module::Load("jetmaint.dll").Find<HRESULT()>("DllRegisterServer")();
      sys::RegKey config;
      config.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\config");
      config.SetNumber(u"debug", 1);
      config.SetText(u"logdir", text::FromUtf8(installation_.folder()));
    });
    CLSID id;
    EXPECT_EQ(CLSIDFromProgID(u"jetmaint2.JetMan", &id), S_OK);
    man_ = com::Create<IJetMan>(id);
  }

  // Rows of 100 bytes, of which only the first `kept` remain.
  void MakeDatabase(int rows, int kept) const {
    sqlite3* database = nullptr;
    sqlite3_open(path_.c_str(), &database);
    // Deleting rows does not shrink an SQLite file: 10000 rows of 100 bytes leave more than
    // 1000000 bytes with two rows in them. The tests tell by the size whether a compaction took
    // place: below 50000 bytes, or still above 1000000.
    sqlite3_exec(database,
                 ("CREATE TABLE list (id LONG, entry TEXT); INSERT INTO list WITH numbers(n) AS"
                  " (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT " +
                  std::to_string(rows) + ") SELECT n, printf('%0100d', n) FROM numbers; DELETE FROM list WHERE id > " +
                  std::to_string(kept))
                     .c_str(),
                 nullptr, nullptr, nullptr);
    sqlite3_close(database);
  }
  com::Ptr<_Connection> Connect(const std::string& path) const { return ado::OpenFile(path); }
  HRESULT Compact(std::string_view path, std::u16string_view provider = u"Microsoft.Jet.OLEDB.4.0") const {
    return man_.As<IJetManCompact>()->compact(com::Bstr(provider).get(), com::Bstr(text::FromUtf8(path)).get());
  }
  HRESULT StartCompact() const {
    return man_.As<IJetManAsynchCompact>()->startCompact(nullptr, com::Bstr(text::FromUtf8(path_)).get());
  }
  // What lies in the folder beside the database: "" and the endings of its copies.
  std::set<std::string> Endings() const {
    std::set<std::string> endings;
    const auto files = sys::FindFiles(installation_.folder(), "filled.mdb*");
    // "filled.mdb" has 10 characters, so "filled.mdb.bak" gives ".bak" and the database itself "".
    for (const sys::FoundFile& file : *files) endings.insert(file.name.substr(10));
    return endings;
  }
  // A log that does not exist yet reads as empty, which the loop that waits for a line relies on.
  std::string ReadLog() const { return sys::ReadWholeFile(log_path_).value_or(""); }

  const testing_support::TestInstallation installation_;
  const std::string path_ = sys::JoinPath(installation_.folder(), "filled.mdb");
  const std::string log_path_ = sys::JoinPath(installation_.folder(), "jetman.orvel_log.txt");
  com::Ptr<IJetMan> man_;
};

TEST_F(JetManTest, CompactsADatabaseInUseAndKeepsItAsItWas) {
  MakeDatabase(10000, 2);
  const com::Ptr<_Connection> suite = Connect(path_);
  ASSERT_EQ(man_->init(nullptr), S_OK);
  // The second round has an older ".bak" to replace. The backup is taken before the insert, so it
  // holds 2 rows and then 3, while the database has 3 and then 4. The suite's connection stays
  // open throughout, and its inserts reach the compacted file.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(Compact(path_), S_OK);
    EXPECT_EQ(Endings(), (std::set<std::string>{"", ".bak"}));
    EXPECT_LT(sys::FileSize(path_), 50000u);
    suite->Execute(u"INSERT INTO list VALUES (3, 'new')");
    EXPECT_EQ(Connect(path_ + ".bak")->Execute(u"SELECT * FROM list")->RecordCount(), 2 + round);
    EXPECT_EQ(Connect(path_)->Execute(u"SELECT * FROM list")->RecordCount(), 3 + round);
  }
  EXPECT_EQ(man_->uninit(), S_OK);
  EXPECT_THAT(ReadLog(), HasSubstr("CJetMan::compact,Compacting database...ok"));
}

TEST_F(JetManTest, FailsWithoutATrace) {
  EXPECT_EQ(Compact(path_), E_UNEXPECTED);  // nobody called init
  EXPECT_EQ(StartCompact(), E_UNEXPECTED);
  EXPECT_EQ(man_->uninit(), S_FALSE);
  ASSERT_EQ(man_->init(nullptr), S_OK);
  // An existing folder without the file gives "file not found", a missing folder "path not found".
  EXPECT_EQ(Compact(path_), HRESULT(0x80070002));
  EXPECT_EQ(Compact("/missing/config.mdb"), HRESULT(0x80070003));
  EXPECT_EQ(Endings(), std::set<std::string>());
  ASSERT_TRUE(sys::ReplaceFile(path_, "no database"));
  EXPECT_LT(Compact(path_), 0);
  // The asynchronous way reports E_FAIL for whatever went wrong; the code itself stays in the log.
  EXPECT_EQ(StartCompact(), E_FAIL);
  EXPECT_EQ(sys::ReadWholeFile(path_), "no database");

  // Nothing but the path says which file is meant.
  sys::DeleteFile(path_);
  MakeDatabase(10000, 2);
  EXPECT_EQ(Compact(path_, u"Jet;Data Source=/other"), E_INVALIDARG);
  EXPECT_EQ(Compact(path_, std::u16string(1000, 'x')), HRESULT(0x8007007A));
  EXPECT_EQ(Endings(), std::set<std::string>{""});
  EXPECT_GT(sys::FileSize(path_), 1000000u);
}

TEST_F(JetManTest, CompactsOnAThreadThatCanBeAbandoned) {
  MakeDatabase(10000, 2);
  const com::Ptr<IJetManAsynchCompact> man = man_.As<IJetManAsynchCompact>();
  ASSERT_EQ(man_->init(nullptr), S_OK);
  EXPECT_EQ(man->terminateCompact(), S_OK);
  const com::Ptr<_Connection> suite = Connect(path_);
  suite->Execute(u"BEGIN IMMEDIATE");  // the compaction has to wait
  // The round with uninit comes second because it takes the log away, without which StartCompact
  // would return E_UNEXPECTED.
  for (const bool by_uninit : {false, true}) {
    // Otherwise the wait below would find the line of the round before.
    sys::DeleteFile(log_path_);
    std::atomic<HRESULT> result = E_UNEXPECTED;
    // StartCompact blocks until the run is over, so it needs a thread. The line awaited below is
    // written after the run has been entered, and from then on a second start is refused.
    std::thread caller([&] { result = StartCompact(); });
    while (ReadLog().find("startCompact,WaitForMultipleObjects...") == std::string::npos) std::this_thread::yield();
    EXPECT_EQ(StartCompact(), E_FAIL);  // one at a time
    EXPECT_EQ(by_uninit ? man_->uninit() : man->terminateCompact(), S_OK);
    caller.join();
    EXPECT_EQ(result, S_FALSE);
  }
  // Sure to hold because uninit has waited for the workers, which delete their copies before they
  // end; terminateCompact alone does not wait for that.
  EXPECT_EQ(Endings(), std::set<std::string>{""});
  EXPECT_GT(sys::FileSize(path_), 1000000u);

  suite->Execute(u"COMMIT TRANSACTION");
  ASSERT_EQ(man_->init(nullptr), S_OK);
  EXPECT_EQ(StartCompact(), S_OK);
  EXPECT_LT(sys::FileSize(path_), 50000u);
  man_.Reset();
  EXPECT_EQ(Endings(), (std::set<std::string>{"", ".bak"}));
}

TEST_F(JetManTest, LeavesTheRegistryWhenAsked) {
  CLSID id;
  // The lookup has to succeed here, or its failure at the end would prove nothing.
  ASSERT_EQ(CLSIDFromProgID(u"jetmaint2.JetMan", &id), S_OK);
  const auto unregister = sys::Module::Load("jetmaint.dll").Find<HRESULT()>("DllUnregisterServer");
  ASSERT_TRUE(unregister);
  EXPECT_EQ(unregister(), S_OK);
  EXPECT_NE(CLSIDFromProgID(u"jetmaint2.JetMan", &id), S_OK);
}

}  // namespace
