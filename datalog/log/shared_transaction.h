// The transaction of a cache that records share which come close together: to begin and end one costs more than a
// record's rows. Until it is committed, its rows also lie in a file beside the cache. There they survive the end of
// the process, and whoever opens the cache next stores them.
#pragma once

#include <string>
#include <string_view>

#include "datalog/log_context.h"
#include "platform/ado/ado.h"
#include "platform/system/file.h"

namespace datalog {

// All but the constructor is for one thread at a time, and raises a _com_error where it fails.
class SharedTransaction {
 public:
  // Stores what the process before has left.
  SharedTransaction(const CDatalogLogContext& log, const std::string& cache_path, com::Ptr<_Connection> cache);
  ~SharedTransaction();  // commits, but for a record that has only begun
  SharedTransaction(const SharedTransaction&) = delete;
  SharedTransaction& operator=(const SharedTransaction&) = delete;

  void BeginRecord();
  // One that has been stored, as a statement; "" for one that is too large to be kept twice.
  void AddRow(std::string_view statement);
  bool KeepRecord();  // false when only a commit makes the record safe
  void Commit();

 private:
  void StoreLeftRows();

  const CDatalogLogContext& log_;
  const com::Ptr<_Connection> cache_;
  sys::File file_;      // not open while another process has it
  std::string record_;  // the rows of the one that has begun
  bool is_open_ = false;
  bool is_within_record_ = false;
  bool has_large_row_ = false;
};

}  // namespace datalog
