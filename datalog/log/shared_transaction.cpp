#include "datalog/log/shared_transaction.h"

#include "platform/com/error.h"
#include "platform/text/format.h"

namespace datalog {
namespace {

constexpr char kEnd = '\0';  // of a record; no text has it

// The cache itself has the number of the last transaction that was committed by whoever had the file.
LONG NumberIn(const com::Ptr<_Connection>& cache) {
  return cache->Execute(u"PRAGMA user_version")->Field(u"user_version").Number();
}

std::string SetNumber(LONG number) {
  return text::Format("PRAGMA user_version = %d", number);
}

}  // namespace

SharedTransaction::SharedTransaction(const CDatalogLogContext& log, const std::string& cache_path,
                                     com::Ptr<_Connection> cache)
    : log_(log), cache_(std::move(cache)) {
  const bool is_open = file_.Open(
      cache_path + "-new",
      {.disposition = sys::Disposition::kOpenAlways, .append = true, .share = false, .mode = sys::kGroupFile});
  // Another process may have it. Otherwise each record is committed alone, and what lies there waits.
  if (const DWORD error = sys::LastError(); !is_open && error != ERROR_SHARING_VIOLATION) {
    log_.Error(u"%S-new cannot be opened: %s", cache_path, sys::ErrorText(error));
  }
  StoreLeftRows();
}

SharedTransaction::~SharedTransaction() {
  if (is_open_ && !is_within_record_) com::Guard([this] { return Commit(), S_OK; });  // or the next one does it
}

// The first entry sets the number. What stands behind the last end was being written when the process ended.
void SharedTransaction::StoreLeftRows() {
  const ULONGLONG size = file_.Size().value_or(0);
  if (size == 0) return;
  std::string entries(size, kEnd);
  file_.Seek(0, SEEK_SET);
  if (!file_.Read(entries.data(), size)) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));

  ado::Transaction transaction(cache_);
  const LONG last = NumberIn(cache_);
  for (size_t start = 0, end; (end = entries.find(kEnd, start)) != entries.npos; start = end + 1) {
    try {
      cache_->ExecuteNative(std::string_view(entries).substr(start, end - start));
    } catch (const _com_error& error) {
      if (error.Error() != ado::kBadStatement) throw;
      log_.LogComError(error);  // it may name a column that the cache lacks
    }
    if (start == 0 && LONG(DWORD(NumberIn(cache_)) - DWORD(last)) <= 0) break;
  }
  transaction.Commit();
  file_.SetSize(0);
}

void SharedTransaction::BeginRecord() {
  if (!is_open_) {
    cache_->ExecuteNative("BEGIN IMMEDIATE");
    is_open_ = true;
    if (file_.is_open()) {  // else the number would make the rows in another's file look old
      record_ = SetNumber(LONG(DWORD(NumberIn(cache_)) + 1));
      cache_->ExecuteNative(record_);
      record_ += kEnd;
    }
  }
  is_within_record_ = true;
}

void SharedTransaction::AddRow(std::string_view statement) {
  if (statement.empty()) has_large_row_ = true;
  record_.append(statement).append(";");
}

bool SharedTransaction::KeepRecord() {
  is_within_record_ = false;
  record_ += kEnd;
  const bool is_kept = !has_large_row_ && file_.Write(record_);
  record_.clear();
  return is_kept;
}

// After a failure the rows stay in the file, for whoever opens the cache anew.
void SharedTransaction::Commit() {
  if (!std::exchange(is_open_, false)) return;
  is_within_record_ = has_large_row_ = false;
  cache_->ExecuteNative("COMMIT");
  file_.SetSize(0);
}

}  // namespace datalog
