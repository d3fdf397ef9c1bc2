// Tests of the objects that describe a download.
#include "outside/updconfig/updconfig.h"

#include <gtest/gtest.h>

#include "platform/system/error.h"

namespace {

using com::Variant;

updconfig::Config NewConfig() {
  UpdateConfig* config = nullptr;
  UPDL_CreateConfig(&config);
  return updconfig::Config(config);
}

TEST(UpdateConfigTest, ConfigurationsCanBeMadeUntilTheLastUserHasLeft) {
  UPDL_Init();
  UPDL_Init();
  UPDL_Deinit();
  EXPECT_TRUE(NewConfig());
  UPDL_Deinit();
  EXPECT_FALSE(NewConfig());
  EXPECT_TRUE(FAILED(UPDL_Deinit()));
}

TEST(UpdateConfigTest, PropertiesKeepTheirTypeAndOnlyThePreferredServerIsThereUnasked) {
  UPDL_Init();
  const updconfig::Config config = NewConfig();
  Variant value;
  EXPECT_TRUE(FAILED(UPDL_GetProp(config.get(), UPTL_VALUEID_FILENAME, value.Out())));
  ASSERT_EQ(UPDL_GetProp(config.get(), UPTL_VALUEID_PREFERREDSERVER, value.Out()), S_OK);
  EXPECT_EQ(value.Number(), 0);

  UPDL_SetProp(config.get(), UPTL_VALUEID_FILENAME, Variant(u"old"));
  UPDL_SetProp(config.get(), UPTL_VALUEID_FILENAME, Variant(u"spam.zip"));
  UPDL_SetProp(config.get(), UPTL_VALUEID_BUILD, Variant(ULONG(7)));
  UPDL_GetProp(config.get(), UPTL_VALUEID_FILENAME, value.Out());
  EXPECT_EQ(value.Text(), u"spam.zip");
  UPDL_GetProp(config.get(), UPTL_VALUEID_BUILD, value.Out());
  EXPECT_EQ(value.vt, VT_UI4);
  UPDL_Deinit();
}

TEST(UpdateConfigTest, AnEntryIsAddedBeforeItIsSetAndSetBeforeItIsRead) {
  UPDL_Init();
  const updconfig::Config config = NewConfig();
  EXPECT_TRUE(FAILED(UPDL_SetListProp(config.get(), UPTL_LISTID_SERVER, 0, Variant(u"a"))));
  EXPECT_EQ(UPDL_AddList(config.get(), UPTL_LISTID_SERVER), 0);
  EXPECT_EQ(UPDL_AddList(config.get(), UPTL_LISTID_PORT), 0);
  EXPECT_EQ(UPDL_AddList(config.get(), UPTL_LISTID_SERVER), 1);
  EXPECT_EQ(UPDL_SetListProp(config.get(), UPTL_LISTID_SERVER, 1, Variant(u"b")), S_OK);

  Variant value;
  for (const LONG index : {-1, 0, 2}) {
    EXPECT_TRUE(FAILED(UPDL_GetListProp(config.get(), UPTL_LISTID_SERVER, index, value.Out()))) << index;
  }
  UPDL_GetListProp(config.get(), UPTL_LISTID_SERVER, 1, value.Out());
  EXPECT_EQ(value.Text(), u"b");
  LONG count = -1;
  UPDL_GetListItemCnt(config.get(), UPTL_LISTID_SERVER, &count);
  EXPECT_EQ(count, 2);
  UPDL_GetListItemCnt(config.get(), UPTL_LISTID_USER, &count);
  EXPECT_EQ(count, 0);
  UPDL_Deinit();
}

}  // namespace
