// What nodes and pages ask of the installation.
#include "console/common/action_flags.h"
#include "console/common/feature_switch.h"
#include "console/common/msmq_detect.h"
#include "console/common/services.h"
#include "console/common/settings.h"
#include "console/common/sql_server_enumerator.h"
#include "console/common/user_directory.h"
#include "console/common/user_picker.h"
#include "console/testing/console_test.h"
#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/testing/directory_server.h"

namespace console {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

using QueriesTest = ConsoleTest;

// The second Load changes nothing, or bit 0x4 would be in the result. From 0x1821 the first Set
// takes 0x1 away and the second adds 0x40, which gives 0x1860. The bits that are left do not count
// for HasAnyOf.
TEST(ActionFlagsTest, TheFirstLoadWinsAndOtherBitsStay) {
  ActionFlags flags;
  flags.Load(0x1821);
  flags.Load(0x4);
  EXPECT_TRUE(flags.HasAnyOf());
  flags.Set(QLS_ACTION_DELETE, false);
  flags.Set(QLS_ACTION_WRITE_CSV_RECORD, true);
  EXPECT_EQ(flags.Value(), 0x1860u);
  EXPECT_FALSE(flags.HasAnyOf());
}

TEST_F(QueriesTest, OnlyOneSwitchesAFeatureOn) {
  config_->Execute(u"CREATE TABLE sample (number LONG, words TEXT(9))");
  CFeatureEDWrapper features;
  bool on = true;
  EXPECT_EQ(features.GetStatus(u"sample", u"number", &on), E_FAIL);
  features.Init(config_);
  // SetStatus succeeds without a row to change and adds none, so the feature still reads as on.
  EXPECT_EQ(features.SetStatus(u"sample", u"number", false), S_OK);
  EXPECT_EQ(features.GetStatus(u"sample", u"number", &on), S_OK);
  EXPECT_TRUE(on) << "there is no row";

  config_->Execute(u"INSERT INTO sample VALUES (NULL, '1')");
  // A NULL and an unknown column are both failures, and they leave the caller's value as it was.
  for (const char16_t* column : {u"number", u"missing"})
    EXPECT_TRUE(FAILED(features.GetStatus(u"sample", column, &on)));
  EXPECT_TRUE(on);
  // Of these only 1 means on, so 2 and -1 are off as well. The 1 comes last to give the SetStatus
  // below something to switch off; it must not touch the other column.
  for (const int stored : {0, 2, -1, 1}) {
    config_->Execute(text::Format(u"UPDATE sample SET number = %d", stored));
    features.GetStatus(u"sample", u"number", &on);
    EXPECT_EQ(on, stored == 1);
  }
  EXPECT_EQ(features.SetStatus(u"sample", u"number", false), S_OK);
  EXPECT_THAT(Stored(u"SELECT * FROM sample", {u"number", u"words"}), ElementsAre("0|1"));
}

// Without the MISCELLANEOUS key Query fails, yet the name, the version and the web sites from the
// other keys are filled in. The support site added here must come out at index 0.
TEST_F(QueriesTest, ProductInfoPutsSupportFirstAndKeepsWhatItHasRead) {
  const std::u16string rules = sys::ProductKey() + u"\\Rules\\";
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, rules + u"NODEWEBSITES\\Orvel Support");
  key.SetText(u"URL", u"https://example.com/");
  key.Open(sys::RegRoot::kLocalMachine, rules + u"PRODUCTNAME\\<default>");
  key.SetText(u"MINORVER", u"12");
  sys::DeleteRegTree(sys::RegRoot::kLocalMachine, rules + u"MISCELLANEOUS");

  ProductInfo info;
  EXPECT_TRUE(FAILED(info.Query(sys::ProductKey())));
  EXPECT_EQ(info.m_productShortName, u"Quillon");
  EXPECT_EQ(info.m_minorVersion, 12);
  ASSERT_GT(info.m_webSites.size(), 1u);
  EXPECT_EQ(info.m_webSites[0].url, u"https://example.com/");
  EXPECT_EQ(info.m_webSites[1].url, u"docs/console.md");
}

