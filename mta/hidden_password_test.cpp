// Tests of how a password is hidden while all around it is shown.
#include "mta/hidden_password.h"

#include <gmock/gmock.h>

TEST(HiddenPasswordTest, ShowsEverythingElse) {
  const struct {
    const char16_t* connection;
    const char16_t* shown;
  } cases[] = {
      {u"DBPATH=/a;PRODUCTDIR=/b", u"DBPATH=/a;PRODUCTDIR=/b"},
      {u"DBPATH=/a;Password=secret;X=1", u"DBPATH=/a;Password=*****;X=1"},
      {u"PWD=secret", u"PWD=*****"},
      {u"pwd=\"se;cret\";password='a;b'", u"pwd=*****;password=*****"},
      {u"pwd=\"sec;ret", u"pwd=*****"},
      {u"password=", u"password=*****"},
  };
  for (const auto& c : cases) EXPECT_EQ(HidePassword(c.connection), c.shown);
}
