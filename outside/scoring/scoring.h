// The scoring engine: weighs a mail against rules, and fetches newer rules. Link the static library "scoring".
// docs/scoring.md tells what rules and options mean.
//
//   Scorvane engine(folder_of_rules);
//   engine.setOption("approved_ip_list", "192.0.2.0/24");
//   engine.initialize();
//   ScorvaneMsg message(engine);
//   message.computeScore(mail.data(), mail.size(), &score);
//
// Texts are UTF-8. Calls answer with a status, and the log "scoring" has the reason for a failure. Any number of
// threads may use an engine; engines share nothing.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "mta/shown_texts.h"
#include "platform/system/wait.h"

namespace scoring {

enum Status : int {
  kSuccess = 0,
  kInvalidArgument = 1001,
  kInvalidKey = 1002,
  kInvalidValue = 1003,
  kBufferTooSmall = 1004,
  kNotEnoughMemory = 1005,
  kInvalidFolder = 1008,
  kNoRules = 1009,
  kNotRetrieved = 10011,
  kNetworkError = 10016,
  kBadRules = 10017,
  kUpToDate = 10018,
};

constexpr int kLastRuleFile = 100;   // they are numbered from 1
constexpr size_t kVersionSize = 50;  // of a rule file's version, with its final zero
constexpr unsigned kHighestScore = 100;
constexpr unsigned kDefaultThreshold = 90;

struct Engine;

struct WholeMail {
  com::Ptr<IMimeEntity> mail;  // null for none
  std::vector<ShownText> texts;
  Worksheet* sheet = nullptr;  // which may know the texts already
};

// What an administrator has to mend before all his options and rules count, in a line each. `options` has names and
// values. With a mistake in a rule file no engine works.
std::vector<std::string> FindFaults(const std::string& folder, const std::map<std::string, std::string>& options);

}  // namespace scoring

// Where a call takes a buffer, `*length` is its size and becomes the length of the text. With kBufferTooSmall the
// buffer holds the text's beginning.
class Scorvane {
 public:
  explicit Scorvane(std::string_view folder);
  ~Scorvane();

  int getVersion(char* buffer, size_t* length) const;

  // Options take effect with initialize, reloadOptions and reloadRules.
  int setOption(std::string_view name, std::string_view value);
  int getOption(std::string_view name, char* buffer, size_t* length) const;

  // Loads the folder's rule files and the administrator's. With kNoRules the folder has none, yet the engine works.
  int initialize();
  // When these fail, the engine goes on as it was.
  int reloadOptions();
  int reloadRules(std::string_view folder);
  // The buffer has kVersionSize bytes at least. The text is empty when no file of that number is loaded.
  int getRuleVersion(int number, char* buffer) const;

  // Brings the folder's rule files up to date from the address "livefeed": all of them or none. The result is kSuccess,
  // kUpToDate, kNetworkError, kBadRules for files that have come whole and do not load, or kNotRetrieved, which is also
  // that of a call ended by a signal of `abort`.
  int retrieveRules(std::string_view folder, sys::Waitable* abort = nullptr);

  int getReputeIP(std::string_view address, unsigned* score) const;
  int getReputeDomain(std::string_view domain, unsigned* score) const;

 private:
  friend class ScorvaneMsg;
  const std::unique_ptr<scoring::Engine> engine_;
};

// One mail. The engine has to outlive it.
class ScorvaneMsg {
 public:
  explicit ScorvaneMsg(const Scorvane& engine) : engine_(*engine.engine_) {}

  // The commands HELO, MAIL FROM and RCPT TO, a line each.
  int setSmtpEnvelope(std::string_view envelope);
  int setSmtpIPaddr(std::string_view address);
  // The mail, if it was parsed already. It is read in place of what the next two get, which may be its beginning only.
  void setWholeMail(scoring::WholeMail mail) { whole_ = std::move(mail); }

  // The mail may be cut anywhere.
  int computeScore(const char* mail, size_t size, unsigned* score);
  // Does most of that work in advance, and silently. It counts if mail, envelope and rules are then still the same.
  void prepareScore(std::string_view mail);
  // Of the last score: "scoring_summary" is one line; "scoring_explanation" has one for each rule that matched, the
  // heaviest first, with its name, a tab and its weight in brackets.
  int getExtraInfo(std::string_view key, char* buffer, size_t* length) const;

 private:
  struct Prepared;

  const scoring::Engine& engine_;
  std::shared_ptr<const Prepared> prepared_;
  scoring::WholeMail whole_;
  std::string envelope_;
  std::string address_;
  std::string summary_;
  std::string explanation_;
};
