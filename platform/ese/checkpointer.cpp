#include "platform/ese/checkpointer.h"

#include "platform/ese/database_file.h"
#include "platform/ese/failure.h"
#include "platform/system/trace.h"
#include "platform/text/format.h"

namespace ese {
namespace {

constexpr int kLongLog = 1000;  // pages
constexpr int kTooLongLog = 4 * kLongLog;
constexpr char kCheckpoint[] = "PRAGMA wal_checkpoint";

}  // namespace

Checkpointer::Checkpointer(DatabaseFile& file)
    : file_(file), thread_([this] {
        while (sys::WaitForAny({&stop_, &log_is_long_}) != 0u) {
          const JET_ERR result = Guard([&] { Checkpoint(); });
          if (result < 0) sys::Trace(text::Format("The log of %s stays long: %ld", file_.path(), result));
        }
      }) {}

Checkpointer::~Checkpointer() {
  stop_.Set();
}

void Checkpointer::LogHasGrown(int pages) {
  const int before = log_pages_.exchange(pages);
  if (pages >= kLongLog && pages / kLongLog != before / kLongLog) log_is_long_.Set();
}

void Checkpointer::Checkpoint() {
  const Database database = OpenDatabase(file_.path());
  sqlite::Execute(database.get(), kCheckpoint);
  if (log_pages_ < kTooLongLog) return;
  // The log begins anew only when all of it is in the file, and that never happens while others keep writing.
  const std::lock_guard lock(file_.write_lock());
  sqlite::Execute(database.get(), kCheckpoint);
}

}  // namespace ese
