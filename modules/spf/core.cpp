/*
 * Keeps the SPF settings and answers from them whether a mail is exempt and whether a result
 * counts against it. LoadSettings comes first, taking the database's values and then the
 * registry's limit for mail exchangers. The exemptions are by sending address or by recipients,
 * and each works only when its own switch is on.
 */
#include "modules/spf/core.h"

#include "common/ipaddress/ipv4.h"
#include "platform/system/registry.h"

namespace spf {
namespace {

constexpr DWORD kHighestMxLimit = 20;

}  // namespace

HRESULT CSPFCore::LoadSettings(const com::Ptr<_Connection>& database) {
  const HRESULT result = settings_.LoadMain(database, log_);
  if (FAILED(result)) return result;
  LoadMxLimit();
  // Nothing resets this, so it stays true when a later load fails.
  has_settings_ = true;
  return result;
}

// A limit stays when its value is removed.
void CSPFCore::LoadMxLimit() {
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config") != ERROR_SUCCESS) {
    return log_.Error("CSPFCore::Failed to load Orvel Quillon registry");
  }
  const std::optional<DWORD> limit = key.Number(u"spf_mx_override");
  if (!limit) return log_.Info("CSPFCore::MX Record limit override not found ...");
  log_.Info("CSPFCore::Setting SPF MX record limit override to [%d]", *limit);
  // A value of 30 becomes 20 and is logged as an error; 7 is taken as it is.
  const DWORD most = std::min(*limit, kHighestMxLimit);
  settings_.lookups.most_exchangers = most;
  if (most == *limit) return log_.Info("CSPFCore::Setting SPF MX record limit override to [%d] ... ok", *limit);
  log_.Error("CSPFCore::Setting SPF MX record limit override failed, using the maximum of %d queries", most);
}

bool CSPFCore::IsExcluded(const Query& query) const {
  // An exempt address settles it, and the recipients are then not looked at.
  return IsIpExcluded(query.ip) || AreRecipientsExcluded(query.recipients);
}

bool CSPFCore::IsVerdict(Result result) const {
  // Each level takes in the one before it, and a level outside 1 to 3 acts on nothing.
  switch (settings_.rejection_level) {
    case 1:
      return result == Result::kFail;
    case 2:
      return result == Result::kFail || result == Result::kSoftFail;
    case 3:
      // This includes mail from domains without a record. A temporary error stays out, as it says
      // nothing about the sender.
      return result != Result::kPass && result != Result::kTempError;
    default:
      return false;
  }
}

bool CSPFCore::IsIpExcluded(const std::string& ip) const {
  if (!settings_.excludes_ips) return false;
  log_.Info("IP Whitelist enabled");
  const std::optional<IPv4Bytes> ipv4 = ReadIPv4(ip);
  const auto [a, b, c, d] = ipv4.value_or(IPv4Bytes());
  // IPv4 is compared in plain dotted form, whatever the spelling it came in; another address is
  // compared as it stands.
  if (!MatchIPList(ipv4 ? text::Format("%d.%d.%d.%d", a, b, c, d) : ip, settings_.excluded_ips)) return false;
  log_.Info("IP address %s excluded", ip);
  return true;
}

bool CSPFCore::AreRecipientsExcluded(const std::vector<text::Address>& recipients) const {
  if (!settings_.excludes_addresses) return false;
  log_.Info("Recip Whitelist enabled");
  const size_t excluded = std::ranges::count_if(recipients, [&](const text::Address& recipient) {
    return std::ranges::any_of(settings_.excluded_recipients, std::bind_front(MatchAddress, std::cref(recipient)));
  });
  // Also covers a mail without recipients, for which the comparison below would be 0 == 0 and
  // exempt it.
  if (excluded == 0) return false;
  log_.Info("%s recipients excluded (%ld)", excluded == recipients.size() ? "All" : "Some", excluded);
  // One recipient who is not exempt is enough to have the mail judged: two out of three are logged
  // as "Some" and give false.
  return excluded == recipients.size();
}

}  // namespace spf
