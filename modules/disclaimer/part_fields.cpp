/*
 * Judges from a part's fields whether text can be added to its body, and rewrites its type and
 * transfer encoding. Both setters first cut a repeated field down to one and then write the new
 * value. Calls on the part that fail are raised through com::Check.
 */
#include "modules/disclaimer/part_fields.h"

#include "mta/mail_parts.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace disclaimer {
namespace {

constexpr char kType[] = "Content-Type";
constexpr char kTransferEncoding[] = "Content-Transfer-Encoding";

// The last field of a name stays.
void RemoveRepeated(IMimeEntity& part, const char* name) {
  com::Ptr<IHeaderCollection> fields;
  com::Check(part.GetHeader(name, fields.Out()));
  // The loop below counts down before it tests: three fields mean two removals, one or none means
  // no removal.
  LONG count = 0;
  com::Check(fields->get_Length(&count));
  while (--count > 0) com::Check(part.RemoveHeader(name));
}

// Of a value such as `text/plain; format="flowed"`.
std::vector<std::u16string_view> Parameters(std::u16string_view value) {
  std::vector<std::u16string_view> parameters;
  bool is_quoted = false;
  // Runs one step past the end to take the last parameter. In the example above the semicolon is
  // at 10 and the size is 27, so i = 27 yields format="flowed". Without a semicolon, start is npos
  // and the loop does not run.
  for (size_t start = value.find(u';'), i = start + 1; start < value.size(); ++i) {
    if (i >= value.size() || (value[i] == u';' && !is_quoted)) {
      parameters.push_back(text::Trim(value.substr(start + 1, i - start - 1)));
      start = i;
    } else if (value[i] == u'"') {
      is_quoted = !is_quoted;
    } else if (value[i] == u'\\' && is_quoted) {
      ++i;
    }
  }
  return parameters;
}

std::u16string EncodingOf(IMimeEntity& part) {
  return text::ToLowerAscii(text::Trim(FirstHeader(&part, kTransferEncoding).value_or(u"")));
}

// Also in spellings such as "7-bit" and "8bits".
bool IsUnencoded(std::u16string_view encoding) {
  return encoding.empty() || encoding.find(u"bit") != encoding.npos;
}

}  // namespace

bool IsAttachment(IMimeEntity& part) {
  const std::u16string disposition = text::ToLowerAscii(FirstHeader(&part, "Content-Disposition").value_or(u""));
  // A file name makes a part an attachment even when its disposition says inline.
  return !FileNameOf(&part).empty() || text::Trim(disposition).starts_with(u"attachment");
}

bool HasKnownEncoding(IMimeEntity& part) {
  const std::u16string name = EncodingOf(part);
  return IsUnencoded(name) || name == u"quoted-printable" || name == u"base64" || name == u"binary";
}

TransferLimits LimitsOf(IMimeEntity& part) {
  const std::u16string name = EncodingOf(part);
  // "8bit" demands short lines only, a missing encoding sets both limits, and base64 and binary
  // set neither.
  return {.has_short_lines = IsUnencoded(name), .has_seven_bits = IsUnencoded(name) && name.find(u'8') == name.npos};
}

void SetCharset(IMimeEntity& part, std::string_view charset) {
  std::u16string value = ContentTypeOf(&part) + u"; charset=\"" + text::NarrowToWide(charset) + u"\"";
  RemoveRepeated(part, kType);
  const std::u16string old = FirstHeader(&part, kType).value_or(u"");
  for (const std::u16string_view parameter : Parameters(old)) {
    // Cutting at the asterisk too catches charset*= and charset*0=, which would otherwise stay
    // beside the new charset.
    const std::u16string_view name = text::Trim(parameter.substr(0, parameter.find_first_of(u"=*")));
    if (!name.empty() && !text::EqualNoCaseAscii(name, u"charset")) (value += u"; ") += parameter;
  }
  // Any other character would make the whole value an encoded word, which no reader takes for a type.
  for (char16_t& c : value) c = c < u' ' ? u' ' : c > u'~' ? u'_' : c;
  com::Check(part.SetHeader(kType, value.c_str()));
}

void SetQuotedPrintable(IMimeEntity& part) {
  RemoveRepeated(part, kTransferEncoding);
  com::Check(part.SetHeader(kTransferEncoding, u"quoted-printable"));
}

}  // namespace disclaimer
