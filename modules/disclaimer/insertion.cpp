/*
 * Encodes a disclaimer for a body's charset, finds the place for it and inserts it. Encoding has
 * to come first, since it may switch the body to UTF-8 and so shift the places in it. PutTextD
 * looks for the disclaimer's words beforehand and leaves a stamped body alone. PutHtmlD makes no
 * such test; DetectHtmlMarker is a separate one, which looks for the text that MarkerAnchor puts
 * into its title.
 */
#include "modules/disclaimer/insertion.h"

#include "modules/disclaimer/detection.h"
#include "modules/disclaimer/tags.h"
#include "platform/text/compare.h"

namespace disclaimer {
namespace {

constexpr size_t kNowhere = std::string_view::npos;

// What the log says of a disclaimer's way into a body's charset.
struct ConversionLines {
  const char16_t* converted;
  const char16_t* lossy;
  const char16_t* switching;
};
constexpr ConversionLines kTextLines = {
    u"CMTAMMessage::PM,Text disclaimer converted to body charset [%S]",
    u"CMTAMMessage::PM,Text disclaimer conversion returned [%#X] but body conversion is set to 'None'",
    u"CMTAMMessage::PM,Text disclaimer could not be converted to body charset.  Converting to utf-8"};
constexpr ConversionLines kHtmlLines = {
    u"CMTAMMessage::PutHtmlD,HTML disclaimer converted to body charset [%S]",
    u"CMTAMMessage::PM,HTML disclaimer conversion returned [%#X] but body conversion is set to 'None'",
    u"CMTAMMessage::PutHtmlD,HTML disclaimer could not be converted to body charset.  Converting to utf-8"};

// The bytes to insert. The body may be switched to UTF-8 for them, which moves all places in it.
std::string EncodeFor(Body& body, std::u16string_view block, Markup markup, EncodingSetting setting, const Log& log) {
  const ConversionLines& lines = markup == Markup::kHtml ? kHtmlLines : kTextLines;
  // Only HTML can spell a missing character as a reference. An unknown charset cannot be
  // converted, so there HTML uses references whatever the setting. For a Japanese character in an
  // iso-8859-1 page, kHtmlReferences thus gives a reference, kNoConversion a question mark, and
  // another setting turns an unsigned body into UTF-8.
  const bool takes_references = markup == Markup::kHtml && (setting == kHtmlReferences || body.is_charset_unknown());
  text::Encoded encoded =
      body.Encode(block, takes_references ? text::Lacking::kReference : text::Lacking::kQuestionMark);
  if (encoded.is_exact) {
    log.Info(lines.converted, body.charset());
  } else if (takes_references) {
    log.Info(u"CMTAMMessage::PutHtmlD,HTML disclaimer converted to body charset (HTML) [%S]", body.charset());
  } else if (setting == kNoConversion || body.is_charset_unknown() || body.is_charset_signed()) {
    log.Warning(lines.lossy, S_FALSE);
  } else {
    log.Info(lines.switching);
    body.SwitchToUtf8();
    // The first result is in the old charset and has lost characters, so the block is encoded
    // anew.
    encoded = body.Encode(block, text::Lacking::kQuestionMark);
  }
  return std::move(encoded.bytes);
}

bool IsStamped(const Body& body, std::u16string_view disclaimer) {
  const std::u16string whole = body.Text();
  // Built from c_str(), so the text counts only up to its first null character.
  std::u16string_view words(whole.c_str());
  // The byte-order mark is not white space to the detection and would stick to the first word.
  if (body.start() > 0 && words.starts_with(u'\xFEFF')) words.remove_prefix(1);
  return detectDisclaimer(disclaimer, words);
}

// Near the end of the page the piece is shorter than the tag and just compares as different.
bool HasTagAt(std::string_view page, size_t place, std::string_view tag) {
  return text::EqualNoCaseAscii(page.substr(place, tag.size()), tag);
}

size_t FindOpeningTag(std::string_view page) {
  size_t place = page.find('<');
  while (place != kNowhere && !HasTagAt(page, place, "<body")) place = page.find('<', place + 1);
  return place;
}

size_t FindClosingTag(std::string_view page) {
  // Goes backwards, so the last closing tag wins. Each step searches only what lies before the
  // current '<', and at place 0 the empty rest ends the loop.
  size_t place = page.rfind('<');
  while (place != kNowhere && !HasTagAt(page, place, "</body")) place = page.substr(0, place).rfind('<');
  return place;
}

// Its square brackets are no tags.
std::u16string MarkerText(const Rule& rule) {
  std::u16string marker = u"orveldisc.";
  // The bracket is replaced after EscapeHtml has run, so that the ampersand of its reference is
  // not escaped in turn.
  for (const char16_t c : EscapeHtml(rule.object_id)) c == u'[' ? marker += u"&#91;" : marker += c;
  return marker;
}

bool IsOfIdentifier(BYTE c) {
  return text::IsLetter(c) || text::IsDigit(c) || c == '.' || c == '-' || c == '_' || c >= 0x80;
}

}  // namespace

void PutTextD(Body& body, std::u16string_view disclaimer, Position position, EncodingSetting setting, const Log& log) {
  log.Info(u" detectDisclaimer...");
  if (IsStamped(body, disclaimer)) return log.Info(u" Plain Text Body Part already stamped.");
  log.Info(u" detectDisclaimer...ok");

  const std::u16string block = (position == kTop ? u"" : kSeparator) + std::u16string(disclaimer) + kSeparator;
  const std::string encoded = EncodeFor(body, block, Markup::kText, setting, log);
  log.Info(u"CMTAMMessage::PutTextD,Putting Text body");
  // The place is asked for only now, since EncodeFor may have replaced the bytes.
  body.Insert(position == kTop ? body.start() : body.bytes().size(), encoded);
}

void PutHtmlD(Body& body, std::u16string_view disclaimer, Position position, EncodingSetting setting, const Log& log) {
  const std::string encoded = EncodeFor(body, disclaimer, Markup::kHtml, setting, log);
  std::string room;
  // May be a view of the body's own bytes, so it must be taken after EncodeFor and not be used
  // once Insert has run.
  const std::string_view page = body.Searchable(&room);
  const size_t tag = position == kTop ? FindOpeningTag(page) : FindClosingTag(page);
  if (tag != kNowhere) {
    log.Info(u"CMTAMMessage::PutHtmlD,tag found[%S].", page.substr(tag + 1, position == kTop ? 4 : 5));
  }
  if (position == kTop) {
    log.Info(u"CMTAMMessage::PM,Searching for <BODY> tag...ok");
    // Without a tag the search starts at kNowhere and finds nothing, so the disclaimer goes to the
    // start, behind a byte-order mark.
    const size_t tag_end = page.find('>', tag);
    body.Insert(tag_end == kNowhere ? body.start() : tag_end + 1, encoded);
  } else {
    log.Info(u"CMTAMMessage::PutHtmlD,Searching for </BODY> tag...ok");
    // A missing tag is kNowhere, the largest size_t, so the minimum is the end of the page.
    body.Insert(std::min(tag, page.size()), encoded);
  }
  if (tag == kNowhere) body.Insert(body.bytes().size(), "\r\n\r\n");
}

std::u16string MarkerAnchor(const Rule& rule) {
  return u"<A title=\"" + MarkerText(rule) + u"\" href=\"#\">  </A>";
}

bool DetectHtmlMarker(const Rule& rule, const Body& body) {
  const std::string marker = body.Encode(MarkerText(rule), text::Lacking::kReference).bytes;
  const std::string& page = body.bytes();
  if (page.size() <= marker.size()) return false;
  for (size_t at = 0; (at = page.find(marker, at)) != kNowhere; ++at) {
    // The marker for example.org also begins the one for example.org.uk, where the '.' behind it
    // shows that it belongs to another rule. At the very end of the page the string yields a null
    // character, which counts as a match.
    if (!IsOfIdentifier(page[at + marker.size()])) return true;
  }
  return false;
}

}  // namespace disclaimer
