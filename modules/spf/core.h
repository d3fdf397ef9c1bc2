// What the administrator has chosen for SPF, applied to a mail: whether it is judged, and which results make it spam.
#pragma once

#include "modules/spf/settings.h"

namespace spf {

class CSPFCore {
 public:
  explicit CSPFCore(const Log& log) : log_(log) {}

  HRESULT LoadSettings(const com::Ptr<_Connection>& database);
  bool has_settings() const { return has_settings_; }
  const CSPFSettings& settings() const { return settings_; }

  bool IsExcluded(const Query& query) const;
  bool IsVerdict(Result result) const;  // whether the rejection level acts on it

  // An entry is an address, "@" and a domain, or a local part.
  static bool MatchAddress(const text::Address& recipient, std::string_view entry);

 private:
  void LoadMxLimit();
  bool IsIpExcluded(const std::string& ip) const;
  bool AreRecipientsExcluded(const std::vector<text::Address>& recipients) const;

  const Log& log_;
  CSPFSettings settings_;
  bool has_settings_ = false;
};

}  // namespace spf
