// Tests of the public folders: their names, their rights and the mail in them.
#include "platform/smtp/public_store.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/machine.h"
#include "platform/testing/installation.h"

namespace smtp {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

// Checks public folders against the Maildir files on disk. The base class sets up an installation
// before store_ makes the public store. Tests name a folder by URL, then look at its files or
// change them directly, as another program would.
class PublicStore : public testing::Test, protected testing_support::TestInstallation {
 protected:
  PublicFolder Made(const std::string& name) const {
    CreatePublicFolder(base_ + name);
    return PublicFolder(base_ + name);
  }

  const fs::path store_ = MakePublicStore();
  const std::string base_ = "http://" + sys::HostName() + "/public/";
};

TEST_F(PublicStore, NamesFoldersAsAnImapServerDoes) {
  // A slash parts levels and becomes a dot, so a dot or an encoded slash within a level becomes
  // "_": "..%2Fout" gives "___out". The rest is IMAP's modified UTF-7, where "&" itself is "&-".
  const std::pair<std::string, const char*> kCases[] = {
      {base_ + "Spam filter/This is spam/", ".Spam filter.This is spam"},
      {base_ + "M%C3%BCll & 5%25", ".M&APw-ll &- 5%"},
      {base_ + "../..%2Fout", ".__.___out"},
      {"file://./backofficestorage/example.com/public folders/a.b", ".a_b"},
  };
  for (const auto& [url, name] : kCases) {
    CreatePublicFolder(url);
    EXPECT_TRUE(fs::is_directory(store_ / name / "cur")) << url;
  }
  // The link leads to an existing directory, and still its name must be refused.
  fs::create_directory_symlink(folder(), store_ / ".link");
  for (const std::string& url :
       {base_, base_ + "a//b", base_ + "%00", base_ + "link", std::string("http://elsewhere.example/public/a")}) {
    EXPECT_THROW(CreatePublicFolder(url), _com_error) << url;
  }
}

TEST_F(PublicStore, GivesNewFoldersItsOwnRights) {
  EXPECT_EQ(fs::status(store_).permissions(), fs::perms(0770));
  fs::permissions(store_, fs::perms(02770));
  // This mask would take the group's rights from new folders, which must get the store's 02770 all
  // the same. It holds for the whole process, so it is put back.
  const mode_t mask = umask(077);
  Made("a");
  umask(mask);
  for (const char* name : {".a", ".a/new"}) EXPECT_EQ(fs::status(store_ / name).permissions(), fs::perms(02770));
}

TEST_F(PublicStore, FollowsAMailThroughItsRenames) {
  PublicFolder folder = Made("a"), done = Made("b");
  const fs::path a = store_ / ".a";
  for (const char* name : {"new/1", "cur/2:2,ST", "new/3", "new/.hidden", "tmp/4"}) {
    std::ofstream(a / name) << "To: ann\nCc: bob\r\n\ntext\n";
  }
  fs::create_symlink(a / "tmp/4", a / "new/link");
  // An item's name lacks the flags after the colon. Links, hidden files and what is still in tmp
  // don't count.
  ASSERT_THAT(folder.ListItems(), ElementsAre("1", "2", "3"));

  fs::rename(a / "new/1", a / "cur/1:2,");
  fs::remove(a / "new/3");
  // Listed, but its T flag marks it as trashed.
  EXPECT_FALSE(folder.OpenItem("2"));
  EXPECT_FALSE(folder.OpenItem("3"));
  EXPECT_FALSE(folder.MoveItem("3", done, "3.eml"));
  const std::optional<PublicItem> item = folder.OpenItem("1");
  ASSERT_TRUE(item);

  // The item was opened under the former name and must stay readable; MoveItem has to find "1"
  // under its third name.
  fs::rename(a / "cur/1:2,", a / "cur/1:2,S");
  EXPECT_EQ(item->Header(), "To: ann\r\nCc: bob\r\n\r\n");
  std::string content;
  com::ReadAll(item->Content().get(), &content);
  EXPECT_EQ(content, "To: ann\r\nCc: bob\r\n\r\ntext\r\n");
  EXPECT_TRUE(folder.MoveItem("1", done, "1.eml"));
  EXPECT_THAT(done.ListItems(), ElementsAre("1.eml"));
}

TEST_F(PublicStore, TheMachinesFullNameComesFromTheHostsFile) {
  const std::string hosts = folder() + "/hosts", host = sys::HostName();
  EXPECT_EQ(sys::FullyQualifiedName(hosts), host);
  // In the first line the host stands only in a comment, which must not count.
  std::ofstream(hosts) << "127.0.0.1 other.example.com # " << host << "\n127.0.1.1\tmail.example.com " << host << "\n";
  EXPECT_EQ(sys::FullyQualifiedName(hosts), "mail.example.com");
}

}  // namespace
}  // namespace smtp
