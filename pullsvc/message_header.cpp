/*
 * Finds, takes out and inserts fields directly in the text of a header. TakeLine eats one line
 * from the front of a view, and FindField uses it to give a field's place in the text together
 * with its unfolded value. Going on from the end of one hit finds the next field of the same name.
 * Those places are offsets into the unchanged text, so TakeFields replaces it only after its last
 * search.
 */
#include "pullsvc/message_header.h"

#include "platform/text/compare.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {
namespace {

constexpr size_t kLongestValue = 256 * 1024;  // as much of a field as the filters see
constexpr std::string_view kFor = "for";

bool IsBlank(char c) {
  return c == ' ' || c == '\t';
}

std::string_view Trim(std::string_view text) {
  while (!text.empty() && IsBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsBlank(text.back())) text.remove_suffix(1);
  return text;
}

// Without its line end. A lone LF is one too, as it will be for the SMTP service.
std::string_view TakeLine(std::string_view* text) {
  std::string_view line = text->substr(0, text->find('\n'));
  // The one more is the LF. The last line may lack it: of "ab\ncd" first 3 characters go, then
  // min(3, 2) = 2.
  text->remove_prefix(std::min(line.size() + 1, text->size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

struct Field {
  size_t begin, end;
  std::string value;
};

// The next field of that name.
std::optional<Field> FindField(std::string_view header, std::string_view name, size_t from = 0) {
  std::string_view rest = header.substr(from);
  while (!rest.empty()) {
    const size_t begin = header.size() - rest.size();
    const std::string_view line = TakeLine(&rest);
    const size_t colon = line.find(':');
    // The colon must follow the name at once, so "To : x" is not found as "to". A folded line
    // begins with a blank and cannot match either.
    if (colon != name.size() || !text::EqualNoCaseAscii(line.substr(0, colon), name)) continue;
    // A field without a value gives npos here, which min() turns into the line's length; substr()
    // would throw otherwise.
    std::string value(line.substr(std::min(line.find_first_not_of(" \t\r", colon + 1), line.size())));
    while (!rest.empty() && IsBlank(rest.front())) value += TakeLine(&rest);
    // The end lies behind the folded lines, whose leading blanks stay in the value: "a" and " b"
    // give "a b". The cut shortens the value but not the range, so TakeFields still removes the
    // field whole.
    return Field{begin, header.size() - rest.size(), value.substr(0, kLongestValue)};
  }
  return std::nullopt;
}

// False for a broken clause.
bool AddForClause(std::string_view value, std::vector<std::string>* addresses) {
  const std::string lowered = text::ToLowerAscii(value);
  // Looks for the word between blanks and passes over hits inside others, as in "format". In "from
  // a by b for <x@y>; Mon" it is found at 12, the address starts at 16 and ends before the ';' at
  // 21.
  for (size_t at = lowered.find(kFor); at != lowered.npos; at = lowered.find(kFor, at + kFor.size())) {
    const size_t behind = at + kFor.size();
    if (at == 0 || behind >= value.size()) {
      DebugLog(kAlways,
               "COrvelMsgHeader::GetForClauseList() - error: 'for' clause is first or last in Received: field");
      return false;
    }
    if (!IsBlank(value[at - 1]) || !IsBlank(value[behind])) continue;
    // The search begins one character later, so that a second blank behind "for" does not end the
    // address; Trim takes it off.
    const size_t start = behind + 1, end = value.find_first_of("; ", start + 1);
    if (end == value.npos) {
      DebugLog(kAlways, "COrvelMsgHeader::GetForClauseList() - error: ';' does not appear in Received field");
      return false;
    }
    addresses->emplace_back(Trim(value.substr(start, end - start)));
    break;
  }
  return true;
}

}  // namespace

size_t HeaderSize(std::string_view mail) {
  // A text that is used up gives an empty line too, which ends the loop without an empty line in
  // the mail.
  std::string_view rest = mail;
  while (!TakeLine(&rest).empty()) continue;
  return mail.size() - rest.size();
}

std::string COrvelMsgHeader::GetFieldValue(std::string_view name) const {
  const std::optional<Field> field = FindField(text_, name);
  return field ? field->value : "";
}

std::vector<std::string> COrvelMsgHeader::GetFieldValues(std::string_view name) const {
  std::vector<std::string> values;
  for (auto field = FindField(text_, name); field; field = FindField(text_, name, field->end)) {
    values.push_back(std::move(field->value));
  }
  return values;
}

std::vector<std::string> COrvelMsgHeader::GetForClauseList() const {
  std::vector<std::string> addresses;
  std::optional<Field> field = FindField(text_, "received");
  while (field && AddForClause(field->value, &addresses)) field = FindField(text_, "received", field->end);
  return addresses;
}

std::optional<std::string> COrvelMsgHeader::TakeFields(std::string_view name) {
  const std::optional<Field> first = FindField(text_, name);
  if (!first) return std::nullopt;
  std::string kept;
  size_t at = 0;
  // Copies what lies between the hits. Taking B out of "A: 1\r\nB: 2\r\nC: 3\r\n" keeps 0 to 6 and
  // then all from 12.
  for (auto field = first; field; field = FindField(text_, name, at)) {
    kept.append(text_, at, field->begin - at);
    at = field->end;
  }
  text_ = kept.append(text_, at);
  return first->value;
}

void COrvelMsgHeader::InsertField(std::string_view name, std::string_view value) {
  // Without a line end the new field would become part of the last line.
  if (!text_.empty() && !text_.ends_with('\n')) text_ += "\r\n";
  size_t end = 0;  // of the last line that is not empty
  // In "A: 1\r\n\r\n" this stops at 6, in front of the empty line, so the new field still belongs
  // to the header.
  for (std::string_view rest = text_; !TakeLine(&rest).empty();) end = text_.size() - rest.size();
  text_.insert(end, std::string(name).append(": ").append(value).append("\r\n"));
}

}  // namespace pullsvc
