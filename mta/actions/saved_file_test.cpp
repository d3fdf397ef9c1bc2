// Tests of the names under which mail is saved as files.
#include "mta/actions/saved_file.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/text/convert.h"

namespace {

// Whatever a mail says, its file lies in the folder and can be found there.
TEST(SavedFileTest, NamesFilesAfterTheMail) {
  // Under this clock the tick count is 0, so the expected names end in 00000000.
  const testing_support::TestClock clock;
  // These are 100 characters, but 300 bytes in UTF-8: short enough for the path and too long for
  // the name, whose limit is 240 bytes.
  const std::u16string wide(100, u'\u20AC');
  // Where the full name is too long just the time is left. In the row with the long folder the
  // path has 242 characters with its slashes and the name would add 26, together 268 and more than
  // 259.
  const struct {
    std::u16string folder;
    std::vector<std::u16string> senders, recipients;
    std::u16string subject;
    std::u16string path;
  } cases[] = {
      {u"/a", {u"Ann <ann@x>"}, {u"bob@y", u"cy@y"}, u"hello", u"/a/ann@x_bob@y_hello_00000000.eml"},
      {u"/a/", {}, {}, u"", u"/a/_No_Recipient_Addresses_Available__00000000.eml"},
      {u"/a/",
       {u"<../../../ann>"},
       {u"..\\bob"},
       u"/etc/\u0001cron\u0085d: \"x\"?",
       u"/a/ann_..bob_etccrond x_00000000.eml"},
      {u"/a", {u"ann"}, {u"bob"}, std::u16string(300, u'x'), u"/a/00000000.eml"},
      {u"/a", {u"ann"}, {u"bob"}, wide, u"/a/00000000.eml"},
      {u"/a", {u"\"<ann@x>\" <eve@y>"}, {u"bob"}, u"a", u"/a/eve@y_bob_a_00000000.eml"},
      {u"/" + std::u16string(240, u'a'),
       {u"ann"},
       {u"bob"},
       u"hello",
       u"/" + std::u16string(240, u'a') + u"/00000000.eml"},
      {u"", {u"/ann"}, {u"bob"}, u"hello", u"ann_bob_hello_00000000.eml"},
  };
  for (const auto& c : cases) {
    CIMessageInfo info(1);
    info.senders = c.senders;
    info.recipients = c.recipients;
    info.subject = c.subject;
    EXPECT_EQ(text::ToUtf8(BuildSaveFileName(c.folder, info)), text::ToUtf8(c.path));
  }
}

}  // namespace
