// Tests of the memory that processes share by name.
#include "platform/system/named_area.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/system/error.h"
#include "platform/testing/installation.h"

namespace sys {
namespace {

TEST(NamedArea, IsSharedForAsLongAsItsCreatorHoldsIt) {
  const testing_support::TestInstallation installation;
  EXPECT_FALSE(NamedArea::Open(u"X", 16));
  EXPECT_EQ(LastError(), ERROR_FILE_NOT_FOUND);

  std::unique_ptr<NamedArea> created = NamedArea::Create(u"X", 16);
  ASSERT_TRUE(created);
  EXPECT_FALSE(NamedArea::Create(u"X", 16));
  EXPECT_EQ(LastError(), ERROR_ALREADY_EXISTS);
  EXPECT_FALSE(NamedArea::Open(u"X", 17));

  const std::unique_ptr<NamedArea> opened = NamedArea::Open(u"Global\\X", 16);
  ASSERT_TRUE(opened);
  std::strcpy(static_cast<char*>(opened->data()), "shared");
  EXPECT_STREQ(static_cast<char*>(created->data()), "shared");

  created.reset();
  EXPECT_FALSE(NamedArea::Open(u"X", 16));
}

}  // namespace
}  // namespace sys
