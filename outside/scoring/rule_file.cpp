/*
 * Turns the text of a rule file into a RuleFile, line by line, and refuses the whole file at the
 * first bad line by throwing a Failure with path and line number. ReadRuleFile adds the reading
 * from disk to ParseRuleFile, which hands each rule's line to ParseRule. Patterns are taken as
 * they stand here and are not compiled.
 */
#include "outside/scoring/rule_file.h"

#include "outside/scoring/failure.h"
#include "outside/scoring/words.h"
#include "platform/system/file.h"

namespace scoring {
namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
constexpr int kHeaviest = 1000;
constexpr size_t kLongestPattern = 2000;                // the time for each letter of a mail can grow with it
constexpr std::string_view kKindLimit = "#kind-limit";  // a comment to earlier versions

// It has no blanks, so a rule in the first line is not taken for one.
bool IsVersion(std::string_view text) {
  return !text.empty() && text.size() < kVersionSize &&
         std::ranges::all_of(text, [](char c) { return c > ' ' && c <= '~'; });
}

bool IsName(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return text::IsLetter(c) || text::IsDigit(c) || c == '_'; });
}

// Takes words off the front of `rest`; what remains is the pattern, which may have blanks. "A 20
// text a" gives the name A, the weight 20, kText and the pattern "a".
Rule ParseRule(const std::string& path, int line, std::string_view rest) {
  const std::string_view name = TakeWord(&rest);
  if (!IsName(name)) RefuseLine(path, line, "a name consists of the letters A to Z, digits and _");
  const std::optional<int> weight = NumberIn(TakeWord(&rest), -kHeaviest, kHeaviest);
  if (!weight) RefuseLine(path, line, "the weight is no whole number from -1000 to 1000");
  // The position in kPlaceNames becomes the Place, so both lists must keep the same order.
  const auto place = std::ranges::find(kPlaceNames, TakeWord(&rest));
  if (place == kPlaceNames.end()) RefuseLine(path, line, "there is no such place");
  if (rest.empty()) RefuseLine(path, line, "the pattern is missing");
  if (rest.size() > kLongestPattern) RefuseLine(path, line, "the pattern has more than 2000 characters");
  return {std::string(name), *weight, Place(place - kPlaceNames.begin()), std::string(text::Trim(rest)), line};
}

}  // namespace

RuleFile ParseRuleFile(const std::string& path, std::string_view content) {
  // Left in, the mark would belong to the version, and IsVersion would refuse its bytes.
  if (content.starts_with(kByteOrderMark)) content.remove_prefix(kByteOrderMark.size());
  RuleFile file = {path, std::string(TakeUntil(&content, "\n")), {}};
  if (!IsVersion(file.version)) RefuseLine(path, 1, "this is no version: 1 to 49 characters of ASCII, without blanks");
  int limit = 0;
  for (int line = 2; !content.empty(); ++line) {
    std::string_view text = TakeUntil(&content, "\n");
    if (text.starts_with('#')) {
      // Holds for the rules below it, up to the next such line or the file's end. A value outside
      // 1 to 1000 leaves the earlier limit.
      if (TakeWord(&text) == kKindLimit) limit = NumberIn(text, 1, kHeaviest).value_or(limit);
    } else if (!text.empty()) {
      file.rules.push_back(ParseRule(path, line, text));
      file.rules.back().limit = limit;
    }
  }
  return file;
}

RuleFile ReadRuleFile(const std::string& path) {
  const std::optional<std::string> content = sys::ReadWholeFile(path);
  if (!content) throw FileFailure(kBadRules, path);
  return ParseRuleFile(path, *content);
}

// It never returns, so callers may use an optional right after refusing an empty one.
void RefuseLine(const std::string& path, int line, const std::string& reason) {
  throw Failure(kBadRules, path + ", line " + std::to_string(line) + ": " + reason);
}

std::optional<int> NumberOfRuleFile(std::string_view name) {
  constexpr std::string_view kStart = "sc", kEnd = ".rules";
  // Beginning and end cannot overlap, so a name that has both has at least 8 characters and the
  // index 2 exists. Without the check for 0, "sc012.rules" could be a second name for number 12.
  if (!name.starts_with(kStart) || !name.ends_with(kEnd) || name[kStart.size()] == '0') return std::nullopt;
  return NumberIn(name.substr(kStart.size(), name.size() - kStart.size() - kEnd.size()), 1, kLastRuleFile);
}

}  // namespace scoring
