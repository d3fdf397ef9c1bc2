// The score of one mail, and its reasons.
#include "outside/scoring/engine.h"
#include "outside/scoring/words.h"
#include "platform/text/format.h"

using namespace scoring;

namespace {

// Only an envelope that begins with the word HELO has one: a first line "HELO mail.example.com"
// gives "mail.example.com".
std::string_view HeloDomainOf(std::string_view envelope) {
  return TakeWord(&envelope) == "HELO" ? TakeUntil(&envelope, "\n") : "";
}

}  // namespace

// A match made ahead, with all that it depended on, so that computeScore can tell whether it still
// holds.
struct ScorvaneMsg::Prepared {
  std::string mail;
  std::string envelope;
  // Keeps alive the rules that matched points to, even after a reload.
  std::shared_ptr<const LoadedRules> rules;
  std::vector<const Rule*> matched;
};

int ScorvaneMsg::setSmtpEnvelope(std::string_view envelope) {
  envelope_ = envelope;
  return kSuccess;
}

int ScorvaneMsg::setSmtpIPaddr(std::string_view address) {
  address_ = address;
  return kSuccess;
}

void ScorvaneMsg::prepareScore(std::string_view mail) {
  const auto now = engine_.Current();
  if (!now->rules || !now->settings.enable_rules) return;
  com::Guard([&] {  // computeScore meets the same failure, and tells of it
    const Places places = engine_.reader.Read(mail, envelope_, whole_);
    prepared_ = std::make_shared<Prepared>(std::string(mail), envelope_, now->rules, now->rules->set.Match(places));
    return S_OK;
  });
}

int ScorvaneMsg::computeScore(const char* mail, size_t size, unsigned* score) {
  // Cleared before anything can fail, so that a failed call leaves no reasons from an earlier
  // mail.
  summary_.clear();
  explanation_.clear();
  if (!score || (!mail && size > 0)) return kInvalidArgument;
  *score = 0;
  return engine_.Guard("computeScore", [&] {
    const auto now = engine_.Current();
    if (!now->rules) throw Failure(kInvalidArgument, "The engine is not initialized");
    const Settings& settings = now->settings;
    // An approved server ends it here with a score of 0; no rule is matched.
    if (MatchIPList(address_, settings.approved_addresses) ||
        settings.approved_domains.Contains(HeloDomainOf(envelope_))) {
      summary_ = "The sending server is approved";
      return kSuccess;
    }
    std::vector<const Rule*> matched;
    if (settings.enable_rules) {
      const std::string_view text(mail, size);
      // Rules are compared by pointer: a reload that reads files makes a new set, and the prepared
      // match no longer counts. The mail, likely the longest to compare, comes last.
      const bool is_prepared =
          prepared_ && prepared_->rules == now->rules && prepared_->envelope == envelope_ && prepared_->mail == text;
      matched = is_prepared ? prepared_->matched : now->rules->set.Match(engine_.reader.Read(text, envelope_, whole_));
    }

    // The summary tells the sum itself, and only the score is clamped: weights of 30 and -50 give
    // -20 points and a score of 0.
    const LONGLONG points = PointsOf(matched);
    for (const Rule* rule : matched) {
      explanation_ += text::Format("%s%s\t(%d)", explanation_.empty() ? "" : "\n", rule->name, rule->weight);
    }
    *score = unsigned(std::clamp<LONGLONG>(points, 0, kHighestScore));
    summary_ = text::Format("Rules matched: %d, points: %I64d", matched.size(), points);
    for (const Rule* rule : matched) summary_ += ", " + rule->name;
    return kSuccess;
  });
}

int ScorvaneMsg::getExtraInfo(std::string_view key, char* buffer, size_t* length) const {
  if (key == "scoring_summary") return CopyOut(summary_, buffer, length);
  if (key == "scoring_explanation") return CopyOut(explanation_, buffer, length);
  return kInvalidKey;
}
