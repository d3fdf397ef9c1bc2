/*
 * Decodes a file by its byte-order mark and cuts the text into lines; in the other direction it
 * gathers UTF-8 bytes in memory and writes them in one step. LoadTextFile runs on ReadTextFile and
 * LinesIn, so a file with lone CR or LF breaks comes out with CR LF. The lines are views, so the
 * text they were cut from has to outlive them.
 */
#include "console/common/text_file.h"

#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
constexpr std::string_view kLittleEndianMark = "\xFF\xFE";
constexpr std::string_view kBigEndianMark = "\xFE\xFF";
constexpr std::u16string_view kLineBreak = u"\r\n";

// The flag picks the byte offsets: in little-endian 41 00 the high byte is at 2 * i + 1, which
// makes 0x0041. An odd last byte is dropped by the halving.
std::u16string FromUtf16(std::string_view bytes, bool is_big_endian) {
  std::u16string text(bytes.size() / 2, 0);
  for (size_t i = 0; i < text.size(); ++i)
    text[i] = char16_t(BYTE(bytes[2 * i + !is_big_endian]) << 8 | BYTE(bytes[2 * i + is_big_endian]));
  return text;
}

}  // namespace

std::optional<std::u16string> ReadTextFile(const std::string& path) {
  const std::optional<std::string> content = sys::ReadWholeFile(path);
  if (!content) return std::nullopt;
  const std::string_view bytes = *content;
  if (bytes.starts_with(kUtf8Mark)) return text::FromUtf8(bytes.substr(kUtf8Mark.size()));
  if (bytes.starts_with(kLittleEndianMark) || bytes.starts_with(kBigEndianMark))
    return FromUtf16(bytes.substr(kBigEndianMark.size()), bytes.starts_with(kBigEndianMark));
  return text::FromAnsi(bytes);
}

bool IsWholeText(std::u16string_view text) {
  constexpr std::u16string_view kLayout = u"\t\n\v\f\r\x1A";
  const auto is_control = [&](char16_t c) { return c < u' ' && kLayout.find(c) == kLayout.npos; };
  return !text.ends_with(u'\uFFFD') && std::ranges::none_of(text, is_control);
}

std::vector<std::u16string_view> LinesIn(std::u16string_view text) {
  std::vector<std::u16string_view> lines;
  while (true) {
    const size_t end = text.find_first_of(kLineBreak);
    lines.push_back(text.substr(0, end));
    if (end == text.npos) return lines;
    text.remove_prefix(end);
    // The text now begins at the break, and CR LF goes as one: a, CR LF, CR LF, b gives a, an
    // empty line and b.
    text.remove_prefix(text.starts_with(kLineBreak) ? 2 : 1);
  }
}

bool LoadTextFile(const std::string& path, std::u16string* text) {
  const std::optional<std::u16string> content = ReadTextFile(path);
  if (!content) return false;
  for (const std::u16string_view line : LinesIn(*content))
    text->append(line.substr(0, line.find(u'\0'))).append(kLineBreak);
  return true;
}

void TextFileWriter::Write(std::u16string_view text) {
  // Empty bytes mean that nothing was written yet; even an empty text brings the mark.
  if (bytes_.empty()) bytes_ = kUtf8Mark;
  bytes_ += text::ToUtf8(text);
}

void TextFileWriter::WriteLine(std::u16string_view text) {
  Write(text);
  Write(kLineBreak);
}

bool TextFileWriter::Save(const std::string& path) const {
  return sys::ReplaceFile(path, bytes_);
}

}  // namespace console
