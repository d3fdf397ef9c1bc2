/*
 * Offers the decoder's output as a forward stream, which a caller gets only after the header was
 * read and accepted.
 */
#include "contentservers/tnefsplit/rtf_stream.h"

#include "platform/com/error.h"

namespace tnefsplit {

HRESULT CCompressedRtfStream::Open(IStream* compressed, IStream** rtf) {
  if (!compressed || !rtf) return E_INVALIDARG;
  *rtf = nullptr;
  return com::Guard([&] {
    const auto stream = com::Make<CCompressedRtfStream>();
    const HRESULT result = stream->decoder_.Open(compressed);
    // An empty stream counts as damage here, while CRtfTextStream passes MAPI_E_NOT_FOUND on.
    if (result == MAPI_E_NOT_FOUND) return MAPI_E_CORRUPT_DATA;
    if (FAILED(result)) return result;
    if (stream->decoder_.compressed_size() > 0x7FFFFFFF) return MAPI_E_CORRUPT_DATA;
    return com::Give(stream.get(), rtf);
  });
}

HRESULT CCompressedRtfStream::Read(void* data, ULONG size, ULONG* read) {
  // Counted locally because the caller may pass null for read.
  ULONG count = 0;
  if (!data && size > 0) return STG_E_INVALIDPOINTER;
  const HRESULT result = decoder_.Read(data, size, &count);
  if (read) *read = count;
  return result;
}

}  // namespace tnefsplit
