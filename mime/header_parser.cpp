#include "mime/header_parser.h"

#include "platform/text/compare.h"

namespace mime {
namespace {

bool IsBlank(char c) {
  return c == ' ' || c == '\t';
}

// A line that long, ending in a comma, was folded by our own writer, which puts a tab where nothing stood.
constexpr size_t kOwnCommaFold = 80;

// Appends the continuation lines that follow.
void Unfold(CStreamTextReader& reader, std::string& line) {
  size_t last_length = line.size();
  while (true) {
    const std::string_view ahead = reader.Peek(1);
    if (ahead.empty() || !IsBlank(ahead.front())) return;
    std::string_view next = reader.ReadLine();
    const size_t length = next.size();
    if (next.front() == '\t') {
      next.remove_prefix(1);
      if (next.empty()) continue;
      const bool is_own_fold = last_length >= kOwnCommaFold && line.back() == ',';
      if (!IsBlank(line.back()) && !IsBlank(next.front()) && !is_own_fold) line += ' ';
    }
    line += next;
    last_length = length;
  }
}

// Drops the comments, which may nest. Parentheses in quotes, escaped ones and an unmatched ")" stay.
std::string WithoutComments(std::string_view value) {
  std::string result;
  size_t depth = 0;
  bool quoted = false;
  for (size_t i = 0; i < value.size(); ++i) {
    const char c = value[i];
    const bool escaped = i > 0 && value[i - 1] == '\\';
    if (depth == 0 && c == '"') quoted = !quoted;
    if (!quoted && !escaped && c == '(') {
      ++depth;
    } else if (!quoted && !escaped && c == ')' && depth > 0) {
      --depth;
    } else if (depth == 0) {
      result += c;
    }
  }
  return result;
}

}  // namespace

bool ReadHeaderLine(CStreamTextReader& reader, std::string& line) {
  line = reader.ReadLine();
  if (line.empty() || reader.met_end()) return false;
  Unfold(reader, line);
  return true;
}

Header ParseHeaderLine(std::string_view line, const CUtils& context) {
  const size_t colon = line.find(':');
  if (colon == line.npos) return nullptr;
  const std::string_view name = line.substr(0, colon);
  if (!std::all_of(name.begin(), name.end(), [](char c) { return c >= 33 && c <= 126; })) return nullptr;
  std::string_view value = line.substr(colon + 1);
  if (!value.empty() && IsBlank(value.front())) value.remove_prefix(1);
  auto header = com::Make<CHeaderField>(context, name, value);
  if (header->IsContentField() && value.find('(') != value.npos) header->SetRawValue(WithoutComments(value));
  return header;
}

}  // namespace mime
