/*
 * Checks the records' server on a timer, first after one second and then every five minutes, and
 * writes to the journal only when the state changes.
 */
#include "command/records_notice.h"

#include "datalog/records_server.h"

namespace {

constexpr DWORD kFirstLook = 1000, kPeriod = 5 * 60'000;  // milliseconds

}  // namespace

RecordsNotice::RecordsNotice(smtp::Journal journal) : journal_(std::move(journal)) {
  timers_.Add([this] { Look(); }, kFirstLook, kPeriod);
}

void RecordsNotice::Look() {
  const std::string fault = datalog::FaultOfRecordsServer([this] { return is_ending_.load(); });
  // An answer that came while ending is ignored. As has_told_ starts false, a server that works
  // from the beginning gives no line.
  if (is_ending_ || has_told_ == !fault.empty()) return;
  has_told_ = !fault.empty();
  journal_(has_told_
               ? "The records of verdicts and mail wait on this machine, for their database can't be used: " + fault
               : "The records of verdicts and mail reach their database again.");
}
