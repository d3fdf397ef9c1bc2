/*
 * Both functions walk the text one UTF-16 unit at a time and pass whatever needs no special form
 * through one filter, which gives a blank for what XML 1.0 forbids.
 */
#include "platform/xml/escape.h"

#include <unicode/utf16.h>

namespace xml {
namespace {

// A surrogate stays only beside its other half: D800 at the end of a text becomes a blank.
char16_t AllowedAt(std::u16string_view text, size_t at) {
  const char16_t unit = text[at];
  if (U16_IS_LEAD(unit)) return at + 1 < text.size() && U16_IS_TRAIL(text[at + 1]) ? unit : u' ';
  if (U16_IS_TRAIL(unit)) return at > 0 && U16_IS_LEAD(text[at - 1]) ? unit : u' ';
  const bool is_allowed = unit < 0x20 ? unit == u'\t' || unit == u'\n' || unit == u'\r' : unit < 0xFFFE;
  return is_allowed ? unit : u' ';
}

}  // namespace

std::u16string Escape(std::u16string_view text) {
  // Tabs and line ends are written as references too, since a parser turns bare ones in an
  // attribute into blanks.
  constexpr std::u16string_view kSpecial = u"&<>\"\t\n\r";
  constexpr const char16_t* kReferences[] = {u"&amp;", u"&lt;", u"&gt;", u"&quot;", u"&#9;", u"&#10;", u"&#13;"};
  std::u16string escaped;
  for (size_t at = 0; at < text.size(); ++at) {
    const size_t special = kSpecial.find(text[at]);
    if (special == kSpecial.npos) {
      escaped += AllowedAt(text, at);
    } else {
      escaped += kReferences[special];
    }
  }
  return escaped;
}

std::u16string CData(std::u16string_view text) {
  std::u16string sections = u"<![CDATA[";
  for (size_t at = 0; at < text.size(); ++at) {
    // The end mark is split between two sections: "a]]>" gives "<![CDATA[a]]]]><![CDATA[>]]>".
    if (text[at] == u'>' && sections.ends_with(u"]]")) sections += u"]]><![CDATA[";
    if (text[at] == u'\r') {  // within a section it would be read as a line feed
      sections += u"]]>&#13;<![CDATA[";
    } else {
      sections += AllowedAt(text, at);
    }
  }
  return sections += u"]]>";
}

}  // namespace xml
