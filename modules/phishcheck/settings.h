// What the administrator has chosen for the anti-phishing checks.
#pragma once

#include <set>
#include <string>

#include "modules/framework/module_context.h"

namespace phishcheck {

struct Settings {
  // A failure is an exception; what was not read until then keeps its value.
  void Load(framework::CModuleContext& context);

  bool is_enabled = false;
  bool checks_keywords = false;
  bool checks_blocklist = false;
  std::string blocklist_path;
  std::string key_string;             // with which the list was made
  std::set<std::u16string> keywords;  // A to Z in small letters
};

}  // namespace phishcheck
