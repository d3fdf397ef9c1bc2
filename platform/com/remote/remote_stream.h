// A stream of the process that waits for a call. What is read comes in large pieces, and what is written leaves in such
// pieces; the position, the size and each result are those of the caller's stream. Its size and its first piece come
// with the call, and what was written and committed last returns with its results: whoever reads a short stream, or
// writes it anew in whatever order, never waits for the other process.
#pragma once

#include <optional>

#include "platform/com/remote_class.h"

namespace com {

class RemoteStream final : public Object<IStream> {
 public:
  // Takes from `arguments` what the caller has sent along.
  RemoteStream(std::shared_ptr<Caller> caller, ULONGLONG call_back, Parcel* arguments);

  HRESULT Read(void* data, ULONG size, ULONG* read) override;
  HRESULT Write(const void* data, ULONG size, ULONG* written) override;
  HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override;
  HRESULT SetSize(ULONGLONG size) override;
  HRESULT CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) override;
  HRESULT Commit(DWORD flags) override;
  HRESULT Revert() override;
  HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return STG_E_INVALIDFUNCTION; }
  HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return STG_E_INVALIDFUNCTION; }
  HRESULT Stat(STATSTG* status, DWORD flags) override;
  HRESULT Clone(IStream**) override { return E_NOTIMPL; }

  // Tells the caller where this stream stands, and what is still to be written there. Fails when anything else that was
  // written has not arrived.
  HRESULT Finish(Parcel* results);

 protected:
  void* FindOther(const IID& id) override;

 private:
  template <class Body>
  HRESULT Run(Body body);
  HRESULT Ask(ULONGLONG operation, std::initializer_list<ULONGLONG> numbers, Parcel* answer);
  HRESULT ReadAhead();
  void TakePiece(Parcel* parcel);
  HRESULT SendWritten();
  void AddWritten(Parcel* parcel);
  bool MoveAlone(LONGLONG distance, DWORD origin);

  const std::shared_ptr<Caller> caller_;
  const ULONGLONG call_back_;

  std::mutex lock_;                    // guards what follows
  std::optional<ULONGLONG> position_;  // as soon as it is known
  std::optional<STATSTG> status_;      // without a name; as it came with the call, until anything changes
  std::string ahead_;                  // what was read; the caller's stream stands at its end
  size_t taken_ = 0;                   // of it
  bool is_at_end_ = false;             // nothing follows it
  // What the caller's stream doesn't have yet, each behind the one before or at a place of its own.
  struct Piece {
    std::optional<ULONGLONG> start;
    std::string bytes;
  };
  std::vector<Piece> written_;
  size_t written_size_ = 0;       // of all their bytes
  std::optional<DWORD> commits_;  // with these flags, behind them
  HRESULT failure_ = S_OK;        // of a write or a commit that was reported as done
};

}  // namespace com
