// The two tests of one message: the reputation of the server that sent it, and then the score of its first bytes.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "modules/framework/message_wrapper.h"
#include "modules/framework/module_logger.h"
#include "outside/scoring/scoring.h"

namespace scorvane {

// The commands with which the mail came, as the engine takes them. Empty when one is missing.
std::string BuildSmtpEnvelope(framework::CMessageWrapper& message);

// For a mail that is longer than what is scored.
scoring::WholeMail WholeMailOf(const com::Ptr<IMimeMessage>& mail, IPropertyBag* bag);

class Judgement {
 public:
  Judgement(const framework::CModuleLogger& log, const Scorvane& engine, framework::CMessageWrapper& message);

  // As much of the stream is scored as fits into the buffer. What cannot be scored is not spam.
  bool IsSpam(ScorvaneMsg& scored, IStream* stream, std::span<char> buffer);
  const std::u16string& block_report() const { return block_report_; }  // empty when the reputation was enough

 private:
  bool HasBadReputation() const;
  std::optional<unsigned> ScoreMessage(ScorvaneMsg& scored, IStream* stream, std::span<char> buffer);
  void TellOrigin(ScorvaneMsg& scored) const;
  unsigned GetSpamThreshold() const;

  const framework::CModuleLogger& log_;
  const Scorvane& engine_;
  framework::CMessageWrapper& message_;
  std::string address_;  // this and the next are empty when they are not known
  std::string helo_domain_;
  std::u16string block_report_;
};

}  // namespace scorvane
