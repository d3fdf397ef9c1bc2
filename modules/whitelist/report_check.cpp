// Bounces and out-of-office replies: welcome when the mail that they return went to somebody who is, or else when they
// come from the postmaster of such a one.
#include "modules/whitelist/domain_whitelist.h"

namespace whitelist {
namespace {

constexpr size_t kManyRecipients = 10;  // of which the log has only the number

// Lines of the log about one of a report's two senders.
struct SenderLines {
  const char16_t* address;
  const char16_t* domain;
  const char16_t* no_domain;
};
constexpr SenderLines kOfEnvelope = {u"(NDRCheck-post) Postmaster: %s", u"(NDRCheck-post) Postmaster domain: %s",
                                     u"(NDRCheck-post) -- Failed to get postmaster domain from SMTP"};
constexpr SenderLines kOfHeader = {u"(NDRCheck-post) NDR MIME From: %s", u"(NDRCheck-post) NDR Mime From domain: %s",
                                   u"(NDRCheck-post) -- Failed to get domain from NDR's MIME From"};

}  // namespace

ReportOutcome CDomainWhitelist::CheckReport() {
  LogInfo(*this, u"(NDRCheck) NDR / Out-of-Office message detected");
  ReportOutcome outcome = kReportUnknown;
  if (const com::Ptr<IMimeEntity> embedded = message().EmbeddedMessage()) {
    LogInfo(*this, u"(NDRCheck) Embedded message found, processing ...");
    if (CheckEmbeddedMessage(embedded.get())) {
      outcome = kReportOfWelcomeRecipient;
    } else {
      LogInfo(*this, u"(NDRCheck) Embedded message not whitelisted, processing postmaster ...");
    }
  } else {
    LogInfo(*this, u"(NDRCheck) Embedded message not found, processing postmaster ...");
  }
  if (outcome == kReportUnknown && CheckPostmaster()) outcome = kReportOfWelcomePostmaster;
  LogInfo(*this, u"(NDRCheck) Check complete ...");
  return outcome;
}

// Those to whom the returned mail went are tested as senders: the report speaks for them.
bool CDomainWhitelist::CheckEmbeddedMessage(IMimeEntity* embedded) {
  framework::CMessageWrapper returned;
  returned.SetMimeMessage(embedded);
  const std::vector<text::Address> recipients = returned.MimeRecipients();
  if (recipients.empty()) return false;

  if (is_enabled_) {
    if (recipients.size() >= kManyRecipients) {
      LogInfo(*this, u"(NDRCheck-embd) MIME Recipients in embedded message [%d]", recipients.size());
    } else {
      for (const auto& one : recipients) LogInfo(*this, u"(NDRCheck-embd) Adding MIME Recipient [%s]", one.text());
    }
    if (CheckAddresses(recipients, lists::kMimeFrom)) return true;
  }
  if (!is_auto_allow_enabled_) return false;
  const bool is_known = auto_allow_.HasAnyOf(recipients, u"(NDRCheck-embd) AWLDB SQL Query: %s");
  LogInfo(*this, is_known ? u"(NDRCheck-embd) Embedded mime from address found in AWL ..."
                          : u"(NDRCheck-embd) MIME address(es) not found in AWL table ...");
  return is_known;
}

bool CDomainWhitelist::CheckPostmaster() {
  std::vector<text::Address> postmasters;
  const auto take = [&](const text::Address& sender, const SenderLines& lines) {
    LogInfo(*this, lines.address, sender.text());
    const text::Domain domain = sender.domain();
    domain.empty() ? LogWarning(*this, lines.no_domain) : LogInfo(*this, lines.domain, domain.text());
    if (!domain.empty()) postmasters.push_back(sender);
    return domain;
  };
  const text::Domain of_envelope = take(lists::SenderOf(message()), kOfEnvelope);
  const text::Domain of_header = take(lists::MimeSenderOf(message()), kOfHeader);
  if (postmasters.empty()) {
    LogWarning(*this, u"(NDRCheck-post) Postmaster check won't execute");
    return false;
  }
  const bool is_welcome = (is_enabled_ && CheckAddresses(postmasters, kAllTypes)) ||
                          (is_auto_allow_enabled_ && CheckPostmasterDomains(of_envelope, of_header));
  if (is_welcome) LogInfo(*this, u"(NDRCheck-post) Message whitelisted via postmaster check ");
  return is_welcome;
}

// Each look-up reads the whole table, so the same domain is not asked for twice.
bool CDomainWhitelist::CheckPostmasterDomains(const text::Domain& of_envelope, const text::Domain& of_header) {
  LogInfo(*this, u"Checking domains against autoallow ...");
  const bool knows_first = auto_allow_.HasAnyIn(of_envelope);
  if (knows_first) LogInfo(*this, u"(NDRCheck-post) Postmaster domain (%s) is in AWL ...", of_envelope.text());
  const bool knows_second = of_header == of_envelope ? knows_first : auto_allow_.HasAnyIn(of_header);
  if (knows_second) LogInfo(*this, u"(NDRCheck-post) NDR MIME From domain (%s) is in AWL ...", of_header.text());
  return knows_first || knows_second;
}

}  // namespace whitelist
