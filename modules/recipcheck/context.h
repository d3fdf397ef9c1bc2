// The recipient check as one engine has it: its settings, and its own way to the directory.
#pragma once

#include <set>

#include "common/log/component_log.h"
#include "modules/framework/string_section.h"
#include "modules/recipcheck/known_users.h"
#include "mta/local_domains.h"

namespace recipcheck {

struct Settings {
  bool is_enabled = false;
  LONG threshold = 1;
  bool has_mail_server = false;  // another one, which says who exists
  std::u16string test_file;      // whose words take the place of every mail's recipients
};

class CRecipientCheckContext {
 public:
  CRecipientCheckContext();

  // Settings that cannot be read are no failure: they are asked for again.
  HRESULT InitContext(const VARIANT* channels);
  void UninitContext();
  // What cannot be read stays as it was, and the context is not current until a later call has read it.
  HRESULT RefreshContext(const VARIANT* channels);
  bool is_current() const { return is_current_; }

  const logging::ComponentLog& log() const { return log_; }
  const framework::StringSection& strings() const { return strings_; }
  const Settings& settings() const { return settings_; }
  const KnownUsers& users() const { return *users_; }  // once it is current
  LocalDomains& local_domains() { return local_domains_; }
  bool IsMailingList(const text::Address& address) const;  // or one of its addresses for commands

 private:
  HRESULT LoadSettings(const com::Ptr<_Connection>& configuration);
  void LoadMailingLists(const com::Ptr<_Connection>& configuration);
  void ReadTestFileName();

  const logging::ComponentLog log_{"ase_dirharvest", "ase_dirharvest", 6'553'600};
  framework::StringSection strings_;
  bool is_current_ = false;
  Settings settings_;
  LocalDomains local_domains_;
  std::set<text::Address> mailing_lists_;
  std::optional<KnownUsers> users_;
};

}  // namespace recipcheck
