/*
 * Turns the encoded body of a mail back into bytes, whatever portions it arrives in. The value of
 * a header field is mapped to an encoding, a decoder is made for it, Write takes the portions in
 * order and Finish comes once at the end. What a portion cuts off, be it a Base64 group, an escape
 * or a line, waits in the decoder until the rest arrives or Finish settles it. All decoders put
 * their output through the writer of the base class, which is flushed only in Finish.
 */
#include "mime/decoders.h"

#include "mime/alphabets.h"
#include "mime/parameters.h"
#include "platform/text/compare.h"
#include "platform/text/hex.h"
#include "platform/text/starts.h"

namespace mime {
namespace {

constexpr size_t kChunk = 4096;  // characters decoded at a time

class CBase64Decoder final : public CBaseDecoder {
 public:
  using CBaseDecoder::CBaseDecoder;

  void Write(std::string_view bytes) override {
    while (!bytes.empty()) {
      // Whole groups are decoded in bulk only while none is pending; otherwise the bytes would
      // overtake those of the group begun before.
      if (collected_ == 0) {
        std::string_view part = bytes.substr(0, kChunk);
        const size_t size = part.size();
        writer_.Advance(DecodeBase64Groups(&part, writer_.Reserve(size)));
        // The part shrinks by what was decoded, so a smaller one behind padding means that more
        // data followed.
        went_on_behind_end_ |= has_ended_ && part.size() < size;
        bytes.remove_prefix(size - part.size());
        if (bytes.empty()) break;
      }
      Collect(bytes.front());
      bytes.remove_prefix(1);
    }
  }

 private:
  // Groups that hold padding or lie across line breaks come here character by character.
  void Collect(char c) {
    if (!IsBase64(c)) return;
    group_[collected_++] = c;
    if (collected_ == 4) DecodeGroup();
  }

  // Missing characters count as padding: "bA" at the end gives "l". A single character holds 6
  // bits, too few for a byte, and is dropped.
  void FinishInput() override {
    if (collected_ < 2) return;
    std::fill(group_ + collected_, group_ + 4, '=');
    DecodeGroup();
  }

  // Padding is counted from the end, so "bG8=" gives the two bytes "lo". An "=" further in counts
  // as zero bits: "aG=s" gives three bytes.
  void DecodeGroup() {
    size_t bytes = 3;
    while (bytes > 0 && group_[bytes] == '=') --bytes;
    // Must come before the next line, or the padded group itself would count as data behind the
    // end.
    went_on_behind_end_ |= has_ended_;
    has_ended_ |= bytes < 3;
    DWORD value = 0;
    for (const char c : group_) value = value << 6 | Base64Value(c);
    for (size_t i = 0; i < bytes; ++i) writer_.Put(char(value >> (16 - 8 * i)));
    collected_ = 0;
  }

  char group_[4];
  size_t collected_ = 0;
  bool has_ended_ = false;  // with padding
};

class CQDecoder final : public CBaseDecoder {
 public:
  using CBaseDecoder::CBaseDecoder;

  void Write(std::string_view bytes) override {
    while (!bytes.empty()) {
      if (escape_.empty()) {
        const size_t equals = bytes.find('=');
        writer_.Write(bytes.substr(0, equals));
        if (equals == bytes.npos) return;
        bytes.remove_prefix(equals);
      }
      const size_t size = std::min(bytes.size(), 3 - escape_.size());
      escape_ += bytes.substr(0, size);
      bytes.remove_prefix(size);
      if (escape_.size() == 3) DecodeEscape();
    }
  }

 private:
  void DecodeEscape() {
    if (escape_ == "=\r\r") return escape_.pop_back();  // mail servers mend such breaks
    // The blank moves to `blanks_` and leaves room for one more character, so "= \t\r\n" shrinks
    // step by step to "=\r\n" and is dropped as a break.
    if (escape_[1] == ' ' || escape_[1] == '\t') {      // in front of a break they don't count
      blanks_ += escape_[1];
      escape_.erase(1, 1);
      return;
    }
    if (escape_ != "=\r\n" && !blanks_.empty()) {
      writer_.Write("=" + std::exchange(blanks_, ""));
      // The two characters left may hold the "=" of another escape, so they are read again: "=
      // =41" becomes "= A". Both members are emptied first because Write uses them; two characters
      // can't complete an escape, so this goes no deeper.
      return Write(std::exchange(escape_, "").substr(1));
    }
    blanks_.clear();
    if (escape_ != "=\r\n") {
      const int high = text::HexDigit(escape_[1]);
      const int low = text::HexDigit(escape_[2]);
      if (high >= 0 && low >= 0) {
        writer_.Put(char(high << 4 | low));
      } else {
        writer_.Write(escape_);
      }
    }
    escape_.clear();
  }

