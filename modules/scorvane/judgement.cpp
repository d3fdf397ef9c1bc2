/*
 * Decides in two steps whether one message is spam: the engine is asked about the reputation of
 * the connecting address and the HELO domain, and if neither reaches the threshold, the start of
 * the mail is scored. The constructor gathers address and domain beforehand, and what it cannot
 * get stays empty. The block report comes from the scoring step alone, so a verdict by reputation
 * leaves it empty. An engine call that fails is logged and does not make the mail spam.
 */
#include "modules/scorvane/judgement.h"

#include <charconv>

#include "modules/framework/guard.h"
#include "modules/scorvane/shared/sdk.h"
#include "mta/worksheet.h"
#include "platform/text/convert.h"

namespace scorvane {
namespace {

using framework::Guard;

constexpr char16_t kFunction[] = u"CModuleContext::ProcessMessage";
constexpr size_t kLongestReport = 512;  // no further line is begun behind it

std::string Narrow(const std::u16string* text) {
  return text ? text::ToUtf8(*text) : "";
}

// A status that CheckStatus reports counts as no answer, so the caller picks the substitute. The
// text ends at the first zero byte of the array.
template <size_t kSize>
std::optional<std::string> ExtraInfo(const ScorvaneMsg& scored, std::string_view key) {
  char info[kSize] = "";
  size_t length = kSize;
  return CheckStatus(scored.getExtraInfo(key, info, &length)) ? std::nullopt : std::optional<std::string>(info);
}

std::u16string BuildBlockReport(const ScorvaneMsg& scored) {
  const std::optional<std::string> explanation = ExtraInfo<4096>(scored, "scoring_explanation");
  if (!explanation) return u"Message was found to be spam";
  std::u16string lines = text::FromUtf8(*explanation);
  // A line break at index 511 ends a line just inside the limit. Searching from 512 would then let
  // in one more line, so the cut is made at 512 and the kept break turns into a closing comma.
  // Otherwise the cut is at the first break from 512 on, which leaves the line that crosses the
  // limit whole; without such a break everything stays.
  const bool is_full_at_comma = lines.size() >= kLongestReport && lines[kLongestReport - 1] == '\n';
  lines = lines.substr(0, is_full_at_comma ? kLongestReport : lines.find('\n', kLongestReport));
  std::ranges::replace(lines, '\n', ',');
  std::ranges::replace(lines, '\t', ' ');
  return u"Message was found to be spam: " + lines;
}

}  // namespace

std::string BuildSmtpEnvelope(framework::CMessageWrapper& message) {
  const std::vector<text::Address>& recipients = message.SmtpRecipients();
  const text::Address* const sender = message.SmtpSender();
  const std::string helo_domain = Narrow(message.HeloDomain());
  if (helo_domain.empty() || !sender || recipients.empty()) return "";
  // A null sender means that none is known and gives no envelope, while an empty one is the sender
  // of a bounce and is written as <>. Lines are parted by CRLF, with none after the last
  // recipient.
  std::string envelope = "HELO " + helo_domain + "\r\nMAIL FROM: " + (sender->empty() ? "<>" : sender->utf8());
  for (const text::Address& recipient : recipients) envelope += "\r\nRCPT TO: " + recipient.utf8();
  return envelope;
}

scoring::WholeMail WholeMailOf(const com::Ptr<IMimeMessage>& mail, IPropertyBag* bag) {
  if (!mail) return {};
  Worksheet* const sheet = Worksheet::In(bag).get();  // it lives as long as the bag
  return {mail.As<IMimeEntity>(), ShownTexts(mail.get(), sheet), sheet};
}

Judgement::Judgement(const framework::CModuleLogger& log, const Scorvane& engine, framework::CMessageWrapper& message)
    : log_(log), engine_(engine), message_(message) {
  try {
    address_ = Narrow(message_.ConnectingIP());
  } catch (const framework::HResultException& error) {  // no error: mail from the pickup folder has none
    log_.WriteWarningF(u"[%s:%d] '%s' [HR: 0x%08lX]", error.function(), error.line(), error.text(), error.code());
  }
  // Guarded apart from the address, so that failing to read one does not cost the other.
  Guard(log_, kFunction, [&] { helo_domain_ = Narrow(message_.HeloDomain()); });
}

bool Judgement::IsSpam(ScorvaneMsg& scored, IStream* stream, std::span<char> buffer) {
  // The score is not computed after a bad reputation. A failed scoring gives an empty optional,
  // which compares as less than any number, so it is not spam even at a threshold of 0.
  return HasBadReputation() || ScoreMessage(scored, stream, buffer) >= GetSpamThreshold();
}

bool Judgement::HasBadReputation() const {
  // Both values are required, although each check uses just one: a mail without a connecting
  // address does not have its domain checked either.
  if (address_.empty() || helo_domain_.empty()) {
    log_.WriteInfoF(u"(IPRep) IP reputation did not execute (invalid parameters [%S] [%S])", address_, helo_domain_);
    return false;
  }
  for (const auto& [check, ask, name] : {std::tuple(u"IPcheck", &Scorvane::getReputeIP, &address_),
                                         std::tuple(u"DOMAINcheck", &Scorvane::getReputeDomain, &helo_domain_)}) {
    log_.WriteInfoF(u"(IPRep) Executing %s ...", check);
    unsigned score = 0;
    // A failed check ends the whole reputation step, so the domain is not asked after a failed
    // address check. The mail then goes on to be scored.
    if (const int status = (engine_.*ask)(*name, &score); CheckStatus(status)) {
      log_.WriteWarningF(u"(IPRep) %s failed [%s]", check, StatusText(status));
      return false;
    }
    const unsigned threshold = GetSpamThreshold();
    log_.WriteInfoF(u"(IPRep) [0x%X] %s succeeded [Score: %d, Threshold: %d]", &engine_, check, score, threshold);
    if (score >= threshold) return true;
  }
  log_.WriteInfoF(u"(IPRep) IP reputation did not determine if msg is spam");
  return false;
}

std::optional<unsigned> Judgement::ScoreMessage(ScorvaneMsg& scored, IStream* stream, std::span<char> buffer) {
  TellOrigin(scored);
  if (FAILED(stream->Seek(0, STREAM_SEEK_SET, nullptr))) {
    log_.WriteWarningF(u"(Score) [0x%X] Failed to reset Stream position to start ...", &engine_);
  }
  log_.WriteInfoF(u"(Score) [0x%X] Trying to read [%d] bytes of message", &engine_, buffer.size());
  ULONG size = 0;
  com::Check(stream->Read(buffer.data(), ULONG(buffer.size()), &size));
  log_.WriteInfoF(u"(Score) [0x%X] # bytes read: %d", &engine_, size);
  // The buffer may hold just the start of the mail, so the engine also gets the parsed mail, and
  // it must have it before computeScore.
  scored.setWholeMail(WholeMailOf(message_.MimeMessage<IMimeMessage>(), message_.bag()));

  unsigned score = 0;
  if (const int status = scored.computeScore(buffer.data(), size, &score); CheckStatus(status)) {
    log_.WriteErrorF(u"(Score) [0x%X] Score computaton failed with error: [%s]", &engine_, StatusText(status));
    return std::nullopt;
  }
  log_.WriteInfoF(u"(Score) [0x%X] Message scanned [score: %d]", &engine_, score);
  log_.WriteInfoF(u"(Score) [0x%X] %S", &engine_, ExtraInfo<2048>(scored, "scoring_summary").value_or(""));
  if (score >= GetSpamThreshold()) block_report_ = BuildBlockReport(scored);
  return score;
}

void Judgement::TellOrigin(ScorvaneMsg& scored) const {
  std::string envelope;
  // An exception here leaves the envelope empty, and the mail is scored without it.
  Guard(log_, kFunction, [&] { envelope = BuildSmtpEnvelope(message_); });
  if (envelope.empty()) {
    log_.WriteWarningF(u"(Score) [0x%X] Smtp Envelop: [not set]", &engine_);
  } else {
    log_.WriteInfoF(u"(Score) [0x%X] Smtp Envelop: [%S]", &engine_, envelope);
    scored.setSmtpEnvelope(envelope);
  }
  log_.WriteInfoF(u"(Score) [0x%X] Connecting IP: [%S]", &engine_, address_.empty() ? "not set" : address_);
  if (!address_.empty()) scored.setSmtpIPaddr(address_);
}

unsigned Judgement::GetSpamThreshold() const {
  const std::string value = GetOption(engine_, "spam_threshold").value_or("");
  unsigned threshold = scoring::kDefaultThreshold;
  // The number is left as it was when the option is missing, does not begin with a digit or is too
  // large, so the default then holds. Text behind the digits is ignored: "85x" gives 85.
  std::from_chars(value.data(), value.data() + value.size(), threshold);
  return threshold;
}

}  // namespace scorvane
