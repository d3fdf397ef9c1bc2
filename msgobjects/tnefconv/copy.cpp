/*
 * Copies a stream in pieces of limited size and can check on the way whether the bytes are valid
 * UTF-8. Utf8Check keeps its state from piece to piece, so a character may be cut by the end of
 * one.
 */
#include "msgobjects/tnefconv/copy.h"

#include "platform/com/error.h"
#include "platform/com/stream.h"

namespace tnefconv {

namespace {

constexpr ULONG kPiece = 128 * 1024;

}  // namespace

void Utf8Check::Add(std::string_view piece) {
  for (const char c : piece) {
    const BYTE byte = BYTE(c);
    // For "€", E2 82 AC, the first byte sets following_ to 2, and the next two lie within 80 to BF
    // and count it down to 0.
    if (following_ > 0) {
      valid_ = valid_ && byte >= least_ && byte <= most_;
      --following_;
      least_ = 0x80;
      most_ = 0xBF;
    } else if (byte >= 0x80) {
      valid_ = valid_ && byte >= 0xC2 && byte <= 0xF4;
      following_ = byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : 3;
      // No longer forms than needed, no surrogates, nothing above U+10FFFF.
      if (byte == 0xE0) least_ = 0xA0;
      if (byte == 0xED) most_ = 0x9F;
      if (byte == 0xF0) least_ = 0x90;
      if (byte == 0xF4) most_ = 0x8F;
    }
  }
}

void CopyStream(IStream& from, IStream& to, Utf8Check* check) {
  com::Check(from.Seek(0, STREAM_SEEK_SET, nullptr));
  ULONGLONG left = 0;
  com::Check(com::SizeOf(&from, &left));
  const auto piece = std::make_unique_for_overwrite<char[]>(kPiece);
  while (left > 0) {
    ULONG read = 0;
    com::Check(from.Read(piece.get(), ULONG(std::min<ULONGLONG>(left, kPiece)), &read));
    // A source shorter than its stated size would otherwise keep the loop running forever.
    if (read == 0) throw _com_error(STG_E_READFAULT);
    const std::string_view bytes(piece.get(), read);
    if (check) check->Add(bytes);
    com::Check(com::WriteAll(&to, bytes));
    left -= read;
  }
  com::Check(from.Seek(0, STREAM_SEEK_SET, nullptr));
}

}  // namespace tnefconv
