/*
 * Opens the provider that the connection string names and lets one thread at a time work with it.
 * The mutex guards single calls, while transaction_owner_ keeps other threads out between the
 * calls of a transaction. Both are checked in AwaitTurn, which Use and the methods that end a
 * transaction go through. After Close, the same object can be opened again.
 */
#include "platform/ado/connection.h"

#include <cstdio>

#include "platform/ado/cancellation.h"
#include "platform/ado/connection_string.h"
#include "platform/ado/file/file_provider.h"
#include "platform/ado/postgres/postgres_provider.h"
#include "platform/ado/recordset.h"
#include "platform/com/described.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

thread_local std::function<bool()> cancellation_of_thread;

std::unique_ptr<Provider> OpenProvider(std::u16string_view connection_string, const Options& options) {
  const std::u16string provider = text::ToLowerAscii(ValueOf(connection_string, u"Provider").value_or(u""));
  // The name was put in lower case above, so "SQLOLEDB.1" matches too. Any other name, or none,
  // leads to the file provider.
  if (provider == u"sqloledb" || provider == u"sqloledb.1") return postgres::Connect(connection_string, options);
  return std::make_unique<FileProvider>(text::ToUtf8(DataSourceOf(connection_string)), options);
}

}  // namespace

void CConnection::Open(std::u16string_view connection_string) {
  const std::lock_guard lock(provider_lock_);
  if (provider_) throw _com_error(kObjectOpen, u"The connection is open already.");
  provider_ = OpenProvider(connection_string, options_);
  connection_string_ = connection_string;
}

// A disk may have been taken away and mounted again. While the other one can't be opened, the old one has to do; the
// service's journal has what is written here.
void CConnection::FollowDatabase() {
  try {
    // If opening throws, nothing is assigned and the old provider stays in place.
    provider_ = OpenProvider(connection_string_, options_);
    has_told_ = false;
  } catch (const _com_error& error) {
    // Use comes here again on each call while the database counts as replaced, so only the first
    // failure in a row is printed.
    if (std::exchange(has_told_, true)) return;
    const std::string reason = text::ToUtf8(com::ReasonOf(error));
    std::fputs((reason + " The file that was there before is still in use.\n").c_str(), stderr);
  }
}

void CConnection::Close() {
  const std::unique_lock lock = AwaitTurn();
  provider_.reset();
  // This wakes the waiting threads, which then find no provider and throw instead of waiting out
  // their timeout.
  EndTransaction();
}

std::unique_lock<std::mutex> CConnection::AwaitTurn() {
  std::unique_lock lock(provider_lock_);
  const auto is_my_turn = [this] { return !IsInTransaction() || transaction_owner_ == std::this_thread::get_id(); };
  // Waiting releases the lock, so the owner can go on to its commit. The provider is checked only
  // afterwards, because it may have been closed meanwhile.
  if (!is_my_turn() && !transaction_ended_.wait_for(lock, options_.command_timeout, is_my_turn)) {
    throw _com_error(E_FAIL, u"The database is locked by the transaction of another thread.");
  }
  if (!provider_) throw _com_error(kObjectClosed, u"The connection is closed.");
  return lock;
}

bool CConnection::IsOpen() {
  const std::lock_guard lock(provider_lock_);
  return provider_ != nullptr;
}

com::Ptr<_Recordset> CConnection::Execute(std::u16string_view statement, LONG* affected) {
  return RunQuery(this, {.text = text::ToUtf8(statement)}, affected);
}

void CConnection::ExecuteNative(std::string_view script) {
  Use([&](Provider& provider) { provider.RunNative(std::string(script)); });
}

com::Ptr<_Recordset> CConnection::OpenSchema(Schema schema, std::u16string_view name) {
  // The query is taken out as a string of its own, and the lock is released before RunQuery is
  // called.
  const std::string query(Use([&](Provider& provider) { return provider.QueryOf(schema); }));
  return RunQuery(this, {.text = query, .values = {com::Variant(std::u16string(name))}}, nullptr);
}

void CConnection::BeginTrans() {
  Use([this](Provider& provider) {
    if (IsInTransaction()) throw _com_error(kWrongTransaction, u"A transaction has begun already.");
    provider.Begin();
    // Set only once Begin has succeeded, so a failure leaves no owner for whom others would wait.
    transaction_owner_ = std::this_thread::get_id();
  });
}

void CConnection::CommitTrans() {
  Use([this](Provider& provider) {
    RequireTransaction();
    provider.Commit();
    EndTransaction();
  });
}

void CConnection::RollbackTrans() {
  // This doesn't go through Use, which throws when the provider has already ended the transaction:
  // the owner has to be cleared then too.
  const std::unique_lock lock = AwaitTurn();
  RequireTransaction();
  provider_->Rollback();
  EndTransaction();
}

void CConnection::RequireTransaction() const {
  if (!IsInTransaction()) throw _com_error(kWrongTransaction, u"No transaction has begun.");
}

void CConnection::EndTransaction() {
  // The empty id means that there is no transaction. Callers hold provider_lock_, which guards it.
  transaction_owner_ = {};
  transaction_ended_.notify_all();
}

Transaction::Transaction(com::Ptr<_Connection> connection) : connection_(std::move(connection)) {
  connection_->BeginTrans();
}

// Rolling back fails only where the connection was closed, which has done it.
Transaction::~Transaction() {
  if (connection_) com::Guard([this] { return connection_->RollbackTrans(), S_OK; });
}

void Transaction::Commit() {
  // If this throws, connection_ stays set and the destructor rolls back.
  connection_->CommitTrans();
  connection_ = {};
}

Cancellation::Cancellation(std::function<bool()> is_cancelled) {
  cancellation_of_thread = std::move(is_cancelled);
}

Cancellation::~Cancellation() {
  cancellation_of_thread = {};
}

com::Ptr<_Connection> NewConnection(Options options) {
  // The function is copied, so the connection keeps it even after the Cancellation is gone.
  if (!options.is_cancelled) options.is_cancelled = cancellation_of_thread;
  return com::Make<CConnection>(std::move(options));
}

}  // namespace ado
