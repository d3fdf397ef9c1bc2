#include "pullsvc/download_manager.h"

#include <algorithm>
#include <system_error>

#include "platform/com/activation.h"
#include "pullsvc/debug_log.h"
#include "pullsvc/lookups.h"

namespace pullsvc {
namespace {

constexpr DWORD kDefaultSimDownloads = 5;
constexpr DWORD kMostSimDownloads = 99;
constexpr DWORD kLookPeriod = 1000;
constexpr char kRule[] = "= = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = =";

DWORD ReadSimDownloads(const CScheme& scheme) {
  const DWORD count = scheme.ServiceKey().Number(u"SimDownloads").value_or(0);
  return count == 0 || count > kMostSimDownloads ? kDefaultSimDownloads : count;
}

}  // namespace

CDownloadManager::CDownloadManager(ServiceContext& service)
    : service_(service),
      connection_(service),
      m_dSimDownloads(ReadSimDownloads(service.scheme)),
      longest_visit_(LongestVisit(service.scheme)) {}

void CDownloadManager::Run() {
  BeginRound();
  while (!visits_.empty() && !AttendVisits(kLookPeriod)) continue;
  if (!visits_.empty()) EndVisits();
}

void CDownloadManager::BeginRound() {
  if (!service_.configuration.pop_enabled || sys::WaitFor(service_.stop, 0)) return;
  DebugLogF(kInDebugMode, "Number of sim downloads: %d", m_dSimDownloads);
  if (!RefreshLocalAddresses()) return;
  if (!connection_.Open()) {
    waiting_.clear();  // their turn would come outside the allowed hours
    return DebugLog(kInDebugMode, "CDownloadManager::Run - could not open connection");
  }
  const size_t count = service_.configuration.mailboxes.size();
  DebugLogF(kInDebugMode, "Mailbox count=%d", int(count));
  for (size_t mailbox = memories_.size(); mailbox < count; ++mailbox) {
    memories_.emplace_back(service_.configuration, service_.configuration.mailboxes[mailbox]);
  }
  for (size_t mailbox = 0; mailbox < count; ++mailbox) {
    if (std::ranges::count(waiting_, mailbox) == 0) waiting_.push_back(mailbox);
  }
  StartVisits();
}

bool CDownloadManager::AttendVisits(DWORD milliseconds) {
  std::vector<sys::Waitable*> ends = {&service_.stop};
  for (Visit& visit : visits_) ends.push_back(&visit.thread);
  const std::optional<size_t> end = sys::WaitForAny(ends, milliseconds);
  if (end == 0u) return true;
  if (end) {
    visits_.erase(std::next(visits_.begin(), *end - 1));
    if (visits_.empty() && waiting_.empty()) connection_.Close();
  }
  StartVisits();
  return false;
}

void CDownloadManager::Stop() {
  const FunctionTrace trace("CDownloadManager::Stop");
  service_.stop.Set();
}

void CDownloadManager::EndVisits() {
  waiting_.clear();
  visits_.clear();
  connection_.Close();
}

// Without the domains every address in a header would count as local.
bool CDownloadManager::RefreshLocalAddresses() {
  std::optional<LocalDomains> domains = CVirtualSMTP::GetLocalDomains();
  if (!domains && !local_) {
    DebugLog(kAlways, "CDownloadManager::Run: the local domains are not known; nothing is downloaded in this round");
    return false;
  }
  const std::optional<std::string> administrator = GetQLAdministrator();
  if (!administrator || administrator->empty()) {
    DebugLog(kAlways, "CDownloadManager::Run: error occured while reading Quillon admin from db");
  }
  local_ =
      std::make_shared<LocalAddresses>(domains ? std::move(*domains) : local_->domains,
                                       administrator || !local_ ? administrator.value_or("") : local_->administrator);
  return true;
}

// A visit that a single slow mail keeps beyond its time has given up its place.
size_t CDownloadManager::TakenPlaces() const {
  const auto now = std::chrono::steady_clock::now();
  return size_t(std::ranges::count_if(visits_, [&](const Visit& visit) { return now - visit.start < longest_visit_; }));
}

void CDownloadManager::StartVisits() {
  if (waiting_.empty()) return;
  DebugLog(kInDebugMode, kRule);
  DebugLog(kInDebugMode, "Start Loop All Entries");
  for (auto next = waiting_.begin(); next != waiting_.end() && TakenPlaces() < m_dSimDownloads;) {
    if (std::ranges::count(visits_, *next, &Visit::mailbox) == 0) {
      StartVisit(*next);
      next = waiting_.erase(next);
    } else {
      ++next;
    }
  }
  DebugLog(kInDebugMode, "Stop Loop All Entries");
  DebugLog(kInDebugMode, kRule);
}

void CDownloadManager::StartVisit(size_t mailbox) {
  DebugLogF(kInDebugMode, "currentDown = %d", int(visits_.size()));
  DebugLogF(kInDebugMode, "m_dSimDownloads = %d", m_dSimDownloads);
  DebugLogF(kInDebugMode, "m_dNextProcDownload = %d", int(mailbox));
  try {
    visits_.emplace_back(mailbox, [this, mailbox, local = local_] { ConnectionThread(mailbox, *local); });
  } catch (const std::system_error& error) {
    DebugLogF(kAlways, "CDownloadManager::Run: no thread for mailbox %s: %s",
              service_.configuration.mailboxes[mailbox].Name(), error.what());
  }
}

void CDownloadManager::ConnectionThread(size_t index, const LocalAddresses& local) {
  const Mailbox& mailbox = service_.configuration.mailboxes[index];
  CoInitializeEx(nullptr, COINIT_MULTITHREADED);
  try {
    CMailConnection(service_, mailbox, local, memories_[index]).Run();
    DebugLogF(kInDebugMode, "ConnectionThread - ConnectionThread: after mc.Run(); mailbox %s", mailbox.Name());
  } catch (...) {
    LogException("DWORD WINAPI ConnectionThread(LPVOID p_pMailbox)");
  }
  CoUninitialize();
}

}  // namespace pullsvc
