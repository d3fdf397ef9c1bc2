// What the administrator chose for each module: the rows of the table `actions`.
#pragma once

#include <map>
#include <string>

#include "platform/ado/ado.h"

struct ActionConfig {
  DWORD actions = 0;  // bits of QLS_ACTION
  std::u16string save_folder;
  std::u16string mailbox_folder;
  std::u16string csv_file;
  std::u16string forward_address;
  std::u16string report_template;  // a path
  std::u16string tag;
  bool is_tag_last = false;       // behind the subject
  bool is_tag_in_fields = false;  // in header fields of its own, and the subject stays
};

// By the modules' ids, whose case counts.
using ActionConfigs = std::map<std::u16string, ActionConfig>;

// The row of all modules together.
constexpr char16_t kGlobalActions[] = u"global";

ActionConfig ReadActionConfig(_Recordset& row);
