// Bounces and out-of-office replies. A bounce is welcome when the mail that it returns went to somebody who is, and an
// automatic reply when its sender is. Whoever is in the administrator's list may send both.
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

ReportOutcome CDomainWhitelist::CheckReport(IPropertyBag* bag) {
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
  const bool is_reply = !message().IsDeliveryStatusReport();
  if (outcome == kReportUnknown && is_reply && is_auto_allow_enabled_ && CheckAutoAllow(bag))
    outcome = kReportOfWelcomePostmaster;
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
    if (CheckAddresses(recipients, lists::kMimeFrom, true)) return true;
  }
  if (!is_auto_allow_enabled_ || !MayAnswerUser(returned)) return false;
  const bool is_known = auto_allow_.HasAnyOf(recipients, u"(NDRCheck-embd) AWLDB SQL Query: %s");
  LogInfo(*this, is_known ? u"(NDRCheck-embd) Embedded mime from address found in AWL ..."
                          : u"(NDRCheck-embd) MIME address(es) not found in AWL table ...");
  return is_known;
}

// Whoever makes up a bounce can let it return a mail to a thousand guessed names, one of which is learnt.
bool CDomainWhitelist::MayAnswerUser(framework::CMessageWrapper& returned) {
  const auto is_from_user = [&] {
    if (!own_domains_.are_current()) own_domains_.Read(db_config().Query(u"SELECT entry FROM %s", u"domain_list"));
    return own_domains_.Has(returned.MimeFrom()->domain());
  };
  const bool may_answer = message().IsDeliveryStatusReport() && lists::SenderOf(message()).empty() &&
                          returned.MimeRecipients().size() < kManyRecipients && is_from_user();
  if (!may_answer) LogInfo(*this, u"(NDRCheck-embd) The embedded message is none that an own user has sent to few");
  return may_answer;
}

bool CDomainWhitelist::CheckPostmaster() {
  std::vector<text::Address> postmasters;
  const auto take = [&](const text::Address& sender, const SenderLines& lines) {
    LogInfo(*this, lines.address, sender.text());
    const text::Domain domain = sender.domain();
    domain.empty() ? LogWarning(*this, lines.no_domain) : LogInfo(*this, lines.domain, domain.text());
    if (!domain.empty()) postmasters.push_back(sender);
  };
  take(lists::SenderOf(message()), kOfEnvelope);
  take(lists::MimeSenderOf(message()), kOfHeader);
  if (postmasters.empty()) {
    LogWarning(*this, u"(NDRCheck-post) Postmaster check won't execute");
    return false;
  }
  const bool is_welcome = is_enabled_ && CheckAddresses(postmasters, kAllTypes, true);
  if (is_welcome) LogInfo(*this, u"(NDRCheck-post) Message whitelisted via postmaster check ");
  return is_welcome;
}

}  // namespace whitelist
