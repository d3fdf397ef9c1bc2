#include "platform/smtp/service/known_recipients.h"

#include "platform/system/clock.h"

namespace smtp {
namespace {

constexpr char kUnknown[] = "550 5.1.1 The address is unknown here";
constexpr char kBusy[] = "451 4.4.5 The mail server is busy, try again later";

}  // namespace

void RecentNames::ForgetOld() {
  const DWORD age = sys::TickCount() - start_;
  if (age < period_ && names_.size() < kMost) return;
  older_.clear();
  if (age < 2 * period_) older_.swap(names_);
  names_.clear();
  start_ = sys::TickCount();
}

bool RecentNames::Has(const std::string& name) {
  ForgetOld();
  return names_.contains(name) || older_.contains(name);
}

void RecentNames::Add(const std::string& name) {
  ForgetOld();
  names_.insert(name);
}

KnownRecipients::KnownRecipients(const ServiceSettings& settings, HasUser has_user, Journal journal)
    : has_user_(std::move(has_user)) {
  if (!settings.mail_server.empty()) mail_server_.emplace(settings.mail_server, std::move(journal));
}

std::optional<KnownRecipients::Verdict> KnownRecipients::Recall(const std::string& sender,
                                                                const std::string& recipient) {
  if (!mail_server_ && !has_user_) return Verdict{.is_answered = false};
  const std::lock_guard hold(lock_);
  if (unknown_.Has(recipient)) return Verdict{kUnknown};
  if (mail_server_ && IsOddSender(sender)) return std::nullopt;
  if (known_.Has(recipient)) return Verdict{};
  return std::nullopt;
}

KnownRecipients::Verdict KnownRecipients::Ask(const std::string& sender, const std::string& recipient,
                                              const std::string& stranger) {
  std::optional<Answer> answer = Answer{Answer::kNone, ""};
  if (mail_server_) answer = mail_server_->Ask(sender, recipient, stranger);
  if (answer && answer->kind == Answer::kTaken) return Remember(recipient, true);
  if (answer && answer->kind == Answer::kRefused) {
    return IsAboutName(*answer) ? Remember(recipient, false) : Verdict{answer->text};
  }
  // Who has just been entered counts at once.
  if (const std::optional<bool> is_known = has_user_ ? has_user_(recipient) : std::nullopt) {
    return *is_known ? Remember(recipient, true) : Verdict{kUnknown};
  }
  if (!answer && !stranger.empty()) return {kBusy};
  return {.is_answered = answer && answer->kind == Answer::kLater};
}

KnownRecipients::Verdict KnownRecipients::Remember(const std::string& recipient, bool is_known) {
  const std::lock_guard hold(lock_);
  (is_known ? known_ : unknown_).Add(recipient);
  return {is_known ? "" : kUnknown};
}

void KnownRecipients::Stop() {
  if (mail_server_) mail_server_->Stop();
}

}  // namespace smtp
