// A body in compressed RTF, read as the RTF that it holds.
#pragma once

#include "contentservers/tnefsplit/forward_stream.h"
#include "contentservers/tnefsplit/rtf_decoder.h"

namespace tnefsplit {

class CCompressedRtfStream final : public ForwardStream {
 public:
  static HRESULT Open(IStream* compressed, IStream** rtf);

  HRESULT Read(void* data, ULONG size, ULONG* read) override;

 private:
  RtfDecoder decoder_;
};

}  // namespace tnefsplit
