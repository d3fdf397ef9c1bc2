// The search runs over one byte for each unit of the text: ASCII as it is, and of all other characters only what kind
// they are. So places are those of the text, and no mix of scripts can make the automaton large and slow.
#include "modules/links/link_finder.h"

#include <re2/re2.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

namespace links {
namespace {

constexpr char kOtherLetter = '\x80';
constexpr char kOtherDigit = '\x81';
constexpr char kOtherSign = '\x82';
constexpr char kWordCharacters[] = R"(0-9a-z_\x80\x81)";
constexpr char kWordFromLetter[] = R"([a-z\x80][-\w]*)";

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

}  // namespace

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
  const std::string scheme = "(?:ht|f)tps?://";
  const std::string account_and_labels = R"((?:[\w]+:[\w]+@)?(?:[-\w]+\.)+)";
  const std::string port = R"((?::\d{1,5})?)";
  const std::string path = R"((?:(?:(?:/(?:[-\w~!$+|.,=]|%[a-f\d]{2})+)+|/)+|\?|#)?)";
  const std::string query = R"((?:\?[-\w~!$+|.,*:@=&%;]*)?)";
  const std::string with_scheme = scheme + account_and_labels + "(?:" + kWordFromLetter + "|" + endings + ")";
  const std::string without_scheme = start + account_and_labels + "(?:" + endings + ")";
  return "(?:" + with_scheme + "|" + without_scheme + ")" + port + path + query;
}

}  // namespace links
