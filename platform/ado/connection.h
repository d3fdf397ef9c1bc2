// A connection: a provider that threads use in turn.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "platform/ado/ado.h"
#include "platform/ado/object.h"
#include "platform/ado/provider.h"
#include "platform/com/error.h"

namespace ado {

class CConnection final : public Object<_Connection> {
 public:
  // By this id the other objects of this folder know a connection for one of ours.
  static constexpr IID kId = sys::Guid("{0C6A1E0B-6B8E-4C3A-8D3B-5E1D2F9A7C14}");

  explicit CConnection(Options options) : options_(std::move(options)) {}

  void Open(std::u16string_view connection_string) override;
  void Close() override;
  bool IsOpen() override;
  com::Ptr<_Recordset> Execute(std::u16string_view statement, LONG* affected) override;
  void ExecuteNative(std::string_view script) override;
  com::Ptr<_Recordset> OpenSchema(Schema schema, std::u16string_view name) override;
  void BeginTrans() override;
  void CommitTrans() override;
  void RollbackTrans() override;

  // Lends the provider to `body` while no other thread uses it.
  template <class Body>
  auto Use(Body body) {
    const std::unique_lock lock = AwaitTurn();
    if (IsInTransaction() && !provider_->IsTransactionOpen()) {
      throw _com_error(E_FAIL, u"An earlier failure has ended the transaction.");
    }
    if (!IsInTransaction() && provider_->IsReplaced()) FollowDatabase();
    return body(*provider_);
  }

 protected:
  void* FindOther(const IID& id) override { return id == kId ? this : Object::FindOther(id); }

 private:
  // The lock of an open database on which no other thread has a transaction.
  std::unique_lock<std::mutex> AwaitTurn();
  void FollowDatabase();
  bool IsInTransaction() const { return transaction_owner_ != std::thread::id(); }
  void RequireTransaction() const;
  void EndTransaction();

  const Options options_;
  std::mutex provider_lock_;
  std::unique_ptr<Provider> provider_;
  std::u16string connection_string_;
  bool has_told_ = false;  // that it can't follow its database
  std::thread::id transaction_owner_;
  std::condition_variable transaction_ended_;
};

}  // namespace ado
