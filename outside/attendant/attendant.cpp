/*
 * Moves the records of one instance in rounds, on a thread that the constructor starts last, when
 * the manager and the pause are ready. For instance 1 each transfer is followed by the digests and
 * then by retention, on the same thread. Stop sets the event that ends the pause and the chores,
 * and tells the manager to end a running transfer.
 */
#include "outside/attendant/attendant.h"

#include "outside/attendant/digests.h"
#include "outside/attendant/retention.h"
#include "platform/ado/cancellation.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/text/compare.h"

namespace attendant {

constexpr LONG kMailInstance = 1;

Attendant::Attendant(const logging::ComponentLog& log, LONG instance) : log_(log), instance_(instance) {
  HRESULT created = S_OK;
  manager_ = com::Create<IDatalogManage2>(CLSID_DatalogManage, &created);
  com::Check(created);
  com::CheckDescribed(manager_->Initialize(SettingsFile().c_str(), instance));
  LONG seconds = 0;
  com::CheckDescribed(manager_->get_Interval(&seconds));
  // An interval of 0 becomes 1 second, and the upper bound of 2147483 seconds keeps the
  // milliseconds within INT32_MAX.
  pause_ = std::clamp<DWORD>(DWORD(seconds), 1, INT32_MAX / 1000) * 1000;
  thread_.emplace([this] { Run(); });
}

Attendant::~Attendant() {
  Stop();
}

void Attendant::Stop() {
  stop_.Set();
  manager_->put_KillTransfer(1);
}

void Attendant::Run() {
  const auto is_stopping = [this] { return sys::WaitFor(stop_, 0); };
  Digest administrators_digest(Digest::kAdministrator, log_, is_stopping);
  Digest users_digest(Digest::kUsers, log_, is_stopping);
  Retention retention(log_, is_stopping);
  do {
    try {
      // Taken before the transfer, since records written while it runs may not be moved by it.
      const Moment began = LocalNow();
      const bool is_complete = Transfer();
      // In a do loop this goes on to the condition, so the pause is kept here too.
      if (instance_ != kMailInstance || is_stopping()) continue;
      const ado::Cancellation cancellation(is_stopping);
      administrators_digest.AfterTransfer(began, is_complete);
      users_digest.AfterTransfer(began, is_complete);
      retention.AfterTransfer();
    } catch (const _com_error& error) {
      log_.Error("The transfer of instance %ld failed: %S", instance_, com::ReasonOf(error));
    }
  } while (!sys::WaitFor(stop_, pause_));
}

bool Attendant::Transfer() {
  const bool is_complete = com::CheckDescribed(manager_->Transfer()) == S_OK;
  com::Bstr details;
  com::CheckDescribed(manager_->get_BackendMDBRenamedDetails(details.Out()));
  // Two lines tell of one database, the old name and then the new one. Trimming the rest drops the
  // line break at its front; a last line without one is taken whole.
  for (std::u16string_view rest = text::Trim(details.view()); !rest.empty();) {
    const auto take_line = [&] {
      const std::u16string_view line = rest.substr(0, rest.find(u'\n'));
      rest = text::Trim(rest.substr(line.size()));
      return line;
    };
    const std::u16string_view old_name = take_line(), new_name = take_line();
    log_.Warning("The logging database %S was full and has been set aside as %S.", old_name, new_name);
  }
  return is_complete;
}

}  // namespace attendant