TEST_F(QueriesTest, AUserIsShownByHisAddressAndAStrangerByHisIdentifier) {
  const com::Ptr<_Connection> users = ado::OpenFile(folder() + "/userlist.mdb");
  users->Execute(u"INSERT INTO usertable (ID, mail) VALUES ('17', 'ann@example.com')");
  frame();
  com::Ptr<IUserEntry> ann;
  g_spUserDirectory.As<IUserLookups>()->FindUser(kUserByAddress, u"ann@example.com", ann.Out());
  ASSERT_TRUE(ann);
  com::Bstr id;
  ann->GetId(id.Out());

  std::u16string shown;
  EXPECT_EQ(LookupUserMail(g_spUserDirectory.get(), id.str(), &shown), S_OK);
  EXPECT_EQ(shown, u"ann@example.com");
  // An id that nobody has is a failure, but the text is set to the id itself, so that there is
  // something to show, and one error line is logged.
  EXPECT_TRUE(FAILED(LookupUserMail(g_spUserDirectory.get(), u"4711", &shown)));
  EXPECT_EQ(shown, u"4711");
  EXPECT_THAT(ErrorLines(), ElementsAre(HasSubstr("Error finding/opening user 4711")));
}

TEST_F(QueriesTest, WhoIsPickedFromTheDirectoryIsFoundAgainByHisIdentifier) {
  using testing_support::DirectoryServer;
  DirectoryServer directory({.entries = DirectoryServer::User("ann", "mail: ann@example.org\n") +
                                        DirectoryServer::User("bob") + DirectoryServer::Group("staff", {"ann"})});
  config_->Execute(directory.SettingsStatement());
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  key.SetText(u"usermode", u"AD");
  frame();

  std::u16string shown, id;
  // A user with a mail address is shown by it, while a user without one and a group are shown by
  // name.
  for (const auto& [name, expected] : {std::pair(u"ann", u"ann@example.org"), {u"bob", u"bob"}, {u"staff", u"staff"}}) {
    host_.ExpectDialog(20001, [=](ui::Dialog& picker) {
      ui::user::Type(picker.Edit(10), name);
      ui::user::Key(picker, ui::KeyCode::kEnter);
      ui::user::Click(picker.Button(ui::kOk));
    });
    id = PickUser(COrvelAddrBook::kUsers | COrvelAddrBook::kGroups).value().id;
    EXPECT_EQ(LookupUserMail(g_spUserDirectory.get(), id, &shown), S_OK);
    EXPECT_EQ(shown, expected);
  }
  directory.Stop();
  // With the server gone the name cannot be looked up, and the id takes its place, here that of
  // staff from the last round.
  EXPECT_EQ(ShownNameOf(id), id);
}

TEST_F(QueriesTest, WhatIsNotInstalledIsNeitherStoppedNorDisabled) {
  // The service is absent here, and the answers -1 and 0 differ from SERVICE_STOPPED (1) and
  // SERVICE_DISABLED (4).
  EXPECT_EQ(GetServiceStatus(kListService), kUnknownServiceState);
  EXPECT_EQ(GetServiceStartupType(kListService), 0);
  CMSMQDetect queuing;
  EXPECT_FALSE(queuing.Load(text::FromUtf8(folder())));
  EXPECT_TRUE(queuing.IsInstalled());
}

TEST_F(QueriesTest, DatabaseServersAreTheLocalAndTheStoredOnes) {
  const std::string sockets = folder() + "/sockets";
  sys::MakeFolder(sockets);
  // The first two are server sockets. The lock file fits the name pattern but has more than digits
  // after it, and the pid file does not fit at all.
  for (const char* name : {".s.PGSQL.5433", ".s.PGSQL.5432", ".s.PGSQL.5432.lock", "15-main.pid"})
    sys::ReplaceFile(sockets + "/" + name, "");
  config_->Execute(u"UPDATE datalogdb SET dbserver = 'db.example.com' WHERE id = 1");
  // This differs from the local server only in case and must not appear twice. Only the local ones
  // are sorted, so db.example.com comes last.
  config_->Execute(u"UPDATE datalogdb SET dbserver = 'LOCALHOST' WHERE id = 2");
  frame();
  std::vector<std::u16string> servers;
  EXPECT_EQ(CSQLServerEnumerator(sockets).Enumerate(&servers), S_OK);
  EXPECT_THAT(servers, ElementsAre(u"localhost", u"localhost:5433", u"db.example.com"));
}

}  // namespace
}  // namespace console
