// Tests of storing mail in the mailboxes' folders.
#include "platform/smtp/mailbox.h"

#include <gmock/gmock.h>

#include <set>

#include "platform/com/stream.h"
#include "platform/smtp/maildir.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/text/compare.h"

namespace {

HRESULT StoreInMailbox(std::string_view address, std::string_view folder, IStream* message,
                       const smtp::MailboxFile& file = {"item", ""}) {
  return smtp::MailboxCopies(message, file).Store(address, folder);
}

class MailboxTest : public testing::Test {
 protected:
  std::string Path(const std::string& below) const { return installation_.folder() + "/mailboxes/" + below; }
  size_t Mails(const std::string& maildir) const {
    return sys::FindFiles(Path(maildir) + "/new", "*").value_or(std::vector<sys::FoundFile>()).size();
  }

  const testing_support::TestInstallation installation_;
  const com::Ptr<IStream> mail_ = com::NewMemoryStream("Subject: a\r\n\r\ntext");
};

TEST_F(MailboxTest, GivesEachAddressAFolderOfItsOwn) {
  const std::string accents(200, '\xC3');
  const struct {
    std::string address;
    std::string folder;
  } cases[] = {
      {"Bob.Smith+a_b=c-d@Example.com", "bob.smith+a_b=c-d%40example.com"},
      {"../../etc/passwd", "%2E.%2F..%2Fetc%2Fpasswd"},
      {"..", "%2E."},
      {".", "%2E"},
      {"%2E", "%252e"},
      {"a b\n\"c\"\\d", "a%20b%0A%22c%22%5Cd"},
      {"\xC3\x84@x", "%C3%A4%40x"},
  };
  std::set<std::string> folders;
  for (const auto& c : cases) {
    const std::string folder = smtp::MailboxFolder(c.address);
    EXPECT_EQ(folder, Path(c.folder));
    folders.insert(folder);
    EXPECT_EQ(StoreInMailbox(c.address, "", mail_.get()), S_OK) << c.address;
  }
  EXPECT_EQ(folders.size(), std::size(cases));
  std::vector<std::string> owners;
  for (const auto& c : cases) owners.push_back(text::ToLower(c.address));
  EXPECT_THAT(smtp::MailboxOwners(), testing::UnorderedElementsAreArray(owners));
  EXPECT_EQ(sys::FindFiles(Path(""), "*")->size(), std::size(cases));

  EXPECT_EQ(StoreInMailbox(accents + "a", "", mail_.get()), S_OK);
  EXPECT_EQ(StoreInMailbox(accents + "b", "", mail_.get()), S_OK);
  EXPECT_NE(smtp::MailboxFolder(accents + "a"), smtp::MailboxFolder(accents + "b"));
  EXPECT_EQ(smtp::MailboxOwners().size(), std::size(cases) + 2);
  EXPECT_EQ(StoreInMailbox("", "", mail_.get()), E_INVALIDARG);
}

TEST_F(MailboxTest, StoresMailInFolders) {
  const struct {
    const char* folder;
    const char* maildir;
  } cases[] = {
      {"", "bob"},
      {"Junk", "bob/.Junk"},
      {"Spam\\Old/2026", "bob/.Spam.Old.2026"},
      {"/../../eve//new/", "bob/.__.__.eve.new"},
      {"a.b\n", "bob/.a_b_"},
      {"Müll/R&D", "bob/.M&APw-ll.R&-D"},  // as IMAP servers read it
  };
  for (const auto& c : cases) {
    EXPECT_EQ(StoreInMailbox("Bob", c.folder, mail_.get()), S_OK);
    EXPECT_EQ(Mails(c.maildir), 1u) << c.folder;
    EXPECT_TRUE(sys::FolderExists(Path(c.maildir) + "/cur"));
  }
}

TEST_F(MailboxTest, MailInFoldersWithOldNamesIsFoundUnderTheNewOnes) {
  const com::Ptr<IStream> mail = com::NewMemoryStream("text");
  EXPECT_EQ(StoreInMailbox("bob", "Müll", mail.get(), {"new", ""}), S_OK);
  for (const char* folder : {".Müll", ".R&D"}) {
    for (const char* part : {"", "/tmp", "/new", "/cur"}) {
      EXPECT_TRUE(sys::MakeFolder(Path(std::string("bob/") + folder + part)));
    }
    for (const char* name : {"/new/old", "/cur/seen:2,S"}) {
      EXPECT_TRUE(sys::ReplaceFile(Path(std::string("bob/") + folder + name), "text"));
    }
    smtp::RenameForReaders(Path("bob"), folder);
    EXPECT_FALSE(sys::FolderExists(Path(std::string("bob/") + folder)));
  }
  EXPECT_EQ(Mails("bob/.M&APw-ll"), 2u);
  EXPECT_EQ(Mails("bob/.R&-D"), 1u);
  for (const char* folder : {"bob/.M&APw-ll", "bob/.R&-D"}) {
    EXPECT_TRUE(sys::FileExists(Path(folder) + "/cur/seen:2,S"));
  }
}

TEST_F(MailboxTest, ReplacesAMailThatIsStoredAgain) {
  for (const char* head : {"Return-Path: <a>\r\n", "Return-Path: <b>\r\n"}) {
    EXPECT_EQ(StoreInMailbox("bob", "", mail_.get(), {"item-1", head}), S_OK);
  }
  EXPECT_EQ(Mails("bob"), 1u);
  EXPECT_EQ(sys::ReadWholeFile(Path("bob/new/item-1")), "Return-Path: <b>\r\nSubject: a\r\n\r\ntext");
  for (const char* name : {"item-2", "item-3"}) EXPECT_EQ(StoreInMailbox("bob", "", mail_.get(), {name, ""}), S_OK);
  EXPECT_EQ(Mails("bob"), 3u);
}

TEST_F(MailboxTest, WritesACopyAnewWhenAReaderHasTakenTheLast) {
  smtp::MailboxCopies copies(mail_.get(), {"item-1", ""});
  EXPECT_EQ(copies.Store("bob", ""), S_OK);
  ASSERT_TRUE(sys::MoveFile(Path("bob/new/item-1"), Path("bob/cur/item-1"), false));
  EXPECT_EQ(copies.Store("cy", "Junk"), S_OK);
  EXPECT_EQ(sys::ReadWholeFile(Path("cy/.Junk/new/item-1")), "Subject: a\r\n\r\ntext");
}

TEST_F(MailboxTest, ReplacesWhatAPowerFailureHasTorn) {
  for (const char* address : {"bob", "cy"}) {
    EXPECT_EQ(StoreInMailbox(address, "", com::NewMemoryStream("").get(), {"item-1", ""}), S_OK);
  }
  smtp::MailboxCopies copies(mail_.get(), {"item-1", ""});
  for (const char* address : {"bob", "cy"}) {
    EXPECT_EQ(copies.Store(address, ""), S_OK);
    EXPECT_EQ(sys::ReadWholeFile(Path(address) + "/new/item-1"), "Subject: a\r\n\r\ntext");
  }
}

TEST_F(MailboxTest, LeavesNothingWhenItFails) {
  {
    const testing_support::FullDisk full(10);
    EXPECT_EQ(StoreInMailbox("bob", "", mail_.get()), HRESULT_FROM_WIN32(ERROR_DISK_FULL));
  }
  EXPECT_EQ(Mails("bob"), 0u);
  EXPECT_TRUE(sys::FindFiles(Path("bob/tmp"), "*")->empty());
}

}  // namespace
