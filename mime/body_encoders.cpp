/*
 * Writes a decoded body as lines of a mail, in one of five ways. ForEachBlock hands over the
 * blocks in order, and a lambda or an encoder object turns each into output. What the end of a
 * block cuts apart, such as a CR LF, is carried in state that outlives the block, so both
 * quoted-printable encoders need Finish at the end. Base64 and uuencode carry nothing, as their
 * lines never straddle two blocks.
 */
#include "mime/body_encoders.h"

#include "mime/alphabets.h"
#include "platform/text/starts.h"

namespace mime {
namespace {

constexpr size_t kBase64LineBytes = 57;
constexpr size_t kUuLineBytes = 45;
constexpr size_t kQuotedPrintableColumns = 76;

bool IsLineStart(Dots dots, char before_last, char last) {
  if (dots == Dots::kDoubledBehindAnyBreak) return last == '\r' || last == '\n';
  return before_last == '\r' && last == '\n';
}

bool IsPlain(char c) {
  return (c >= 32 && c <= 126 && c != '=') || c == '\t';
}

// Groups without a branch in them, so that the compiler tests all their bytes at once.
size_t CountPlain(std::string_view text) {
  constexpr size_t kGroup = 16;
  size_t count = 0;
  for (; count + kGroup <= text.size(); count += kGroup) {
    BYTE has_other = 0;
    // The subtraction wraps below 32, so one comparison tests both bounds: a line feed gives 10 -
    // 32 = 234 and fails, a tilde gives 94 and passes. A tab fails here although it is plain.
    for (size_t i = 0; i < kGroup; ++i) has_other |= (BYTE(text[count + i] - 32) > 94) | (text[count + i] == '=');
    if (has_other) break;
  }
  // Finds the exact place within the last group, and goes on past a tab that stopped the groups.
  return size_t(std::find_if_not(text.begin() + count, text.end(), IsPlain) - text.begin());
}

void WriteEscaped(char c, CLazyStreamWriter& writer) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  writer.Put('=');
  writer.Put(kDigits[BYTE(c) >> 4]);
  writer.Put(kDigits[BYTE(c) & 15]);
}

// The text of a body as quoted-printable lines; keeps its place between blocks.
class QuotedPrintableEncoder {
 public:
  QuotedPrintableEncoder(CLazyStreamWriter& writer, bool dot_stuffing, std::span<const std::string> delimiters)
      : writer_(writer), dot_stuffing_(dot_stuffing), delimiters_(delimiters) {}

  void Encode(std::string_view block) {
    while (!block.empty()) {
      if (after_cr_) {
        TakeAfterCr(block.front());
        block.remove_prefix(1);
        continue;
      }
      if (column_ >= kQuotedPrintableColumns) Break("=\r\n");
      const size_t plain = CountPlain(block.substr(0, kQuotedPrintableColumns - column_));
      // A line that begins like a delimiter falls through, and its hyphen is escaped: --outer
      // becomes =2D-outer. The rest follows as plain text, since the column is no longer 0.
      if (plain > 0 && !(column_ == 0 && BeginsLikeDelimiter(block))) {
        // The added dot is not counted as a column, since the SMTP receiver removes it.
        if (dot_stuffing_ && column_ == 0 && block.front() == '.') writer_.Put('.');
        writer_.Write(block.substr(0, plain));
        column_ += plain;
        block.remove_prefix(plain);
        continue;
      }
      after_cr_ = block.front() == '\r';
      if (!after_cr_) Escape(block.front());
      block.remove_prefix(1);
    }
  }

  void Finish() {
    if (after_cr_) Escape('\r');
  }

 private:
  // True also when the rest of a delimiter might follow in the next block.
  bool BeginsLikeDelimiter(std::string_view text) const {
    if (text.front() != '-') return false;
    return std::any_of(delimiters_.begin(), delimiters_.end(), [&](std::string_view delimiter) {
      return text::StartsNoCaseAscii(text, delimiter.substr(0, text.size()));
    });
  }

  // Only a whole CR LF is a line break of the text. A lone CR is escaped without counting columns.
  void TakeAfterCr(char c) {
    after_cr_ = false;
    if (c == '\n') return Break("\r\n");
    const size_t column = column_;
    Escape('\r');
    column_ = column;
    if (IsPlain(c)) {
      writer_.Put(c);
      ++column_;
    } else {
      // A second CR lands here and is not held, so CR CR LF becomes =0D=0D=0A, which decodes to
      // the same bytes.
      Escape(c);
    }
  }

  void Break(std::string_view text) {
    writer_.Write(text);
    column_ = 0;
  }

  void Escape(char c) {
    WriteEscaped(c, writer_);
    column_ += 3;
  }

  CLazyStreamWriter& writer_;
  const bool dot_stuffing_;
  const std::span<const std::string> delimiters_;
  size_t column_ = 0;
  bool after_cr_ = false;
};

// Each byte is written when the next one is known.
class StrictQuotedPrintableEncoder {
 public:
  explicit StrictQuotedPrintableEncoder(CLazyStreamWriter& writer) : writer_(writer) {}

