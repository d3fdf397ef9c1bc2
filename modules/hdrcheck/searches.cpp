/*
 * Finds links, remote pictures and the body in the text of a mail by going from one telling
 * character to the next, mostly forward, instead of trying a whole pattern at each place. The link
 * searches first cut off the tail in which no link can end; then they find a beginning, and
 * TakeLink cuts out the link and tells where to go on. The picture search looks for an image tag
 * and for a background apart from each other and keeps the one that begins first. Places are
 * offsets, with npos for none, and words to compare with are given in small letters.
 */
#include "modules/hdrcheck/searches.h"

#include "platform/text/compare.h"

namespace hdrcheck {
namespace {

constexpr size_t npos = std::string_view::npos;

bool EndsLink(char c) {
  return text::IsSpace(c) || c == '"' || c == '\'' || c == '>';
}

bool IsWordCharacter(char c) {
  return text::IsLetter(c) || text::IsDigit(c) || c == '_';
}

// `word` is in small letters.
bool Has(std::string_view text, size_t at, std::string_view word) {
  // The first test has to come first: without it the subtraction could wrap around for a place
  // beyond the end. So npos is a valid argument too and gives false.
  return at <= text.size() && text.size() - at >= word.size() &&
         std::equal(word.begin(), word.end(), text.begin() + at,
                    [](char a, char b) { return a == text::ToLowerAscii(b); });
}
bool EndsWith(std::string_view text, std::string_view word) {
  return text.size() >= word.size() && Has(text, text.size() - word.size(), word);
}

// The first place of a word in small letters.
size_t Find(std::string_view text, std::string_view word, size_t from) {
  const auto equal = [](char a, char b) { return text::ToLowerAscii(a) == b; };
  // An iterator beyond the end may not even be formed. A start right at the end is fine and finds
  // nothing.
  if (from > text.size()) return npos;
  const auto found = std::search(text.begin() + from, text.end(), word.begin(), word.end(), equal);
  return found == text.end() ? npos : size_t(found - text.begin());
}

template <class Condition>
size_t Skip(std::string_view text, size_t at, Condition condition) {
  while (at < text.size() && condition(text[at])) ++at;
  // A place at or beyond the end comes back unchanged, so callers can skip first and compare with
  // the size afterwards.
  return at;
}

size_t SkipBlanks(std::string_view text, size_t at) {
  return Skip(text, at, text::IsSpace<char>);
}

// Up to the last character at which a link may end: every link that begins in there ends in there.
std::string_view UpToLastEnd(std::string_view body) {
  while (!body.empty() && !EndsLink(body.back())) body.remove_suffix(1);
  return body;
}

// The link that begins there. The search goes on behind the character that ended it.
std::string_view TakeLink(std::string_view body, size_t begin, size_t* next) {
  const size_t end = Skip(body, begin, [](char c) { return !EndsLink(c); });
  *next = end + 1;
  return body.substr(begin, end - begin);
}

// The place behind the "=" of the next "href =".
size_t FindHref(std::string_view body, size_t from) {
  // Looks back from each "=" over blanks only, and these end at the latest at the "=" before, so
  // no blank is passed twice in a call. In "href \n=x" the "=" is at 6 and the result is 7.
  for (size_t at = body.find('=', from); at != npos; at = body.find('=', at + 1)) {
    std::string_view before = body.substr(from, at - from);
    while (!before.empty() && text::IsSpace(before.back())) before.remove_suffix(1);
    if (EndsWith(before, "href")) return at + 1;
  }
  return npos;
}

}  // namespace

Links FindAddresses(std::string_view body) {
  body = UpToLastEnd(body);
  Links links;
  for (size_t from = 0, next = 0;; next = std::max(next + 1, from)) {
    next = Skip(body, next, [](char c) { return c != '.' && c != ':'; });
    if (next >= body.size()) return links;
    const std::string_view before = body.substr(from, next - from);
    if (body[next] == '.' && EndsWith(before, "www")) {
      links.push_back(TakeLink(body, next - 3, &from));
    } else if (body[next] == ':' && (EndsWith(before, "http") || EndsWith(before, "https"))) {
      links.push_back(TakeLink(body, next + 1, &from));
    }
  }
}

Links FindWebLinks(std::string_view body) {
  body = UpToLastEnd(body);
  Links links;
  for (size_t next = 0; (next = FindHref(body, next)) != npos;) {
    size_t at = SkipBlanks(body, next);
    if (at < body.size() && (body[at] == '"' || body[at] == '\'')) ++at;
    // Going on is enough here, as `next` already lies behind the "=" that was tried.
    if (!Has(body, at, "http")) continue;
    at += Has(body, at, "https") ? 5 : 4;
    if (!Has(body, at, ":/")) continue;
    at = Skip(body, at + 1, [](char c) { return c == '/'; });
    links.push_back(TakeLink(body, at, &next));
  }
  return links;
}

// An address with a scheme is none; but a blank in front of it then counts as an empty link.
Links FindLinksWithoutScheme(std::string_view body) {
  body = UpToLastEnd(body);
  Links links;
  for (size_t next = 0; (next = FindHref(body, next)) != npos;) {
    const size_t at = SkipBlanks(body, next);
    const size_t word_end = Skip(body, at, IsWordCharacter);
    // The test for the end comes first, since with nothing but blanks behind the "=" `at` is the
    // size and body[at] may not be read.
    const bool is_other = word_end == body.size() || body[word_end] == ':' || body[at] == '#' || body[at] == '/';
    if (!is_other) {
      links.push_back(TakeLink(body, at, &next));
    } else if (at > next) {
      links.push_back(TakeLink(body, at - 1, &next));
    }
  }
  return links;
}

namespace {

struct FoundImage {
  // The place of the "<", kept to tell which of two finds comes first.
  size_t begin;
  RemoteImage image;
};

// Behind the address of the next picture file.
size_t FindPictureEnd(std::string_view html, size_t from) {
  for (size_t at = html.find('.', from); at != npos; at = html.find('.', at + 1)) {
    for (const std::string_view extension : {".png", ".gif", ".jpg", ".jpeg"}) {
      if (Has(html, at, extension)) return at + extension.size();
    }
  }
  return npos;
}

bool IsQuoteOrBracket(std::string_view html, size_t at) {
  constexpr std::string_view kCharacters = "\"'><";
  return at < html.size() && kCharacters.find(html[at]) != npos;
}

size_t SkipQuotes(std::string_view html, size_t at) {
  // Blanks only, not tabs or line breaks, as in the expressions.
  return Skip(html, at, [](char c) { return c == ' ' || c == '"' || c == '\''; });
}

std::optional<FoundImage> FindPicture(std::string_view html) {
  size_t begin = html.find('<'), at = npos;
  // The first image tag is enough: what follows it may reach across other tags, so where it fails,
  // a later one would fail too.
  for (; begin != npos; begin = html.find('<', begin + 1)) {
    at = SkipBlanks(html, begin + 1);
    if (Has(html, at, "img") || Has(html, at, "image")) break;
  }
  if (begin == npos) return std::nullopt;
  at += Has(html, at, "img") ? 3 : 5;
  do {
    at = Find(html, "src", at);
    if (at == npos) return std::nullopt;
    at = Skip(html, at + 3, [](char c) { return c == ' '; });
  } while (at == html.size() || html[at] != '=');
  // "=3D" is how quoted-printable writes "=", so its rest may still stand here.
  for (++at; Has(html, at, "3d");) at += 2;
  const size_t address = SkipQuotes(html, at);
  at = Find(html, "http", address);
  if (at == npos) return std::nullopt;
  at += 4;
  // An extension counts only if a quote or bracket follows, with blanks allowed between; these
  // blanks belong to the address. Otherwise the next extension is tried, as in "a.png.gif'".
  do {
    at = FindPictureEnd(html, at);
    if (at == npos) return std::nullopt;
    at = SkipBlanks(html, at);
  } while (!IsQuoteOrBracket(html, at));
  return FoundImage{begin, {html.substr(address, at - address), false}};
}

// The place behind "background =" within the tag that begins there.
size_t FindBackgroundIn(std::string_view html, size_t tag) {
  // Cut off at the end of the tag but not at its beginning, so that places in `text` are places in
  // `html` as well.
  const std::string_view text = html.substr(0, Skip(html, tag + 1, [](char c) { return c != '<' && c != '>'; }));
  size_t at = npos;
  for (const std::string_view name : {"body", "table", "td", "th"}) {
    if (Has(text, tag + 1, name)) at = tag + 1 + name.size();
  }
  while (at != npos && (at = Find(text, "background", at)) != npos) {
    at = SkipBlanks(text, at + 10);
    if (at < text.size() && (text[at] == ':' || text[at] == '=')) return at + 1;
  }
  return npos;
}

std::optional<FoundImage> FindBackground(std::string_view html) {
  size_t begin = html.find('<'), at = npos;
  while (begin != npos && (at = FindBackgroundIn(html, begin)) == npos) begin = html.find('<', begin + 1);
  if (begin == npos) return std::nullopt;
  const size_t address = SkipQuotes(html, at);
  const size_t scheme = Find(html, "http", address);
  if (scheme == npos) return std::nullopt;
  const size_t end = FindPictureEnd(html, scheme + 4);
  // Unlike with a picture, the quote or bracket may come any distance behind the extension, and
  // the address ends with the extension.
  if (end == npos || html.find_first_of("\"'><", end) == npos) return std::nullopt;
  return FoundImage{begin, {html.substr(address, end - address), true}};
}

}  // namespace

std::optional<RemoteImage> FindRemoteImage(std::string_view html) {
  const std::optional<FoundImage> picture = FindPicture(html), background = FindBackground(html);
  // The two can't begin at the same place, as no tag has both kinds of name.
  if (picture && (!background || picture->begin < background->begin)) return picture->image;
  return background ? std::optional(background->image) : std::nullopt;
}

std::optional<std::string_view> FindBody(std::string_view html) {
  const size_t tag = Find(html, "<body", 0);
  const size_t tag_end = tag == npos ? npos : html.find('>', tag);
  if (tag_end == npos) return std::nullopt;
  // Goes backwards, as the last "</body>" counts: "<body>x</body>y</body>" gives "x</body>y".
  // `end` is above `tag_end`, so taking 1 away can't wrap around.
  for (size_t end = html.rfind('<'); end != npos && end > tag_end; end = html.rfind('<', end - 1)) {
    if (Has(html, end, "</body>")) return html.substr(tag_end + 1, end - tag_end - 1);
  }
  return std::nullopt;
}

}  // namespace hdrcheck
