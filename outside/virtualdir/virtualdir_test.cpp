// Tests of the directories that are added to a web site and taken out of it.
#include "outside/virtualdir/virtualdir.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/com/activation.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace {

namespace fs = std::filesystem;

// documents_ is only a path until AddSite makes the folder, so a test has to add a site before it
// looks inside.
class VirtualDirectoryTest : public testing::Test, public testing_support::TestInstallation {
 protected:
  void AddSite(const std::u16string& key_name, const fs::path& documents) {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\WebSites\\" + key_name);
    key.SetText(u"Name", u"Intranet");
    key.SetText(u"Url", u"https://www.example.com/");
    key.SetText(u"Folder", documents.u16string());
    // A relative folder is not made, as it would end up in the working directory of the test.
    if (documents.is_absolute()) fs::create_directory(documents);
  }
  bool Create(const char16_t* name, LONG site = 7) {
    EXPECT_EQ(sites_->CreateVirtualDirectory(site, name, web_folder_.u16string().c_str(), text_.Out(), &flag_), S_OK);
    // A reason has to come with each failure, and none with a success.
    EXPECT_EQ(text_.view().empty(), flag_ == VARIANT_TRUE);
    return flag_;
  }
  // The comma operator makes the call first and then reads the flag that it has set.
  bool Delete(const char16_t* name) { return sites_->DeleteVirtualDirectory(7, name, text_.Out(), &flag_), flag_; }
  bool Exists(const char16_t* name) { return sites_->VirtualDirectoryExists(7, name, &flag_), flag_; }

  const com::Ptr<IVirtualDirectory> sites_ = com::Create<IVirtualDirectory>(CLSID_VirtualDirectory);
  // Both paths use folder() of the base class, which is constructed before these members.
  const fs::path documents_ = fs::path(folder()) / "www", web_folder_ = fs::path(folder()) / kQuarantineWebFolder;
  com::Bstr text_;
  VARIANT_BOOL flag_ = VARIANT_FALSE;
};

TEST_F(VirtualDirectoryTest, SitesAreTheKeysWithANumberAndAFolder) {
  // Neither key may count: "3x" is not a number to its end, and the folder of "4" is relative.
  AddSite(u"3x", documents_);
  AddSite(u"4", "www");
  sites_->IsIISInstalled(&flag_);
  EXPECT_FALSE(flag_);

  AddSite(u"7", documents_);
  sites_->IsIISInstalled(&flag_);
  EXPECT_EQ(flag_, VARIANT_TRUE);
  LONG count = 0, site = 0;
  sites_->GetSiteCount(&count);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(sites_->GetSite(0, &site, text_.Out()), S_OK);
  EXPECT_EQ(site, 7);
  EXPECT_EQ(text_.view(), u"Intranet");
  // Index 1 is behind the last, as the two refused keys take no index.
  EXPECT_EQ(sites_->GetSite(1, &site, text_.Out()), E_INVALIDARG);
}

TEST_F(VirtualDirectoryTest, ADirectoryIsALinkWithAPlainName) {
  AddSite(u"7", documents_);
  for (const char16_t* name : {u"", u"..", u"../out", u"a/b", u"/tmp/out"}) EXPECT_FALSE(Create(name));
  // No key has the number 8.
  EXPECT_FALSE(Create(u"spam", 8));
  // The refused calls must have left nothing behind in the site.
  EXPECT_TRUE(fs::is_empty(documents_));

  EXPECT_FALSE(Exists(u"spam"));
  EXPECT_TRUE(Create(u"spam"));
  EXPECT_TRUE(Exists(u"spam"));
  EXPECT_TRUE(fs::equivalent(documents_ / "spam", web_folder_));
  EXPECT_TRUE(Delete(u"spam"));
  EXPECT_TRUE(fs::is_empty(documents_));
  // Only the link is gone; the folder behind it stays.
  EXPECT_TRUE(fs::exists(web_folder_));
}

TEST_F(VirtualDirectoryTest, WhatElseTheSiteHasIsNeitherReplacedNorDeleted) {
  AddSite(u"7", documents_);
  sys::ReplaceFile(documents_ / "file", "page");
  fs::create_directory(documents_ / "folder");
  // This link leads to the installation folder and not to the quarantine in it, so being a link is
  // not enough to be deleted.
  fs::create_directory_symlink(folder(), documents_ / "link");
  for (const char16_t* name : {u"file", u"folder", u"link"}) {
    EXPECT_FALSE(Exists(name));
    // The name is taken in all three cases, even by a link.
    EXPECT_FALSE(Create(name));
    EXPECT_FALSE(Delete(name));
    EXPECT_TRUE(fs::exists(documents_ / name));
  }
}

}  // namespace
