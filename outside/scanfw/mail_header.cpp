#include "outside/scanfw/mail_header.h"

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/starts.h"

namespace scanfw {
namespace {

constexpr size_t kPiece = 16 * 1024;
constexpr size_t kLongestHeader = 1024 * 1024;
constexpr size_t kLineLength = 66;    // the first line has the field's name, too
constexpr size_t kLongestWord = 900;  // a line holds 998 characters at the most

// Where the body begins, or npos as long as the header goes on. An empty line may end in CR LF or LF.
size_t EndOfHeader(std::string_view text, size_t from) {
  for (size_t line = from; line < text.size();) {
    if (text[line] == '\n') return line + 1;
    if (text.substr(line, 2) == "\r\n") return line + 2;
    const size_t end = text.find('\n', line);
    if (end == text.npos) break;
    line = end + 1;
  }
  return text.npos;
}

size_t StartOfLastField(std::string_view header) {
  for (size_t i = header.size() - 1; i > 0; --i) {
    if (header[i - 1] == '\n' && header[i] != ' ' && header[i] != '\t') return i;
  }
  return 0;
}

struct Field {
  size_t begin;
  size_t end;
};

// With its continuation lines; nothing but a place at the start when there is none.
Field FindField(std::string_view header, std::string_view name) {
  for (size_t line = 0; line < header.size();) {
    size_t end = std::min(header.find('\n', line), header.size() - 1) + 1;
    const std::string_view start = header.substr(line, end - line);
    const std::string_view value = text::Trim(start.substr(std::min(name.size(), start.size())));
    if (text::StartsNoCaseAscii(start, name) && value.starts_with(':')) {
      while (end < header.size() && (header[end] == ' ' || header[end] == '\t')) {
        end = std::min(header.find('\n', end), header.size() - 1) + 1;
      }
      return {line, end};
    }
    line = end;
  }
  return {0, 0};
}

bool IsPlain(std::string_view text) {
  size_t word = 0;
  for (const char c : text) {
    if (c < ' ' || c > '~') return false;
    word = c == ' ' ? 0 : word + 1;
    if (word > kLongestWord) return false;
  }
  return text.find("=?") == text.npos;
}

std::string Fold(std::string_view text) {
  std::string folded;
  size_t line = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool is_word_next = text[i] == ' ' && text[i + 1] != ' ';
    if (is_word_next && folded.size() - line + std::min(text.find(' ', i + 1), text.size()) - i > kLineLength) {
      folded += "\r\n";
      line = folded.size();
    }
    folded += text[i];
  }
  return folded;
}

std::string EncodeWords(std::string_view utf8) {
  constexpr std::string_view kBegin = "=?utf-8?Q?", kEnd = "?=";
  std::string words(kBegin);
  size_t line = 0;
  for (size_t i = 0; i < utf8.size();) {
    std::string character;
    do {
      const char c = utf8[i];
      const bool is_plain = text::IsLetter(c) || text::IsDigit(c);
      character += is_plain ? std::string(1, c) : c == ' ' ? "_" : text::Format("=%02X", BYTE(c));
    } while (++i < utf8.size() && (utf8[i] & 0xC0) == 0x80);
    if (words.size() - line + character.size() + kEnd.size() > kLineLength) {
      words.append(kEnd).append("\r\n ");
      line = words.size();
      words.append(kBegin);
    }
    words += character;
  }
  return words.append(kEnd);
}

}  // namespace

std::string ReadHeader(IStream* mail) {
  com::Check(mail->Seek(0, STREAM_SEEK_SET, nullptr));
  std::string header;
  size_t line = 0;  // the last one that may go on
  for (ULONG read = 1; read > 0;) {
    const size_t before = header.size();
    header.resize(before + kPiece);
    com::Check(mail->Read(header.data() + before, kPiece, &read));
    header.resize(before + read);
    const size_t end = EndOfHeader(header, line);
    if (end != header.npos) return header.substr(0, end);
    if (header.size() >= kLongestHeader) return header.substr(0, StartOfLastField(header));
    line = header.rfind('\n') + 1;
  }
  return header;
}

com::Ptr<IStream> WithSubject(IStream* mail, std::u16string_view subject) {
  const std::string header = ReadHeader(mail);
  const Field field = FindField(header, "subject");
  const com::Ptr<IStream> changed = com::NewTemporaryStream();
  com::Check(com::WriteAll(changed.get(), std::string_view(header).substr(0, field.begin)));
  com::Check(com::WriteAll(changed.get(), "Subject: " + EncodeHeaderText(subject) + "\r\n"));
  com::Check(mail->Seek(LONGLONG(field.end), STREAM_SEEK_SET, nullptr));
  com::Check(mail->CopyTo(changed.get(), std::numeric_limits<ULONGLONG>::max(), nullptr, nullptr));
  return changed;
}

std::string EncodeHeaderText(std::u16string_view text) {
  std::string utf8 = text::ToUtf8(text);
  for (char& c : utf8) {
    if (BYTE(c) < ' ' || c == 0x7F) c = ' ';
  }
  const std::string_view value = text::Trim(std::string_view(utf8));
  return IsPlain(value) ? Fold(value) : EncodeWords(value);
}

}  // namespace scanfw
