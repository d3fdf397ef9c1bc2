// Tests of the mail that tells the administrator of an update.
#include "update/frame/notifier.h"

#include <gmock/gmock.h>

#include "platform/testing/installation.h"

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

TEST(ComposeMailTest, TheBodyIsDeclaredAsWhatItIs) {
  const testing_support::TestInstallation installation;
  const struct {
    std::u16string body;
    std::string encoding, written;
  } kCases[] = {
      {u"one\ntwo\r\n\rthree", "7bit", "one\r\ntwo\r\n\r\nthree\r\n"},
      {u"Grüße = 1\n", "quoted-printable", "Gr=C3=BC=C3=9Fe =3D 1\r\n"},
      {std::u16string(100, u'x'), "quoted-printable", "xxxxx\r\n"},
  };
  for (const auto& [body, encoding, written] : kCases) {
    const std::string mail = update::ComposeMail(u"ann@localhost", u"News", body);
    EXPECT_THAT(mail, HasSubstr("\r\nContent-Transfer-Encoding: " + encoding + "\r\nDate: "));
    EXPECT_THAT(mail, HasSubstr("\r\nAuto-Submitted: auto-generated\r\n"));
    EXPECT_THAT(mail, EndsWith(written));
    EXPECT_THAT(mail, Not(HasSubstr(std::string(80, 'x'))));
  }
}

TEST(ComposeMailTest, NoLineBreakReachesAField) {
  const testing_support::TestInstallation installation;
  const std::string mail = update::ComposeMail(u"ann@localhost\nBcc: eve@example.net", u"News\r\nBcc: eve", u"Hello");
  EXPECT_THAT(mail, Not(HasSubstr("\nBcc")));
  EXPECT_THAT(mail, HasSubstr("Subject: News  Bcc: eve\r\n"));
}

}  // namespace
