// The search runs over one byte for each unit of the text: ASCII as it is, and of all other characters only what kind
// they are. So places are those of the text, and no mix of scripts can make the automaton large and slow.
#include "modules/links/link_finder.h"

#include <re2/re2.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include "outside/htmlreader/followed_address.h"
#include "outside/htmlreader/reference.h"
#include "platform/net/url.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"

namespace links {
namespace {

constexpr char kOtherLetter = '\x80';
constexpr char kOtherDigit = '\x81';
constexpr char kOtherSign = '\x82';
constexpr char kWordCharacters[] = R"(0-9a-z_\x80\x81)";
constexpr size_t kMostCompleted = 1'000'000;         // units: a long base could stand in front of very many addresses
constexpr char kAccount[] = R"((?:[\w]+:[\w]+@)?)";  // of a link without a scheme
// Behind a scheme the characters of a host may be escaped. These escapes are those of letters, digits and "-".
const std::string kEscaped = R"(%(?:2d|3\d|[46][1-9a-f]|[57][\da]|[89a-f][a-f\d]))";

std::string KindsOf(std::u16string_view text) {
  std::string kinds(text.size(), kOtherSign);
  for (size_t at = 0; at < text.size();) {
    if (text[at] < 0x80) {
      kinds[at] = char(text[at]);
      ++at;
      continue;
    }
    const size_t begin = at;
    UChar32 character;
    U16_NEXT(text, at, text.size(), character);
    if (u_isalnum(character)) std::fill(&kinds[begin], &kinds[at], u_isdigit(character) ? kOtherDigit : kOtherLetter);
  }
  return kinds;
}

void ResolveReferences(std::u16string_view page, std::u16string* text) {
  for (size_t at; (at = page.find(u'&')) != page.npos;) {
    text->append(page.substr(0, at));
    page.remove_prefix(at);
    std::u16string_view rest = page.substr(1);
    const std::u16string character = html::TakeReference(rest, html::Place::kAddress);
    text->append(character == u"&" ? page.substr(0, page.size() - rest.size()) : std::u16string_view(character));
    page = rest;
  }
  text->append(page);
}

}  // namespace

const std::string kTopDomain = R"(xn--[-a-z\d]+|[a-z]{2,})";

const std::string kSchemeAndAccount = "(?:ht|f)tps?://(?:[\\w" + std::string(html::kAccountSigns.substr(1)) + "-]*@)?";

Expression::Expression(std::string pattern) {
  for (size_t at; (at = pattern.find("\\w")) != pattern.npos;) pattern.replace(at, 2, kWordCharacters);
  RE2::Options options(RE2::Latin1);
  options.set_case_sensitive(false);
  compiled_ = std::make_unique<RE2>(pattern, options);
  if (!compiled_->ok()) throw std::invalid_argument(compiled_->error());
}

Expression::~Expression() = default;

void Expression::FindAll(std::u16string_view text, std::vector<std::u16string_view>* matches) const {
  const std::string kinds = KindsOf(text);
  re2::StringPiece match;
  for (size_t at = 0; compiled_->Match(kinds, at, kinds.size(), RE2::UNANCHORED, &match, 1) && !match.empty();) {
    const size_t begin = size_t(match.data() - kinds.data());
    matches->push_back(text.substr(begin, match.size()));
    at = begin + match.size();
  }
}

bool Expression::MatchesWhole(std::u16string_view text) const {
  return RE2::FullMatch(KindsOf(text), *compiled_);
}

std::string LinkPattern(const std::string& start, const std::string& endings) {
  const std::string character = R"((?:[-\w]|)" + kEscaped + ")";
  const std::string labels = "(?:" + character + R"(+(?:\.|%2e))+)";
  const std::string word_from_letter = R"((?:[a-z\x80]|)" + kEscaped + ")" + character + "*";
  const std::string port = R"((?::\d{1,5})?)";
  const std::string path = R"((?:(?:(?:/(?:[-\w~!$+|.,=]|%[a-f\d]{2})+)+|/)+|\?|#)?)";
  const std::string query = R"((?:\?[-\w~!$+|.,*:@=&%;]*)?)";
  const std::string with_scheme = kSchemeAndAccount + labels + "(?:" + word_from_letter + "|" + endings + R"()\.?)";
  const std::string without_scheme = start + kAccount + R"((?:[-\w]+\.)+(?:)" + endings + ")";
  return "(?:" + with_scheme + "|" + without_scheme + ")" + port + path + query;
}

std::u16string_view SearchedText(std::u16string_view page, const html::Content& read, std::u16string* buffer) {
  if (page.find(u'&') != page.npos) ResolveReferences(page, buffer);
  const std::u16string base = html::AsFollowed(read.base);
  for (const std::u16string& address : read.links) {
    const bool has_room = buffer->size() < page.size() + kMostCompleted;
    const std::u16string followed = html::Followed(address, has_room ? base : std::u16string_view());
    if (followed.empty()) continue;
    if (buffer->empty()) buffer->assign(page);
    buffer->append(1, u'\n').append(followed);
  }
  return buffer->empty() ? page : *buffer;
}

void FindLinks(const Expression& link, std::u16string_view text, std::vector<std::u16string_view>* links) {
  static const Expression kAsciiHost(kSchemeAndAccount + R"((?:[-a-z\d_]+\.)+[a-z][-a-z\d]+)");
  const size_t first = links->size();
  link.FindAll(text, links);
  for (size_t i = first, end = links->size(); i < end; ++i) {
    const std::u16string_view found = (*links)[i];
    const std::u16string_view host = SplitLink(found).host;
    if (std::ranges::any_of(host, [](char16_t c) { return c >= 0x80; })) kAsciiHost.FindAll(found, links);
  }
}

LinkParts SplitLink(std::u16string_view link) {
  constexpr std::u16string_view kBehindScheme = u"://";
  LinkParts parts;
  const auto take = [&](size_t size) {
    const std::u16string_view part = link.substr(0, size);
    link.remove_prefix(part.size());
    return part;
  };
  const size_t scheme = link.find(kBehindScheme);
  if (scheme < link.find_first_of(u"/?#")) parts.scheme = take(scheme + kBehindScheme.size());
  parts.account = take(link.substr(0, link.find_first_of(u"/?#")).rfind(u'@') + 1);
  parts.host = take(link.find_first_of(u":/?#"));
  while (parts.host.ends_with(u'.')) parts.host.remove_suffix(1);
  parts.rest = link;
  return parts;
}

}  // namespace links
