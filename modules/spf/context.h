// The SPF module as one engine knows it.
#pragma once

#include "common/wildcards/wildcards.h"
#include "modules/spf/core.h"

namespace spf {

struct Reason {
  LONG id;  // for the data log
  std::u16string block_report;
};

class CSPFContext {
 public:
  CSPFContext() { log_.Info("SPF plug-in logging system started"); }

  HRESULT InitContext(const VARIANT* channels);
  // A locked database is no failure: the old settings hold, or none, and the refresh is to be repeated.
  HRESULT RefreshContext(const VARIANT* channels);
  bool needs_refresh() const { return needs_refresh_; }

  const Log& log() const { return log_; }
  CSPFCore& core() { return core_; }
  const Reason& ReasonOf(Result verdict) const { return reasons_.at(verdict); }
  bool IsSenderExcluded(const text::Address& sender) const { return sender_patterns_.IsMatch(sender.text()); }
  // Puts the values that the registry has for trying the module out in the place of the mail's.
  void ApplyTestValues(Query* query) const;

 private:
  bool LoadReasons();
  HRESULT ReadSettings(const com::Ptr<_Connection>& database);
  HRESULT LoadGateways(const com::Ptr<_Connection>& database) const;
  void LoadSenderPatterns(const com::Ptr<_Connection>& database);
  void LoadTestValues();

  const Log log_;
  CSPFCore core_{log_};
  std::map<Result, Reason> reasons_;
  CPatternMatcher sender_patterns_;
  Query test_values_;  // once read, they stay
  bool needs_refresh_ = false;
};

}  // namespace spf
