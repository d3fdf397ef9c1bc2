/*
 * Copies a stream that can only be read forward into another one, in pieces of up to 16 KB, until
 * the wanted size is reached or a read gives nothing.
 */
#include "contentservers/tnefsplit/forward_stream.h"

#include "platform/com/stream.h"

namespace tnefsplit {

HRESULT ForwardStream::CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) {
  if (!to) return E_INVALIDARG;
  const ULONGLONG most = size > 0x7FFFFFFF ? UINT64_MAX : size;
  ULONGLONG done = 0;
  HRESULT result = S_OK;
  char piece[16 * 1024];
  while (done < most) {
    ULONG count = 0;
    HRESULT step = Read(piece, ULONG(std::min<ULONGLONG>(most - done, sizeof piece)), &count);
    if (SUCCEEDED(step) && count == 0) break;
    if (step != S_OK) result = step;
    if (SUCCEEDED(step)) step = com::WriteAll(to, {piece, count});
    if (FAILED(step)) {
      result = step;
      break;
    }
    // Counts only pieces that were written in full, so after a failed write both totals leave out
    // what the target may have taken of the last one.
    done += count;
  }
  if (read) *read = done;
  if (written) *written = done;
  return result;
}

}  // namespace tnefsplit
