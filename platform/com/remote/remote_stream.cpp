#include "platform/com/remote/remote_stream.h"

#include <cstring>

#include "platform/com/local_server.h"
#include "platform/com/stream.h"

namespace com {
namespace {

constexpr ULONG kPiece = 64 * 1024;

// The operations of a caller's stream that the other process asks for. A request brings the operation, how far back the
// stream has to go first, since it was read too far, and what is to be written and committed before the operation. The
// answer begins with the result of that.
enum Operation : ULONGLONG { kNothing, kRead, kSeek, kSetSize, kRevert, kStat };

HRESULT ServeNothing(IStream*, Parcel*, Parcel*) {
  return S_OK;
}

HRESULT ServeRead(IStream* stream, Parcel*, Parcel* answer) {
  char piece[kPiece];
  ULONG read = 0;
  const HRESULT result = stream->Read(piece, kPiece, &read);
  if (SUCCEEDED(result)) answer->AddBytes({piece, std::min(read, kPiece)});
  return result;
}

HRESULT ServeSeek(IStream* stream, Parcel* request, Parcel* answer) {
  const LONGLONG distance = LONGLONG(request->TakeNumber());
  ULONGLONG position = 0;
  const HRESULT result = stream->Seek(distance, DWORD(request->TakeNumber()), &position);
  answer->AddNumber(position);
  return result;
}

HRESULT ServeSetSize(IStream* stream, Parcel* request, Parcel*) {
  return stream->SetSize(request->TakeNumber());
}

HRESULT ServeRevert(IStream* stream, Parcel*, Parcel*) {
  return stream->Revert();
}

HRESULT ServeStat(IStream* stream, Parcel* request, Parcel* answer) {
  STATSTG status = {};
  const HRESULT result = stream->Stat(&status, DWORD(request->TakeNumber()));
  const std::u16string_view name = status.pwcsName ? status.pwcsName : u"";
  answer->AddBytes({reinterpret_cast<const char*>(&status), sizeof status});
  answer->AddText(name);
  CoTaskMemFree(status.pwcsName);
  return result;
}

// In the order of Operation.
constexpr HRESULT (*kOperations[])(IStream* stream, Parcel* request, Parcel* answer) = {
    ServeNothing, ServeRead, ServeSeek, ServeSetSize, ServeRevert, ServeStat};

constexpr ULONGLONG kNone = ULONGLONG(-1);

// Brings the stream to where the other process has it. Of the parcel all is taken, whatever fails.
HRESULT CatchUp(IStream* stream, Parcel* parcel) {
  const ULONGLONG too_far = parcel->TakeNumber();
  std::vector<std::pair<ULONGLONG, std::string_view>> pieces;
  for (ULONGLONG count = parcel->TakeNumber(); count > 0; --count) {
    const ULONGLONG start = parcel->TakeNumber();
    pieces.emplace_back(start, parcel->TakeBytes());
  }
  const ULONGLONG commit_flags = parcel->TakeNumber();
  return Guard([&] {
    if (too_far > 0) Check(stream->Seek(-LONGLONG(too_far), STREAM_SEEK_CUR, nullptr));
    for (const auto& [start, bytes] : pieces) {
      if (start != kNone) Check(stream->Seek(LONGLONG(start), STREAM_SEEK_SET, nullptr));
      if (!bytes.empty()) Check(WriteAll(stream, bytes));
    }
    return commit_flags == kNone ? S_OK : stream->Commit(DWORD(commit_flags));
  });
}

HRESULT ServeStream(IStream* stream, Parcel* request, Parcel* answer) {
  const ULONGLONG operation = request->TakeNumber();
  if (operation >= std::size(kOperations)) return E_UNEXPECTED;
  const HRESULT written = CatchUp(stream, request);
  answer->AddNumber(ULONGLONG(written));
  return FAILED(written) ? written : kOperations[operation](stream, request, answer);
}

// The stream's status, its position and its first piece, behind which it then stands. Nothing when the position lies
// elsewhere, or anything fails: the other process then asks for itself, and learns why.
std::optional<Parcel> ReadStart(IStream* stream) {
  STATSTG status = {};
  ULONGLONG position = 0;
  if (FAILED(stream->Stat(&status, STATFLAG_NONAME)) || FAILED(stream->Seek(0, STREAM_SEEK_CUR, &position)) ||
      status.cbSize == 0 || position > std::min<ULONGLONG>(status.cbSize, kPiece)) {
    return std::nullopt;
  }
  Parcel start;
  start.AddBytes({reinterpret_cast<const char*>(&status), sizeof status});
  start.AddNumber(position);
  if (SUCCEEDED(stream->Seek(0, STREAM_SEEK_SET, nullptr)) && SUCCEEDED(ServeRead(stream, nullptr, &start)))
    return start;
  stream->Seek(LONGLONG(position), STREAM_SEEK_SET, nullptr);
  return std::nullopt;
}

}  // namespace

void Argument<IStream*>::Send(IStream* stream, OutgoingCall* call) {
  if (!stream) return call->arguments.AddNumber(kNoCallBack);
  call->AddCallBack([stream](Parcel* request, Parcel* answer) { return ServeStream(stream, request, answer); });
  const std::optional<Parcel> start = ReadStart(stream);
  call->arguments.AddNumber(start.has_value());
  if (start) call->arguments.AddAll(*start);
}

HRESULT Argument<IStream*>::Finish(IStream* stream, OutgoingCall* call) {
  if (!stream || call->results.is_empty()) return S_OK;
  return Guard([&] { return CatchUp(stream, &call->results); });
}

Argument<IStream*>::Argument(IncomingCall* call) {
  const ULONGLONG call_back = call->arguments.TakeNumber();
  if (call_back != kNoCallBack) stream_ = Make<RemoteStream>(call->caller, call_back, &call->arguments);
}

HRESULT Argument<IStream*>::Return(Parcel* results) const {
  return stream_ ? static_cast<RemoteStream*>(stream_.get())->Finish(results) : S_OK;
}

RemoteStream::RemoteStream(std::shared_ptr<Caller> caller, ULONGLONG call_back, Parcel* arguments)
    : caller_(std::move(caller)), call_back_(call_back) {
  if (arguments->TakeNumber() == 0) return;
  arguments->TakeBytes().copy(reinterpret_cast<char*>(&status_.emplace()), sizeof(STATSTG));
  position_ = arguments->TakeNumber();
  TakePiece(arguments);
  taken_ = std::min<size_t>(*position_, ahead_.size());
}

template <class Body>
HRESULT RemoteStream::Run(Body body) {
  const std::lock_guard hold(lock_);
  return caller_->has_ended() ? RPC_E_DISCONNECTED : Guard(body);
}

// What was written leaves with the request, and what was read ahead is forgotten.
HRESULT RemoteStream::Ask(ULONGLONG operation, std::initializer_list<ULONGLONG> numbers, Parcel* answer) {
  Parcel request;
  request.AddNumber(call_back_);
  request.AddNumber(operation);
  const bool writes = !written_.empty() || commits_;
  AddWritten(&request);
  for (const ULONGLONG number : numbers) request.AddNumber(number);
  ahead_.clear();
  taken_ = 0;
  is_at_end_ = false;

  const HRESULT result = caller_->Ask(request, answer);
  const HRESULT written = answer->is_empty() ? result : HRESULT(answer->TakeNumber());
  if (writes && FAILED(written)) {
    failure_ = written;
    position_.reset();
  }
  return result;
}

HRESULT RemoteStream::ReadAhead() {
  Parcel answer;
  const HRESULT result = Ask(kRead, {}, &answer);
  if (FAILED(result)) return result;
  TakePiece(&answer);
  return S_OK;
}

void RemoteStream::TakePiece(Parcel* parcel) {
  ahead_ = parcel->TakeBytes();
  is_at_end_ = ahead_.size() < kPiece;
}

HRESULT RemoteStream::SendWritten() {
  Parcel answer;
  return written_.empty() ? S_OK : Ask(kNothing, {}, &answer);
}

// For CatchUp.
void RemoteStream::AddWritten(Parcel* parcel) {
  parcel->AddNumber(ahead_.size() - taken_);
  parcel->AddNumber(written_.size());
  for (const Piece& piece : written_) {
    parcel->AddNumber(piece.start.value_or(kNone));
    parcel->AddBytes(piece.bytes);
  }
  parcel->AddNumber(commits_ ? *commits_ : kNone);
  written_.clear();
  written_size_ = 0;
  commits_.reset();
}

HRESULT RemoteStream::Read(void* data, ULONG size, ULONG* read) {
  if (read) *read = 0;
  if (!data) return size ? STG_E_INVALIDPOINTER : S_OK;
  return Run([&] {
    Check(SendWritten());
    ULONG done = 0;
    while (done < size) {
      if (taken_ == ahead_.size()) {
        if (is_at_end_) break;
        Check(ReadAhead());
      }
      const size_t count = ahead_.copy(static_cast<char*>(data) + done, size - done, taken_);
      taken_ += count;
      done += ULONG(count);
    }
    if (position_) *position_ += done;
    if (read) *read = done;
    return S_OK;
  });
}

HRESULT RemoteStream::Write(const void* data, ULONG size, ULONG* written) {
  if (written) *written = 0;
  if (!data) return size ? STG_E_INVALIDPOINTER : S_OK;
  return Run([&] {
    status_.reset();
    Parcel answer;
    if (commits_) Check(Ask(kNothing, {}, &answer));  // that was about what stands there now
    std::string_view rest(static_cast<const char*>(data), size);
    while (!rest.empty()) {
      if (written_.empty()) written_.emplace_back();
      const size_t count = std::min(rest.size(), kPiece - written_size_);
      written_.back().bytes.append(rest.substr(0, count));
      written_size_ += count;
      rest.remove_prefix(count);
      if (written_size_ == kPiece) Check(SendWritten());
    }
    if (position_) *position_ += size;
    if (written) *written = size;
    return S_OK;
  });
}

// A move for which the caller's stream isn't needed.
bool RemoteStream::MoveAlone(LONGLONG distance, DWORD origin) {
  if (!position_ || (origin != STREAM_SEEK_SET && origin != STREAM_SEEK_CUR)) return false;
  const ULONGLONG target = ULONGLONG(distance) + (origin == STREAM_SEEK_CUR ? *position_ : 0);
  if (!written_.empty()) {
    if (LONGLONG(target) < 0) return false;
    if (target == *position_) return true;
    if (!written_.back().bytes.empty()) written_.emplace_back();
    written_.back().start = target;
    position_ = target;
    return true;
  }
  const ULONGLONG start = *position_ - taken_;
  if (target - start > ahead_.size()) return false;
  taken_ = target - start;
  position_ = target;
  return true;
}

HRESULT RemoteStream::Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) {
  return Run([&] {
    if (!MoveAlone(distance, origin)) {
      Parcel answer;
      const HRESULT result = Ask(kSeek, {ULONGLONG(distance), origin}, &answer);
      if (FAILED(result)) return result;
      position_ = answer.TakeNumber();
    }
    if (position) *position = *position_;
    return S_OK;
  });
}

