/*
 * Runs statements on a file that others may have locked. Open comes first; if it meets a lock, it
 * notes the time, and later calls try again. Has, HasAnyOf and Change all pass through Use, which
 * sets how long the next statement may wait by how the last one ended.
 */
#include "modules/lists/auto_allow_database.h"

#include "modules/framework/text.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/system/clock.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace lists {
namespace {

constexpr int kPatience = 2000;          // milliseconds; another engine's flush takes a few
constexpr DWORD kOpeningPause = 60'000;  // between a reader's attempts, each of which may wait

}  // namespace

void AutoAllowDatabase::Open() {
  const std::string file = sys::JoinPath(framework::CModuleObject::GetModuleFolder(), "autoallow.mdb");
  const std::u16string source = ado::FileSource(text::FromUtf8(file));
  framework::DebugPrint(u"%s", source);
  // Any other error then leaves no time behind, so `is_usable` is false and nobody tries again.
  locked_at_.reset();
  try {
    database_.GetConnection()->Open(source);
    SetPatience(true);
  } catch (const ado::LockedError& error) {
    database_.logger().WriteErrorF(u"%s", error.Description());
    locked_at_ = sys::TickCount();
  } catch (const _com_error& error) {
    database_.logger().WriteErrorF(u"%s", error.Description());
    throw;
  }
}

template <class Body>
auto AutoAllowDatabase::Use(Body body) {
  // The difference is unsigned and outlives the counter's wrap: from 4,294,967,000 to 59,704 it is
  // 60,000.
  if (locked_at_ && sys::TickCount() - *locked_at_ >= kOpeningPause) Open();
  try {
    const auto result = body();
    SetPatience(true);
    return result;
  } catch (...) {
    SetPatience(false);
    throw;
  }
}

void AutoAllowDatabase::SetPatience(bool is_patient) {
  if (is_patient == is_patient_ || !is_open()) return;
  database_.GetConnection()->Execute(text::Format(u"PRAGMA busy_timeout = %d", is_patient ? kPatience : 0));
  // Set only after the statement has worked, so a failed change is tried again.
  is_patient_ = is_patient;
}

bool AutoAllowDatabase::Has(const text::Address& address) {
  return !address.empty() && Use([&] {
    return MayHaveEntry(database_, u"autoallow", {&address, 1}) &&
           !database_.QueryValues(u"SELECT TOP 1 id FROM autoallow WHERE entry = ?", {com::Variant(address.text())})
                ->Eof();
  });
}

bool AutoAllowDatabase::HasAnyOf(Addresses addresses, const char16_t* line) {
  return Use([&] {
    return lists::HasAnyOf(database_, {u"SELECT TOP 1 id FROM autoallow WHERE entry", line}, addresses);
  });
}

void AutoAllowDatabase::Change(const std::function<void(const com::Ptr<_Connection>&)>& write) {
  // A writer does not sit out the pause. If this fails too, the time is fresh and Use makes no
  // second attempt.
  if (locked_at_) Open();
  Use([&] {
    try {
      write(database_.GetConnection());
      // Use keeps the result of its body, which therefore cannot be void.
      return true;
    } catch (const _com_error& error) {
      database_.logger().WriteErrorF(u"%s", error.Description());
      throw;
    }
  });
}

}  // namespace lists
