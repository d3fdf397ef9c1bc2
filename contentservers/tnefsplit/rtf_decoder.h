// Unpacks the compressed RTF of message bodies, in the format that [MS-OXRTFCP] describes.
#pragma once

#include "platform/com/interfaces.h"

namespace tnefsplit {

constexpr HRESULT MAPI_E_NOT_FOUND = HRESULT(0x8004010F);
constexpr HRESULT MAPI_E_CORRUPT_DATA = HRESULT(0x8004011B);

class RtfDecoder {
 public:
  // Reads the header. MAPI_E_NOT_FOUND for an empty stream.
  HRESULT Open(com::Ptr<IStream> compressed);

  // Brings less than was asked for only at the end or with a failure, which then stays. E_ABORT: the data ends too
  // early or does not match its checksum.
  HRESULT Read(void* data, ULONG size, ULONG* read);

  DWORD compressed_size() const { return header_.compressed_size; }
  bool is_stored() const { return header_.kind == kStored; }  // not compressed
  DWORD checksum() const { return header_.checksum; }         // as the header has it

 private:
  static constexpr DWORD kCompressed = 0x75465A4C;  // "LZFu"
  static constexpr DWORD kStored = 0x414C454D;      // "MELA"
  static constexpr size_t kDictionarySize = 4096;

  struct Header {
    DWORD compressed_size = 0;
    DWORD raw_size = 0;
    DWORD kind = 0;
    DWORD checksum = 0;
  };

  HRESULT Fill();
  BYTE NextByte();
  void StartRun();
  char Keep(char c);
  size_t Decode(char* data, size_t size);

  com::Ptr<IStream> compressed_;
  Header header_;
  HRESULT status_ = S_OK;
  bool ended_ = false;

  std::array<BYTE, 4096> input_;
  size_t input_position_ = 0;
  size_t input_size_ = 0;
  DWORD input_checksum_ = 0;

  std::array<char, kDictionarySize> dictionary_;
  size_t dictionary_end_ = 0;  // where the next character goes
  size_t run_position_ = 0;    // what is still to be repeated out of the dictionary
  size_t run_left_ = 0;
  BYTE flags_ = 0;
  int flags_left_ = 0;
};

}  // namespace tnefsplit
