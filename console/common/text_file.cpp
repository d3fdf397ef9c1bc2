#include "console/common/text_file.h"

#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
constexpr std::string_view kLittleEndianMark = "\xFF\xFE";
constexpr std::string_view kBigEndianMark = "\xFE\xFF";
constexpr std::u16string_view kLineBreak = u"\r\n";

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

std::u16string_view LineReader::ReadLine() {
  if (at_end()) return {};
  const std::u16string_view rest = std::u16string_view(text_).substr(position_);
  for (size_t at = 0; (at = rest.find_first_of(kLineBreak, at)) != rest.npos;) {
    const std::u16string_view here = rest.substr(at);
    if (here.starts_with(u'\n') || here.starts_with(kLineBreak)) {
      position_ += at + (here.starts_with(u'\n') ? 1 : 2);
      return rest.substr(0, at);
    }
    at += here.starts_with(u"\r\r\n") ? 3 : 2;
  }
  position_ = text_.size() + 1;
  return rest;
}

std::optional<LineReader> OpenTextFile(const std::string& path) {
  std::optional<std::u16string> text = ReadTextFile(path);
  if (!text) return std::nullopt;
  return LineReader(std::move(*text));
}

bool LoadTextFile(const std::string& path, std::u16string* text) {
  std::optional<LineReader> reader = OpenTextFile(path);
  while (reader && !reader->at_end()) {
    const std::u16string_view line = reader->ReadLine();
    text->append(line.substr(0, line.find(u'\0'))).append(kLineBreak);
  }
  return reader.has_value();
}

void TextFileWriter::Write(std::u16string_view text) {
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