HRESULT RemoteStream::SetSize(ULONGLONG size) {
  return Run([&] {
    status_.reset();
    position_.reset();  // some streams move when they are cut
    Parcel answer;
    return Ask(kSetSize, {size}, &answer);
  });
}

HRESULT RemoteStream::CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) {
  return CopyPieces(this, to, size, read, written);
}

HRESULT RemoteStream::Commit(DWORD flags) {
  return Run([&] {
    commits_ = flags;
    return S_OK;
  });
}

HRESULT RemoteStream::Revert() {
  return Run([&] {
    status_.reset();
    position_.reset();
    Parcel answer;
    return Ask(kRevert, {}, &answer);
  });
}

HRESULT RemoteStream::Stat(STATSTG* status, DWORD flags) {
  if (!status) return STG_E_INVALIDPOINTER;
  return Run([&] {
    if (status_ && flags == STATFLAG_NONAME) {
      *status = *status_;
      return S_OK;
    }
    Parcel answer;
    const HRESULT result = Ask(kStat, {flags}, &answer);
    if (FAILED(result)) return result;
    answer.TakeBytes().copy(reinterpret_cast<char*>(status), sizeof *status);
    const std::u16string name = answer.TakeText();
    status->pwcsName = nullptr;
    if (name.empty()) return S_OK;
    const size_t size = (name.size() + 1) * sizeof(char16_t);
    status->pwcsName = static_cast<char16_t*>(CoTaskMemAlloc(size));
    if (!status->pwcsName) return E_OUTOFMEMORY;
    std::memcpy(status->pwcsName, name.c_str(), size);
    return S_OK;
  });
}

HRESULT RemoteStream::Finish(Parcel* results) {
  const std::lock_guard hold(lock_);
  AddWritten(results);
  return failure_;
}

void* RemoteStream::FindOther(const IID& id) {
  return id == ISequentialStream::kId ? static_cast<ISequentialStream*>(this) : nullptr;
}

}  // namespace com
