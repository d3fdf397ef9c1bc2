// The tree of packed items: properties, data and children.
#include "outside/packitem/packitem.h"

#include <gtest/gtest.h>

#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/loader.h"
#include "platform/testing/installation.h"

namespace {

// Registers the server and creates the root by its class id, so that each test goes through the
// exports as well as the tree.
class PackedFileTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(sys::Module::Load("packitem.dll").Find<HRESULT()>("DllRegisterServer")(), S_OK);
    root_ = com::Create<IPackedFile>(CLSID_PackedFile);
    ASSERT_TRUE(root_);
  }

  // Declared before root_ and so destroyed after it: the item is released while the installation
  // still exists.
  const testing_support::TestInstallation installation_;
  com::Ptr<IPackedFile> root_;
};

TEST_F(PackedFileTest, KeepsCopiesOfPropertiesAndTheDataItself) {
  com::Variant name(u"winmail.dat");
  EXPECT_EQ(root_->SetProp(PACKITEM_PROP_FILE_NAME, name), S_OK);
  // Changes the caller's own string after the call; an item that shared it would now give
  // "Winmail.dat".
  name.bstrVal[0] = 'W';
  com::Variant read;
  EXPECT_EQ(root_->GetProp(PACKITEM_PROP_FILE_NAME, read.Out()), S_OK);
  EXPECT_EQ(read.Text(), u"winmail.dat");
  EXPECT_EQ(root_->SetProp(PACKITEM_PROP_FILE_NAME, com::Variant(7)), S_OK);
  EXPECT_EQ(root_->GetProp(PACKITEM_PROP_FILE_NAME, read.Out()), S_OK);
  EXPECT_EQ(read.Number(), 7);
  // `read` still holds the 7 from before, so VT_EMPTY below shows that the failing call has
  // emptied it.
  EXPECT_TRUE(FAILED(root_->GetProp(PACKITEM_PROP_ERROR, &read)));
  EXPECT_EQ(read.vt, VT_EMPTY);

  com::Ptr<IStream> data;
  EXPECT_TRUE(FAILED(root_->GetData(data.Out())));
  const com::Ptr<IStream> stream = com::NewMemoryStream("data");
  EXPECT_EQ(root_->SetData(stream.get()), S_OK);
  EXPECT_EQ(root_->GetData(data.Out()), S_OK);
  // Compares pointers: the very stream that was set must come back.
  EXPECT_EQ(data, stream);
}

TEST_F(PackedFileTest, EnumeratesChildrenInOrder) {
  com::Ptr<IPackedFile> made[3], found[3];
  for (com::Ptr<IPackedFile>& child : made) ASSERT_EQ(root_->AddFile(child.Out()), S_OK);
  com::Ptr<IPackedFileEnum> children, copy;
  ASSERT_EQ(root_->GetFileEnum(children.Out()), S_OK);
  EXPECT_EQ(children->Next(1, found[0].Out(), nullptr), S_OK);
  // The copy is made behind the first child. The original then skips the second and delivers the
  // third, and the copy must still deliver the second.
  ASSERT_EQ(children->Clone(copy.Out()), S_OK);
  EXPECT_EQ(children->Skip(1), S_OK);
  EXPECT_EQ(children->Next(1, found[2].Out(), nullptr), S_OK);
  // At the end nothing is delivered, so found[1] stays null until the copy fills it.
  EXPECT_EQ(children->Next(1, found[1].Out(), nullptr), S_FALSE);
  EXPECT_FALSE(found[1]);
  EXPECT_EQ(copy->Next(1, found[1].Out(), nullptr), S_OK);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(found[i], made[i]) << i;

  IPackedFile* all[5] = {};
  ULONG fetched = 0;
  EXPECT_EQ(children->Reset(), S_OK);
  // Five are asked for and three exist, so the last two pointers keep their null.
  EXPECT_EQ(children->Next(5, all, &fetched), S_OK);
  EXPECT_EQ(fetched, 3u);
  // Adopt takes over the references that Next gave, and each temporary releases its own at once.
  for (IPackedFile* child : all) com::Ptr<IPackedFile>::Adopt(child);
  EXPECT_EQ(children->Skip(1), S_FALSE);
}

}  // namespace
