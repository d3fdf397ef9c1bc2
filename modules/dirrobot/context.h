// The robot as one engine has it: its settings, its log and the texts of its replies.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "common/log/component_log.h"
#include "modules/dirrobot/guesses.h"
#include "modules/framework/string_section.h"
#include "platform/ado/ado.h"
#include "platform/text/address.h"

namespace dirrobot {

enum Right : DWORD {
  kMayBlock = 1,
  kMayAddKeywords = 2,
  kMayTrain = 4,
  kMayAllow = 8,
  kAllRights = 15,
};

struct TokenFiles {
  std::u16string spam;
  std::u16string ham;
};

struct Settings {
  text::Address address;  // nobody: no mail is for the robot
  bool is_disabled = true;
  LONG security_level = 1;  // above 0 rights come from the allowance list, else everybody has all
  bool needs_password = true;
  std::u16string password;                         // its stored form
  std::map<std::u16string, DWORD> allowance_list;  // rights by the identifier of a user or a group
  std::optional<TokenFiles> token_files;           // without them training does nothing
};

class CContext {
 public:
  // At the start and at each refresh. After a failure the settings are those of before, and are not current.
  HRESULT Init(const VARIANT* channels);
  bool is_current() const { return is_current_; }

  const logging::ComponentLog& log() const { return log_; }
  const framework::StringSection& strings() const { return strings_; }
  const Settings& settings() const { return settings_; }
  Guesses& guesses() const { return guesses_; }

 private:
  Settings ReadSettings(const com::Ptr<_Connection>& configuration, const VARIANT* channels) const;
  text::Address ReadAddress(_Recordset& config, const VARIANT* channels) const;
  std::u16string ReadPassword(_Recordset& config, const com::Ptr<_Connection>& configuration) const;
  void ReadAllowanceList(_Recordset& users, Settings* settings) const;

  const logging::ComponentLog log_{"dirrobot", "QL_dirrobot", 2'621'440};
  framework::StringSection strings_;
  Settings settings_;
  mutable Guesses guesses_;  // settings that are read anew give no further ones
  bool is_current_ = false;
};

}  // namespace dirrobot
