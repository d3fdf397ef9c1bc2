/*
 * Decompresses the RTF of a message piece by piece, as the caller reads. Open has to come first:
 * it checks the header and fills the dictionary with its starting text. Read then copies stored
 * data or lets Decode expand it, and what is unfinished, such as a run or a block of input, waits
 * in the members for the next call. A failure stays in status_ and is returned by every later
 * Read.
 */
#include "contentservers/tnefsplit/rtf_decoder.h"

#include <zlib.h>

namespace tnefsplit {

namespace {

// Runs may refer to this text from the start, so each character and its position count. Its length
// is also where the first decoded character goes.
constexpr std::string_view kFirstText =
    "{\\rtf1\\ansi\\mac\\deff0\\deftab720{\\fonttbl;}{\\f0\\fnil \\froman \\fswiss \\fmodern \\fscript \\fdecor "
    "MS Sans SerifSymbolArialTimes New RomanCourier{\\colortbl\\red0\\green0\\blue0\r\n"
    "\\par \\pard\\plain\\f0\\fs20\\b\\i\\u\\tab\\tx";
static_assert(kFirstText.size() == 207);

// Reads on until `size` bytes are there or the stream ends.
HRESULT ReadUpTo(IStream& stream, void* data, size_t size, size_t* done) {
  // A stream may return less than was asked for without being at its end, hence the loop. A short
  // count in `done` with S_OK means the end.
  for (*done = 0; *done < size;) {
    ULONG read = 0;
    const HRESULT result = stream.Read(static_cast<char*>(data) + *done, ULONG(size - *done), &read);
    if (FAILED(result)) return result;
    if (read == 0) break;
    *done += read;
  }
  return S_OK;
}

// The format's checksum is that of zlib without its inversions.
DWORD AddToChecksum(DWORD checksum, const BYTE* data, size_t size) {
  return ~DWORD(crc32(DWORD(~checksum), data, uInt(size)));
}

}  // namespace

HRESULT RtfDecoder::Open(com::Ptr<IStream> compressed) {
  size_t size = 0;
  const HRESULT result = ReadUpTo(*compressed, &header_, sizeof header_, &size);
  if (FAILED(result)) return result;
  if (size == 0) return MAPI_E_NOT_FOUND;
  if (size < sizeof header_ || (header_.kind != kCompressed && header_.kind != kStored)) return MAPI_E_CORRUPT_DATA;
  compressed_ = std::move(compressed);
  dictionary_.fill('\0');
  dictionary_end_ = kFirstText.copy(dictionary_.data(), kFirstText.size());
  return S_OK;
}

HRESULT RtfDecoder::Read(void* data, ULONG size, ULONG* read) {
  *read = 0;
  // After a proper end this gives 0 bytes and S_OK.
  if (FAILED(status_) || ended_) return status_;
  size_t done = 0;
  if (is_stored()) {
    status_ = ReadUpTo(*compressed_, data, size, &done);
    ended_ = done < size;
  } else {
    done = Decode(static_cast<char*>(data), size);
  }
  *read = ULONG(done);
  return status_;
}

// One run repeats 2 to 17 characters, which may be those that it is just writing.
size_t RtfDecoder::Decode(char* data, size_t size) {
  size_t done = 0;
  while (done < size && !ended_ && SUCCEEDED(status_)) {
    if (run_left_ > 0) {
      --run_left_;
      // Each character is kept before the next is fetched, which lets a run overlap itself: if it
      // starts at the last character written, it repeats that one.
      data[done++] = Keep(dictionary_[run_position_++ % kDictionarySize]);
      continue;
    }
    if (flags_left_ == 0) {
      // One byte of flags serves the next eight items, lowest bit first: 0x05 means run, literal,
      // run and five literals.
      flags_ = NextByte();
      flags_left_ = 8;
    }
    --flags_left_;
    const bool is_run = flags_ & 1;
    flags_ >>= 1;
    if (is_run) {
      StartRun();
    } else if (const char literal = char(NextByte()); SUCCEEDED(status_)) {
      data[done++] = Keep(literal);
    }
  }
  return done;
}

void RtfDecoder::StartRun() {
  const size_t high = NextByte();
  const size_t low = NextByte();
  if (FAILED(status_)) return;
  // Twelve bits of position and four of length: 0x0C 0xF3 gives position 207 and 3 + 2 = 5
  // characters.
  run_position_ = high << 4 | low >> 4;
  run_left_ = (low & 0xF) + 2;
  // A run that starts at the write position marks the end of the text. Only here is the checksum
  // compared.
  if (run_position_ != dictionary_end_) return;
  run_left_ = 0;
  ended_ = true;
  if (input_checksum_ != header_.checksum) status_ = E_ABORT;
}

char RtfDecoder::Keep(char c) {
  dictionary_[dictionary_end_] = c;
  dictionary_end_ = (dictionary_end_ + 1) % kDictionarySize;
  return c;
}

// 0 after a failure.
BYTE RtfDecoder::NextByte() {
  if (input_position_ == input_size_ && SUCCEEDED(status_)) status_ = Fill();
  return SUCCEEDED(status_) ? input_[input_position_++] : 0;
}

HRESULT RtfDecoder::Fill() {
  input_position_ = 0;
  const HRESULT result = ReadUpTo(*compressed_, input_.data(), input_.size(), &input_size_);
  if (FAILED(result)) return result;
  input_checksum_ = AddToChecksum(input_checksum_, input_.data(), input_size_);
  // Input that runs out before the end mark is a failure.
  return input_size_ > 0 ? S_OK : E_ABORT;
}

}  // namespace tnefsplit
