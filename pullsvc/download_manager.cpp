#include "pullsvc/download_manager.h"

#include <list>
#include <system_error>

#include "platform/com/activation.h"
#include "platform/system/threads.h"
#include "pullsvc/debug_log.h"
#include "pullsvc/lookups.h"

namespace pullsvc {
namespace {

constexpr DWORD kDefaultSimDownloads = 5;
constexpr DWORD kMostSimDownloads = 99;
constexpr char kRule[] = "= = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = = =";

DWORD ReadSimDownloads(const CScheme& scheme) {
  const DWORD count = scheme.ServiceKey().Number(u"SimDownloads").value_or(0);
  return count == 0 || count > kMostSimDownloads ? kDefaultSimDownloads : count;
}

// The stop ends every session, so this wait needs no look at it.
void JoinOne(std::list<sys::Thread>* sessions) {
  std::vector<sys::Waitable*> ends;
  for (sys::Thread& session : *sessions) ends.push_back(&session);
  sessions->erase(std::next(sessions->begin(), *sys::WaitForAny(ends)));
}

}  // namespace

CDownloadManager::CDownloadManager(ServiceContext& service)
    : service_(service), connection_(service), m_dSimDownloads(ReadSimDownloads(service.scheme)) {}

void CDownloadManager::Run() {
  if (!service_.configuration.pop_enabled || sys::WaitFor(service_.stop, 0)) return;
  DebugLogF(kInDebugMode, "Number of sim downloads: %d", m_dSimDownloads);
  if (!RefreshLocalAddresses()) return;
  if (!connection_.Open()) return DebugLog(kInDebugMode, "CDownloadManager::Run - could not open connection");
  const size_t count = service_.configuration.mailboxes.size();
  DebugLogF(kInDebugMode, "Mailbox count=%d", int(count));
  memories_.resize(count);
  VisitMailboxes({*domains_, administrator_});
  if (count > 0) connection_.Close();
}

void CDownloadManager::Stop() {
  const FunctionTrace trace("CDownloadManager::Stop");
  service_.stop.Set();
}

// Without the domains every address in a header would count as local.
bool CDownloadManager::RefreshLocalAddresses() {
  if (std::optional<LocalDomains> domains = CVirtualSMTP::GetLocalDomains()) domains_ = std::move(domains);
  if (!domains_) {
    DebugLog(kAlways, "CDownloadManager::Run: the local domains are not known; nothing is downloaded in this round");
    return false;
  }
  const std::optional<std::string> administrator = GetQLAdministrator();
  if (administrator) administrator_ = *administrator;
  if (!administrator || administrator->empty()) {
    DebugLog(kAlways, "CDownloadManager::Run: error occured while reading Quillon admin from db");
  }
  return true;
}

void CDownloadManager::VisitMailboxes(const LocalAddresses& local) {
  DebugLog(kInDebugMode, kRule);
  DebugLog(kInDebugMode, "Start Loop All Entries");
  const std::vector<Mailbox>& mailboxes = service_.configuration.mailboxes;
  std::list<sys::Thread> sessions;
  for (size_t next = 0; next < mailboxes.size(); ++next) {
    DebugLogF(kInDebugMode, "currentDown = %d", int(sessions.size()));
    DebugLogF(kInDebugMode, "m_dSimDownloads = %d", m_dSimDownloads);
    DebugLogF(kInDebugMode, "m_dNextProcDownload = %d", int(next));
    if (sessions.size() == m_dSimDownloads) JoinOne(&sessions);
    if (sys::WaitFor(service_.stop, 0)) break;
    try {
      sessions.emplace_back([this, next, &local] { ConnectionThread(next, local); });
    } catch (const std::system_error& error) {
      DebugLogF(kAlways, "CDownloadManager::Run: no thread for mailbox %s: %s", mailboxes[next].Name(), error.what());
    }
  }
  DebugLog(kInDebugMode, "Stop Loop All Entries");
  DebugLog(kInDebugMode, kRule);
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
