// The test of a connection to a database.
#include "console/common/database_helper.h"

#include "console/testing/console_test.h"
#include "platform/ado/native_error.h"
#include "platform/text/convert.h"

namespace console {
namespace {

// One helper serves all three attempts, so each result must replace the one before it.
// TestDatabase() offers to create a file on the strength of the first code checked here.
TEST_F(ConsoleTest, AMissingDatabaseFileIsToldFromOtherFailures) {
  const std::u16string source = u"Data Source=" + text::FromUtf8(folder());
  CDatabaseHelper helper;
  EXPECT_FALSE(helper.TestConnection(source + u"/missing.mdb"));
  EXPECT_EQ(helper.m_errorCode, ado::kNativeMissingFile);
  EXPECT_THAT(text::ToUtf8(helper.m_errorText), testing::HasSubstr("missing.mdb"));

  EXPECT_FALSE(helper.TestConnection(source + u"/registrykey.ini"));
  EXPECT_EQ(helper.m_errorCode, E_FAIL);

  EXPECT_TRUE(helper.TestConnection(source + u"/config.mdb"));
  // Success has to clear the code and the text that the failure above left behind.
  EXPECT_EQ(helper.m_errorCode, 0);
  EXPECT_EQ(helper.m_errorText, u"");
}

}  // namespace
}  // namespace console