  void Encode(std::string_view block) {
    while (!block.empty()) {
      Take(block.front());
      block.remove_prefix(1);
      block.remove_prefix(TakePlain(block));
    }
  }

  void Finish() {
    // Nothing follows the last byte, so a blank here counts as one at the end of a line and
    // becomes =20.
    if (holds_) Put(held_, true);
  }

 private:
  void Take(char next) {
    if (holds_ && held_ == '\r' && next == '\n') {
      writer_.Write("\r\n");
      column_ = 0;
      holds_ = false;
      return;
    }
    if (holds_) Put(held_, next == '\r');
    held_ = next;
    holds_ = true;
  }

  // In one go, as many as continue the line without an escape.
  size_t TakePlain(std::string_view text) {
    // Left to Put: the first byte of a line, which may be a hyphen, and a byte that needs an
    // escape. The column is at most 75 here, so the subtraction below cannot wrap.
    if (!holds_ || column_ == 0 || !IsPlain(held_)) return 0;
    const size_t count = CountPlain(text.substr(0, kQuotedPrintableColumns - 1 - column_));
    if (count == 0) return 0;
    // The last byte of the run is held in turn, as what follows it is not known yet. With a held
    // and bcd next, abc is written and d is held.
    writer_.Put(std::exchange(held_, text[count - 1]));
    writer_.Write(text.substr(0, count - 1));
    column_ += count;
    return count;
  }

  void Put(char c, bool may_end_line) {
    bool is_plain = IsPlain(c) && !(may_end_line && (c == ' ' || c == '\t'));
    // One column stays free for the = of a soft break. At column 73 an escape would reach 76, so
    // the line is broken first.
    if (column_ + (is_plain ? 1 : 3) >= kQuotedPrintableColumns) {
      writer_.Write("=\r\n");
      column_ = 0;
    }
    // Comes after the break, which may just have moved a hyphen to the start of a line, where it
    // is escaped.
    is_plain &= column_ > 0 || c != '-';
    if (is_plain) {
      writer_.Put(c);
    } else {
      WriteEscaped(c, writer_);
    }
    column_ += is_plain ? 1 : 3;
  }

  CLazyStreamWriter& writer_;
  bool holds_ = false;
  char held_ = '\0';
  size_t column_ = 0;
};

}  // namespace

void CopyBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer, Dots dots) {
  // As if a break came before the body, so that a dot in its first byte is doubled too.
  char before_last = '\r';
  char last = '\n';
  body.ForEachBlock(context, [&](std::string_view block) {
    if (dots == Dots::kKept) return writer.Write(block);
    size_t written = 0;
    for (size_t i = 0; i < block.size(); ++i) {
      if (block[i] == '.' && IsLineStart(dots, before_last, last)) {
        writer.Write(block.substr(written, i - written));
        writer.Put('.');
        written = i;
      }
      before_last = last;
      last = block[i];
    }
    writer.Write(block.substr(written));
  });
}

void QuotedPrintableEncodeBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer, bool dot_stuffing,
                               std::span<const std::string> delimiters) {
  QuotedPrintableEncoder encoder(writer, dot_stuffing, delimiters);
  body.ForEachBlock(context, [&](std::string_view block) { encoder.Encode(block); });
  encoder.Finish();
}

void StrictQuotedPrintableEncodeBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer) {
  StrictQuotedPrintableEncoder encoder(writer);
  body.ForEachBlock(context, [&](std::string_view block) { encoder.Encode(block); });
  encoder.Finish();
}

void Base64EncodeBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer) {
  body.ForEachBlock(context, [&](std::string_view block) {
    for (; !block.empty(); block.remove_prefix(std::min(block.size(), kBase64LineBytes))) {
      const std::string_view line = block.substr(0, kBase64LineBytes);
      char* text = EncodeBase64(line, writer.Reserve(EncodedBase64Size(kBase64LineBytes) + 2));
      // A last line of fewer than 57 bytes is left without a break, for the caller to add.
      if (line.size() == kBase64LineBytes) {
        *text++ = '\r';
        *text++ = '\n';
      }
      writer.Advance(text);
    }
  });
}

void UUEncodeBody(const CUtils& context, CStreamOnFile& body, CLazyStreamWriter& writer, bool dot_stuffing) {
  body.ForEachBlock(context, [&](std::string_view block) {
    for (; !block.empty(); block.remove_prefix(std::min(block.size(), kUuLineBytes))) {
      const std::string_view line = block.substr(0, kUuLineBytes);
      const char length = UuCharacter(DWORD(line.size()));
      // In uuencode the length character of a line of 14 bytes is a dot.
      if (dot_stuffing && length == '.') writer.Put('.');
      writer.Put(length);
      for (size_t i = 0; i < line.size(); i += 3) {
        DWORD group = 0;
        // Missing bytes of the last group count as 0. It still gives four characters; the length
        // character tells how many bytes are real.
        for (size_t k = i; k < i + 3; ++k) group = group << 8 | (k < line.size() ? BYTE(line[k]) : 0);
        for (int shift = 18; shift >= 0; shift -= 6) writer.Put(UuCharacter(group >> shift));
      }
      writer.Write("\r\n");
    }
  });
}

}  // namespace mime
