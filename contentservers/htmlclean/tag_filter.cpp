#include "contentservers/htmlclean/tag_filter.h"

#include "contentservers/htmlclean/log.h"
#include "contentservers/htmlclean/rewriting.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"
#include "platform/text/starts.h"

namespace htmlclean {
namespace {

using text::Regex;
using text::RegexGroup;
using View = std::u16string_view;

constexpr size_t kNone = View::npos;

bool EndsName(char16_t c) {
  return text::IsSpace(c) || c == '/' || c == '>';
}

struct Attribute {
  std::u16string name;  // in lower case
  View value;
  View quote;  // around the value; may be empty
};

// Finds the next attribute of a tag, and goes on behind it.
bool ReadAttribute(View tag, size_t* at, Attribute* attribute) {
  // The groups are a name, its value as it is written, between double and between single quotes, and a name alone.
  static const Regex expression(
      u"([a-zA-Z0-9\\-]+)[\\s\\n\\t>/]*?=[\\s\\n\\t>]*((?:[\"])(.*?)(?:[\"])|(?:['])(.*?)(?:['])|[^\\s\\n\\t>]+)"
      u"|([#/a-zA-Z0-9\\-]+)[\\s\\n\\t>]*?(?!=)",
      Regex::kIgnoreCase | Regex::kDotMatchesLineBreaks);
  text::RegexMatch match;
  if (!expression.Search(tag, &match, *at)) return false;
  *at = match[0].end;
  const RegexGroup& name = match[1].matched() ? match[1] : match[5];
  const RegexGroup& value = match[3].matched() ? match[3] : match[4].matched() ? match[4] : match[2];
  attribute->name = text::ToLowerAscii(name.In(tag));
  attribute->value = value.In(tag);
  attribute->quote = match[3].matched() ? u"\"" : match[4].matched() ? u"'" : u"";
  return true;
}

bool IsAttributeAllowed(const ScrubConfig& config, View tag, const Attribute& attribute) {
  // It would open a value that the tag never closed.
  if (attribute.quote.empty() && (attribute.value.starts_with('"') || attribute.value.starts_with('\''))) return false;
  const auto allowed = config.allowed.find(tag);
  if (allowed == config.allowed.end()) return false;
  const auto check = allowed->second.find(attribute.name);
  return check != allowed->second.end() && config.check_patterns.at(check->second).get().MatchesWhole(attribute.value);
}

// Whether a "<" in front of the character begins a tag.
bool BeginsTag(View behind) {
  return !behind.empty() && (behind.front() == '/' || text::IsLetter(behind.front()));
}

// What a style rule left may hold characters that end the attribute or the tag. No value may hold a tag: it can stand
// in a comment, which ends in the middle of the value.
std::u16string EncodeValue(View value, bool is_rewritten, bool is_quoted) {
  std::u16string result;
  for (size_t i = 0; i < value.size(); ++i) {
    const char16_t c = value[i];
    const bool ends_value = View(u"\"'<>").find(c) != kNone || (!is_quoted && text::IsSpace(c));
    if ((is_rewritten && ends_value) || (c == '<' && BeginsTag(value.substr(i + 1)))) {
      result += text::Format(u"&#%d;", c);
    } else {
      result += c;
    }
  }
  return result;
}

void AppendAttribute(const Attribute& attribute, Form form, const ScrubConfig& config, std::u16string* tag) {
  std::optional<std::u16string> style;
  if (form == Form::kStream && attribute.name == u"style") style = RewriteStyle(config.style_rules, attribute.value);
  const std::u16string value =
      EncodeValue(style ? *style : attribute.value, style.has_value(), !attribute.quote.empty());
  tag->append(u" ").append(attribute.name);
  if (!value.empty()) tag->append(u"=").append(attribute.quote).append(value).append(attribute.quote);
}

void LogStyleSheet(View text) {
  LogInformation("[style sheet] [%d] [%S]", text.size(), text.substr(0, 1023));
}

// The tag that opens a style sheet. What it says of the sheet's kind passes always.
std::u16string FilterStyleTag(View tag, const ScrubConfig& config) {
  std::u16string result(tag.substr(0, 6));
  Attribute attribute;
  for (size_t at = result.size(); ReadAttribute(tag, &at, &attribute);) {
    const bool is_kind = !attribute.quote.empty() && (attribute.name == u"type" || attribute.name == u"media");
    if (is_kind || IsAttributeAllowed(config, u"style", attribute)) {
      AppendAttribute(attribute, Form::kStream, config, &result);
    }
  }
  return result + u">";
}

}  // namespace

FilteredTag FilterTag(View tag, Form form, const ScrubConfig& config) {
  size_t at = 2;
  while (!EndsName(tag[at])) ++at;
  const View written_name = tag.substr(1, at - 1);
  FilteredTag result = {text::ToLowerAscii(written_name), {}};
  const View element = View(result.name).substr(result.name.starts_with('/'));
  if (!config.allowed.contains(element)) return result;

  result.text.append(u"<").append(written_name);
  while (at < tag.size() && EndsName(tag[at])) ++at;
  for (Attribute attribute; ReadAttribute(tag, &at, &attribute);) {
    if (IsAttributeAllowed(config, element, attribute)) AppendAttribute(attribute, form, config, &result.text);
  }
  result.text += '>';
  return result;
}

std::u16string FilterStyleSheet(View element, const ScrubConfig& config) {
  constexpr View kBegin = u"<style";
  constexpr View kEnd = u"</style>";
  LogStyleSheet(element);
  const std::optional<std::u16string> rewritten = RewriteStyle(config.style_rules, element);
  if (!rewritten) return {};
  LogStyleSheet(*rewritten);

  const View sheet = *rewritten;
  const size_t tag_end = sheet.find('>');
  const bool is_element = tag_end != kNone && tag_end + 1 + kEnd.size() <= sheet.size() &&
                          text::StartsNoCaseAscii(sheet, kBegin) && EndsName(sheet[kBegin.size()]) &&
                          text::EqualNoCaseAscii(sheet.substr(sheet.size() - kEnd.size()), kEnd);
  if (!is_element) return {};
  std::u16string result = FilterStyleTag(sheet.substr(0, tag_end + 1), config);
  const View end = sheet.substr(sheet.size() - kEnd.size());
  View content = sheet.substr(tag_end + 1, sheet.size() - kEnd.size() - tag_end - 1);
  // No tag ends it but its own, and none begins in it: it can stand in a comment as well.
  for (size_t at; (at = content.find('<')) != kNone; content.remove_prefix(at + 1)) {
    const View behind = content.substr(at + 1);
    result += content.substr(0, at);
    result += behind.starts_with('/') ? u"<\\" : BeginsTag(behind) ? u"\\3c " : u"<";
  }
  return result.append(content).append(end);
}

}  // namespace htmlclean