  void FinishInput() override {
    // Blanks without a break behind them were text after all. An escape that is cut off without
    // blanks is dropped: "a=4" gives "a".
    if (!blanks_.empty()) writer_.Write("=" + blanks_ + escape_.substr(1));
  }

  std::string escape_;  // "=" and what followed it so far
  std::string blanks_;  // that stood between
};

class CUUDecoder final : public CBaseDecoder {
 public:
  using CBaseDecoder::CBaseDecoder;

  void Write(std::string_view bytes) override {
    for (size_t end; (end = bytes.find('\n')) != bytes.npos; bytes.remove_prefix(end + 1)) {
      line_ += bytes.substr(0, end);
      DecodeLine();
    }
    line_ += bytes;
  }

 private:
  void FinishInput() override { DecodeLine(); }

  void DecodeLine() {
    std::string_view line = line_;
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (IsUuencodedLine(line)) {
      size_t left = UuValue(line[0]);
      for (size_t i = 1; left > 0; i += 4) {
        DWORD group = 0;
        // Groups cut off at the end of the line count as zeros, so the index may run past it.
        // "%86)`" announces 5 bytes and gives "ab@" and two NULs.
        for (size_t k = i; k < i + 4; ++k) group = group << 6 | (k < line.size() ? UuValue(line[k]) : 0);
        for (int shift = 16; shift >= 0 && left > 0; shift -= 8, --left) writer_.Put(char(group >> shift));
      }
    }
    line_.clear();
  }

  std::string line_;
};

}  // namespace

// The first word must match a name as a whole, in any case of letters. Others, such as "7bit",
// give kNone, for which MakeDecoder copies the body.
TransferEncoding ParseTransferEncoding(std::string_view value) {
  struct Name {
    std::string_view name;
    TransferEncoding encoding;
  };
  static constexpr Name kNames[] = {
      {"quoted-printable", TransferEncoding::kQuotedPrintable},
      {"base64", TransferEncoding::kBase64},
      {"uuencode", TransferEncoding::kUuencode},
      {"x-uuencode", TransferEncoding::kUuencode},
      {"x-uue", TransferEncoding::kUuencode},
      {"binary", TransferEncoding::kBinary},
  };
  const std::string_view word = TakeWord(&value);
  for (const Name& entry : kNames) {
    if (text::EqualNoCaseAscii(entry.name, word)) return entry.encoding;
  }
  return TransferEncoding::kNone;
}

TransferEncoding MentionedEncoding(std::string_view value) {
  const std::string lower = text::ToLowerAscii(value);
  if (lower.find("base64") != lower.npos) return TransferEncoding::kBase64;
  if (lower.find("quoted-printable") != lower.npos) return TransferEncoding::kQuotedPrintable;
  return TransferEncoding::kNone;
}

void CBaseDecoder::Finish() {
  // May still put bytes into the writer, so the flush has to follow.
  FinishInput();
  writer_.Flush();
}

std::unique_ptr<CBaseDecoder> MakeDecoder(TransferEncoding encoding, const CUtils& context, IStream* body) {
  switch (encoding) {
    case TransferEncoding::kQuotedPrintable:
      return std::make_unique<CQDecoder>(context, body);
    case TransferEncoding::kBase64:
      return std::make_unique<CBase64Decoder>(context, body);
    case TransferEncoding::kUuencode:
      return std::make_unique<CUUDecoder>(context, body);
    default:
      return std::make_unique<CBaseDecoder>(context, body);
  }
}

bool IsUuencodedLine(std::string_view line) {
  if (line.empty() || line.size() % 4 != 1) return false;
  const size_t count = UuValue(line[0]);
  // "#86)C" announces 3 bytes and needs 1 + 4 characters. A line of another length passes only
  // with "`" at its end, where trailing zeros may have been left out.
  return count > 0 && (line.size() == 1 + (count + 2) / 3 * 4 || line.ends_with('`'));
}

}  // namespace mime
