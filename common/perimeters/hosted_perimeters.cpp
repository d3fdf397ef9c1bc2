/*
 * Keeps a list of address ranges in step with the SPF record of a configured domain. Start sets up
 * a timer whose callback checks whether more than 30 seconds have passed; if so, Refresh fetches
 * the TXT records, picks one and hands its ranges to Store, which replaces the list that Contains
 * reads. One lock guards starting and stopping, another the list, so lookups go on while a query
 * runs. A refresh that fails leaves the previous list in place.
 */
#include "common/perimeters/hosted_perimeters.h"

#include <iostream>

#include "common/spf/record.h"
#include "platform/net/dns.h"
#include "platform/system/clock.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

constexpr DWORD kPause = 2000;
constexpr DWORD kRefreshAfter = 30000;

std::string HostedDomain() {
  const std::u16string product = sys::ProductKey();
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, product + u"\\Config");
  return text::ToUtf8(key.Text(u"PerimeterHost").value_or(u""));
}

bool IsSpf(const net::DnsRecord& record) {
  return record.type == net::DnsType::kTxt && spf::IsRecord(record.fields[0]);
}

}  // namespace

void COrvelSkywardPerimeters::Start() {
  if (HostedDomain().empty()) {
    // Called before run_lock_ is taken here, because Stop takes it too and one thread cannot lock
    // a std::mutex twice.
    Stop();
    return Write("Failed to get SPF from ", true);
  }
  const std::lock_guard hold(run_lock_);
  if (refreshing_) return;
  // Tick 0 makes the first refresh due at once, unless the tick count is still 30000 or less.
  last_refresh_ = 0;
  const DWORD timer = refreshing_.emplace().Add([this] { RefreshWhenDue(); }, 0, kPause);
  Write(text::Format("OrvelSkyward perimeters refresh thread started .... [0x%X]", timer));
}

void COrvelSkywardPerimeters::Stop() {
  const std::lock_guard hold(run_lock_);
  if (!refreshing_) return;
  stopping_.Set();  // ends a query that is under way
  refreshing_.reset();
  // Cleared for the next Start, whose queries would otherwise find themselves cancelled.
  stopping_.Reset();
  Write("OrvelSkyward perimeters refresh thread stopped");
}

bool COrvelSkywardPerimeters::Contains(std::string_view address) {
  const std::lock_guard hold(list_lock_);
  return MatchIPList(address, list_);
}

void COrvelSkywardPerimeters::RefreshWhenDue() {
  const DWORD now = sys::TickCount();
  // The unsigned difference survives a wrap of the tick count: 0x7000 - 0xFFFFF000 is 0x8000, or
  // 32768, so a refresh is due.
  if (now - last_refresh_ <= kRefreshAfter) return;
  // Set before the attempt, so that a failed one also waits the full interval before it is
  // repeated.
  last_refresh_ = now;
  Refresh();
}

void COrvelSkywardPerimeters::Refresh() {
  WriteStep("Refreshing Orvel Skyward Perimeters ...");
  const std::string domain = HostedDomain();
  const net::DnsAnswer answer = net::AskDns(domain, net::DnsType::kTxt, {.cancel = &stopping_});
  if (answer.error == net::kDnsCancelled) return;
  if (!answer.answered) std::cout << "Failed to get TEXT from " << domain << "\r\n" << std::flush;

  // Of several SPF records the last one counts.
  const auto record = std::find_if(answer.records.rbegin(), answer.records.rend(), IsSpf);
  if (record == answer.records.rend()) return Write("Failed to get SPF from " + domain, true);
  const std::vector<AddressRange> ranges = ReadIp4Ranges(record->fields[0]);
  if (ranges.empty()) return Write("Failed to get SPF from " + domain + " (No IP4 entries found)", true);
  Store(ranges);
}

void COrvelSkywardPerimeters::Store(const std::vector<AddressRange>& ranges) {
  WriteStep("Locking cache ...");
  WriteStep("Updating cache ...");
  // Filled without the lock, so that Contains waits for no more than the swap; the old entries are
  // freed after the lock is released.
  IPList list;
  for (const AddressRange& range : ranges) {
    const std::string prefix = range.prefix < 32 ? "/" + std::to_string(range.prefix) : "";
    const std::string entry = range.address + prefix;
    WriteStep(text::Format("Adding OrvelSkyward perimeter [%s/%d][%s]", range.address, range.prefix, entry));
    AddIPEntry(entry, &list);
  }
  {
    const std::lock_guard hold(list_lock_);
    list_.swap(list);
  }
  WriteStep("Updating cache ... ok");
  WriteStep("Cache unlocked");
}

void COrvelSkywardPerimeters::Write(const std::string& line, bool is_failure) const {
  log_.write(is_failure, line.ends_with("...") ? line : line + log_.line_end);
}

void COrvelSkywardPerimeters::WriteStep(const std::string& line) const {
  Write("[COrvelSkywardPerimeters::Refresh] " + line);
}
