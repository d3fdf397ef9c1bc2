// The enabled rules with their exclusions, as they stood in the database at one time.
#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>

#include "common/wildcards/wildcards.h"
#include "modules/disclaimer/log.h"
#include "platform/ado/ado.h"

namespace disclaimer {

enum Position : LONG { kTop = 1, kBottom = 2 };  // a rule with another one adds nothing

// What is done when a body's charset cannot hold the disclaimer. Any other number is kSwitchToUtf8.
enum EncodingSetting : LONG {
  kNoConversion = 0,
  kSwitchToUtf8 = 1,
  kHtmlReferences = 2,  // only for HTML
};

constexpr std::u16string_view kManagerTag = u"[ad_manager]";

struct Rule {
  struct Form {
    std::u16string disclaimer;  // with its tags; lines end with CR LF
    EncodingSetting encoding;
  };

  LONG id;
  std::u16string object_id;
  Position position;
  Form text;
  Form html;
  std::unordered_set<std::u16string> exclusions = {};  // of users, groups, domains and addresses: each an EntryKey

  bool Excludes(std::u16string_view object) const { return exclusions.contains(EntryKey(object)); }
};

class Rules {
 public:
  // A failure of the database is raised as a _com_error. A damaged row is logged and left out.
  Rules(const com::Ptr<_Connection>& connection, const Log& log);

  bool empty() const { return by_entity_.empty(); }
  bool name_managers() const;  // whether any disclaimer has the tag for the sender's manager
  // The first rule of a user, a group or a domain; null without one.
  const Rule* Find(std::u16string_view entity) const;

 private:
  void ReadExclusions(const com::Ptr<_Connection>& connection, const Log& log);

  std::unordered_map<std::u16string, Rule> by_entity_;  // by EntryKey
};

}  // namespace disclaimer
