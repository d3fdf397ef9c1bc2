// Moving the tail of a stream, in pieces: a mail may be larger than the memory.
#include "msgobjects/msgtools/debug_log.h"
#include "msgobjects/msgtools/msgtools.h"
#include "platform/com/error.h"

namespace {

using msgtools::Log;

constexpr LONGLONG kPiece = 5120;

void Move(_Stream* stream, LONGLONG from, LONGLONG to, LONGLONG size) {
  stream->SetPosition(from);
  const com::Variant bytes = stream->Read(LONG(size));
  stream->SetPosition(to);
  stream->Write(bytes);
}

void MakeBinary(_Stream* stream) {
  stream->SetPosition(0);
  stream->SetType(ado::StreamType::kBinary);
}

void CutAt(_Stream* stream, LONGLONG size) {
  stream->SetPosition(size);
  stream->SetEOS();
}

HRESULT MakeGap(_Stream* stream, LONGLONG offset, LONGLONG count) {
  MakeBinary(stream);
  const LONGLONG size = stream->Size();
  if (offset > size) return E_FAIL;
  CutAt(stream, size + count);
  for (LONGLONG end = size; end > offset;) {
    const LONGLONG piece = std::min(kPiece, end - offset);
    end -= piece;
    Move(stream, end, end + count, piece);
  }
  stream->Flush();
  return S_OK;
}

HRESULT CloseGap(_Stream* stream, LONGLONG offset, LONGLONG count) {
  MakeBinary(stream);
  const LONGLONG size = stream->Size();
  if (offset > size) return E_FAIL;
  for (LONGLONG start = offset; start < size; start += kPiece) {
    Move(stream, start, start - count, std::min(kPiece, size - start));
  }
  CutAt(stream, size - count);
  stream->Flush();
  return S_OK;
}

}  // namespace

HRESULT stmPositiveShiftBy(_Stream* stream, LONG offset, LONG count) {
  return com::Guard([&] {
    Log("stmPositiveShiftBy...");
    if (!stream || offset < 0 || count < 0) return E_INVALIDARG;
    const HRESULT result = count ? MakeGap(stream, offset, count) : S_OK;
    if (SUCCEEDED(result)) Log("stmPositiveShiftBy...");
    return result;
  });
}

HRESULT stmNegativeShiftBy(_Stream* stream, LONG offset, LONG count) {
  return com::Guard([&] {
    Log("stmNegativeShiftBy[%li]...", count);
    if (!stream || offset < 0 || count < 0) return E_INVALIDARG;
    if (offset == 0) offset = count;
    count = std::min(count, offset);
    const HRESULT result = count ? CloseGap(stream, offset, count) : S_OK;
    if (SUCCEEDED(result)) Log("stmNegativeShiftBy...");
    return result;
  });
}
