// Which addresses are read out of the text of a field, for all who ask.
#include "platform/text/mail_address.h"

#include <gmock/gmock.h>

#include "platform/text/convert.h"
#include "platform/text/join.h"

namespace {

using text::AddressesIn;
using text::SenderIn;

TEST(MailAddress, IsFoundInAFieldsText) {
  const struct {
    const char* field;
    const char* sender;
    // Null means that the list must be just the sender, or empty if there is no sender. "" means
    // that the list is empty or, as a sender, that nobody can be named: "ann@x,bob@y" has no
    // sender, since two addresses stand there without brackets, but a list of both.
    const char* list = nullptr;  // where it has others than the sender
  } cases[] = {
      {"ann@example.com", "ann@example.com"},
      {"Ann <ann@example.com> (home)", "ann@example.com"},
      {"\"Ann, A.\" <ann@example.com>", "ann@example.com"},
      {"!#$%&'*+-/=?^_`{|}~.@x", "!#$%&'*+-/=?^_`{|}~.@x"},

      // Names and comments may say what they like.
      {"\"boss@corp.example\" <eve@evil.example>", "eve@evil.example"},
      {"\"Big Bank <service@bank.example>\" <eve@evil.example>", "eve@evil.example"},
      {"boss@corp.example <eve@evil.example>", "eve@evil.example"},
      {"eve@evil.example (boss@corp.example)", "eve@evil.example"},
      {"(boss@corp.example) eve@evil.example", "eve@evil.example"},
      {"(a (nested <no@x>) \\) \"one)\troot@example.org", "root@example.org"},
      {"Ann (<no@x>) <ann(home)@(at)example.com(host)>", "ann@example.com"},
      {"\"a \\\" <ann@example.com>\" <b@example.com>", "b@example.com"},
      {"(ann@example.com)", ""},
      {"\"ann@example.com\"", ""},
      {"Ann", ""},
      {"", ""},

      // A name that was cut or badly quoted.
      {"Ann :-( <ann@example.com>", "ann@example.com"},
      {"Ann 5\" disk <ann@example.com>", "ann@example.com"},
      {"\"Ann <ann@example.com>", "ann@example.com"},
      {"Ann@home <ann@example.com", "ann@example.com"},
      {"ann@example.com (Ann", ""},
      {"ann@example.com (Ann) x", ""},
      {"Ann ann@example.com", ""},
      {"\"Ann\" ann@example.com", ""},
      {"\"Ann\"ann@example.com", ""},

      // What an address is made of.
      {"a..b@example.com", "a..b@example.com"},
      {"<a..b@example.com>", ""},
      {"<a.@.b>", ""},
      {"<a.b@c.d>", "a.b@c.d"},
      {"< ann@example.com>", "ann@example.com"},
      {"<ann@example.com >", "ann@example.com"},
      {"<ann@example,com>", ""},
      {"<ann @ example.com>", "ann@example.com"},
      {"<<ann@example.com>", ""},
      {"ann@example.com>", ""},
      {"an(x)n@example.com", ""},
      {"ann@", ""},
      {"@example.com", ""},
      {"Jörg <jörg@partner.example>", "jörg@partner.example"},
      {"Eve <eve@evil.example.>", "eve@evil.example"},
      {"李 <李@例え.jp>", "李@xn--r8jz45g.jp"},
      {"𝗕ank@example.com", ""},
      {"info@✔example.com", ""},
      {"ann\u200B@example.com", ""},
      {"ann\u00A0@example.com", ""},
      {"\"a\\nn\".b@example.com", "ann.b@example.com"},
      {"\"Ann\" <\"a \\\"b@(c)\"@example.com>", "\"a \\\"b@(c)\"@example.com"},
      {"<\"a..b\"@example.com>", "\"a..b\"@example.com"},
      {"ann@\"example.com\"", ""},
      {"\"a\r\nb\"@example.com", ""},
      {"root@[192.0.2.1]", "root@[192.0.2.1]"},
      {"Root <root@[IPv6:2001:db8::1]>", "root@[IPv6:2001:db8::1]"},
      {"root@[192.0.2.1", ""},

      // Several.
      {"ann@x, Bob <bob@y>, Cy <cy@z>", "bob@y", "ann@x bob@y cy@z"},
      {"ann@x,bob@y", "", "ann@x bob@y"},
      {"Smith, Bob <bob@y>; cy@z;", "bob@y", "bob@y cy@z"},
      {"bob@y (A, \"), Bob@y", "", "bob@y Bob@y"},
      {"Team: ann@x, Bob <bob@y>;, cy@z", "bob@y", "ann@x bob@y cy@z"},
      {"undisclosed-recipients:;", ""},
      {"<no address>, Zoe, cy@z", "", "cy@z"},
      {"Ann <ann@x, Bob <bob@y>, cy@z", "", "cy@z"},
      {"Bob \"B <bob@y>, cy@z", "bob@y", "bob@y cy@z"},
  };
  for (const auto& c : cases) {
    const std::u16string field = text::FromUtf8(c.field);
    EXPECT_EQ(SenderIn(field).utf8(), c.sender) << c.field;
    // Joining the list checks number, order and spelling in one comparison.
    EXPECT_EQ(text::Join(AddressesIn(field), " ", std::mem_fn(&text::Address::utf8)), c.list ? c.list : c.sender)
        << c.field;
  }
}

// Each piece opens a comment, a quoted text or a bracket and does not close it. Looking for the
// end anew from each of them would take quadratic time: "a,(" alone comes more than 300,000 times
// in a million units.
TEST(MailAddress, IsSoughtInALongFieldInNoTime) {
  for (const std::u16string_view piece : {u"a,(", u"a,\"\\", u"<a@", u"\\\"(\\)", u"[@["}) {
    std::u16string field;
    while (field.size() < 1'000'000) field += piece;
    // Whether the last address counts depends on what is still open before it, so zero and one are
    // both right. Nothing in the pieces themselves may pass for an address.
    EXPECT_LE(AddressesIn(field + u",b@c").size(), 1u);
  }
}

}  // namespace
