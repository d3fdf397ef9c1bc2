/*
 * Shrinks a database on a thread of its own: small steps under the file's write lock with a rest
 * after each, then a checkpoint that brings the log into the file. A stop, the time limit or the
 * last free page ends the steps.
 */
#include "platform/ese/defragmentation.h"

#include "platform/ese/database_file.h"
#include "platform/ese/failure.h"
#include "platform/system/clock.h"
#include "platform/system/trace.h"
#include "platform/text/format.h"

namespace ese {
namespace {

constexpr char kFreeSomePages[] = "PRAGMA incremental_vacuum(64)";
constexpr DWORD kPauseMilliseconds = 10;

}  // namespace

// thread_ is the last member, so both flags have their values before the thread reads them.
Defragmentation::Defragmentation(DatabaseFile& file, DWORD seconds)
    : file_(file), thread_([this, seconds] {
        const JET_ERR result = Guard([&] { Run(seconds); });
        if (result < 0) sys::Trace(text::Format("Defragmentation of %s failed: %ld", file_.path(), result));
        is_running_ = false;
      }) {}

Defragmentation::~Defragmentation() {
  Stop();
}

void Defragmentation::Run(DWORD seconds) {
  const Database database = file_.Connect();
  const sqlite::Statement free_pages(database.get(), "PRAGMA freelist_count");
  const auto has_free_pages = [&] {
    sqlite::Rows rows(free_pages);
    return rows.Next() && rows.Number(0) > 0;
  };
  const DWORD start = sys::TickCount();
  // The 64-bit product keeps a long limit from wrapping round.
  while (!stop_ && has_free_pages() && sys::TickCount() - start < seconds * 1000ULL) {
    {
      // Let go before the pause, so that sessions can write between two steps.
      const std::lock_guard lock(file_.write_lock());
      sqlite::Execute(database.get(), kFreeSomePages);
    }
    sys::Sleep(kPauseMilliseconds);
  }
  // The file itself becomes shorter only when the log's pages are back in it.
  const std::lock_guard lock(file_.write_lock());
  sqlite::Execute(database.get(), "PRAGMA wal_checkpoint");
}

}  // namespace ese
