// The markers of automatic replies, as the setting lists them.
#include "modules/framework/out_of_office.h"

#include <gtest/gtest.h>

#include "platform/text/convert.h"

namespace {

static_assert(HashWString(u"") == 0 && HashWString(u"a") == 0xAEF5004D);

// Each case gives a list, subjects that must count as replies under it and subjects that must not.
TEST(OutOfOffice, IsToldByTheMarkersOfTheList) {
  const struct {
    const char16_t* list;
    std::vector<const char16_t*> replies;
    std::vector<const char16_t*> others;
  } cases[] = {
      {u"", {u"Re: Out of Office AutoReply: hi"}, {u"Out of Office AutoReply:", u"out of office autoreply: hi"}},
      {u" Away now ", {u"Away now"}, {u"Away", u"Out of Office AutoReply: hi"}},
      {u"\" Away \"", {u"Away"}, {u"away"}},
      {u"\"Away\", \"Gone\",", {u"I am Away", u"Gone!"}, {u"a, b"}},
      {u"\"The \"big\" trip\",\"Gone\"", {u"The \"big\" trip", u"Gone"}, {u"The big trip"}},
      {u"\"Away\" ,\"Gone\"", {u"Away\" ,\"Gone"}, {u"Away", u"Gone"}},
      {u"\"Away\",\"Gone for good", {u"Away", u"Gone for good"}, {u"Gone"}},
      {u"\"\",\" \",\"Away\",\"", {u"Away"}, {u"hello", u""}},
      {u"\"\"", {u"Out of Office AutoReply: hi"}, {u"hello"}},
      {u"\"away4163\",\"away4205\"", {u"away4163", u"away4205"}, {}},  // these have the same hash
  };
  const framework::CModuleLogger log("", "", false);
  for (const auto& c : cases) {
    SCOPED_TRACE(text::ToUtf8(c.list));
    framework::OOParser parser(log);
    // An earlier marker shows that a list replaces what was there: "hello" must no longer match
    // after the list "". The empty list gets a fresh parser instead, as it would leave "hello" in
    // force and the built-in marker unused.
    if (*c.list) parser.Parse(u"hello");
    parser.Parse(c.list);
    // Spaces alone are trimmed to nothing, so this must not change the markers.
    parser.Parse(u"  ");
    for (const char16_t* subject : c.replies) EXPECT_TRUE(parser.IsOutOfOffice(subject)) << text::ToUtf8(subject);
    for (const char16_t* subject : c.others) EXPECT_FALSE(parser.IsOutOfOffice(subject)) << text::ToUtf8(subject);
  }
}

}  // namespace
