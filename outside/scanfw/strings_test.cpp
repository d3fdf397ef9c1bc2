// Tests of the tables of texts, and of finding a text by its key.
#include "outside/scanfw/strings.h"

#include <gtest/gtest.h>

#include <fstream>

#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

// The table starts as null, which is also what a failed VeskInitW leaves. folder_ is made from
// installation_ and so must be declared after it.
class StringTableTest : public testing::Test {
 protected:
  // What a buffer of that room holds afterwards; "before" when it was left alone.
  std::u16string Load(const char16_t* key, DWORD room = 64) {
    char16_t buffer[64] = u"before";
    const bool found = VeskLoadStringW(table_, key, buffer, room);
    // The result and the buffer must agree: success has written a text, failure has written
    // nothing.
    EXPECT_EQ(found, std::u16string_view(buffer) != u"before");
    return buffer;
  }

  const testing_support::TestInstallation installation_;
  const std::u16string folder_ = text::FromUtf8(installation_.folder());
  StringTable* table_ = nullptr;
};

TEST_F(StringTableTest, FindsTextsByKey) {
  // The literal is split before "e" because a hex escape takes in all hex digits that follow.
  std::ofstream(installation_.folder() + "/m_test.strings") << "# comment = no\n"
                                                               "ids_a = Gr\xC3\xBC\xC3\x9F"
                                                               "e = 1 \r\n"
                                                               "ids_lines=one\\ntwo C:\\\\new\n"
                                                               "ids_values = %s has %d mails";
  ASSERT_TRUE(VeskInitW(&table_, u"m_test", folder_.c_str()));
  EXPECT_EQ(Load(u"ids_a"), u"Gr\u00FC\u00DFe = 1");
  // The doubled backslash is used up as one, so the n of "new" makes no line break.
  EXPECT_EQ(Load(u"IDS_Lines"), u"one\ntwo C:\\new");
  // The text has 9 characters, so only a room of 10 also holds the zero.
  EXPECT_EQ(Load(u"ids_a", 9), u"before");
  EXPECT_EQ(Load(u"ids_a", 10), u"Gr\u00FC\u00DFe = 1");
  EXPECT_EQ(Load(u"# comment"), u"before");
  EXPECT_EQ(Load(nullptr), u"before");

  char16_t buffer[32] = u"before";
  // The long name makes 37 characters, too many for 32. The %d in the short one must come out as
  // it is: values are not read as formats.
  const text::Arg too_long[] = {u"somebody with a long name", 3}, short_enough[] = {u"ann %d", 3};
  EXPECT_FALSE(VeskFormatStringArgsW(table_, u"ids_values", buffer, 32, too_long));
  EXPECT_EQ(std::u16string_view(buffer), u"before");
  EXPECT_TRUE(VeskFormatStringArgsW(table_, u"ids_values", buffer, 32, short_enough));
  EXPECT_EQ(std::u16string_view(buffer), u"ann %d has 3 mails");
  EXPECT_TRUE(VeskUninit(table_));

  EXPECT_FALSE(VeskInitW(&table_, u"m_none", folder_.c_str()));
  EXPECT_FALSE(table_);
  // Lookups in a null table just fail, so a caller can go on with its own texts.
  EXPECT_EQ(Load(u"ids_a"), u"before");
  EXPECT_FALSE(VeskUninit(table_));
}

TEST_F(StringTableTest, ComesWithTheInstallation) {
  ASSERT_TRUE(VeskInitW(&table_, u"m_mta", folder_.c_str()));
  for (const char16_t* key : {u"ids_dashboard_processing_ok", u"ids_dashboard_processing_failed",
                              u"ids_dashboard_processing_blocked", u"ids_dashboard_processing_whitelisted"}) {
    // This fails for a missing key, and also for a text of more than 63 characters.
    EXPECT_NE(Load(key), u"before");
  }
  VeskUninit(table_);
}

}  // namespace
