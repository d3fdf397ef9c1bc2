// What content modules differ in although the framework does it for them: their names, the properties by which they
// tell a hit, and the lines of their logs. Where a module says nothing, header checking's way holds.
#pragma once

#include <vector>

#include "mta/module.h"
#include "mta/properties.h"

namespace framework {

// Lines of the module's log. An empty text is not written.
using Lines = std::vector<const char16_t*>;
constexpr const char16_t* kEqualSigns =
    u"============================================================================================";
constexpr const char16_t* kDashes = u"--------------------------------------------------------------------------";
constexpr const char16_t* kShortDashes = u"-------------------------------------------------------";

// The property that tells later modules what this one found: -1 for a hit, else 0.
struct MarkForm {
  const char16_t* property = ORVEL_ASEMSGPROPS_SPAM;
  VARTYPE type = VT_I2;
  bool for_hits_only = false;
};

// The types in which a hit's numbers go to the data log. One of VT_EMPTY is not written.
struct RecordForm {
  VARTYPE plugin_id = VT_INT;
  VARTYPE reason_id = VT_UI4;
  VARTYPE reason_details = VT_INT;
  VARTYPE neutral_list_type = VT_EMPTY;
};
constexpr RecordForm kNoRecord = {VT_EMPTY, VT_EMPTY, VT_EMPTY, VT_EMPTY};

struct ModuleForm {
  const char* log_name;
  const char16_t* display_name;
  const char16_t* module_id = u"";  // under which its actions are configured
  INT plugin_id = 0;                // of the data log
  bool takes_trials = false;        // see mta/trial.h

  bool needs_mail = true;      // a message without its MIME object is an error
  DWORD result = kModuleStop;  // of a hit
  MarkForm mark = {};
  RecordForm record = {};

  // These get the display name and the version.
  Lines start = {kEqualSigns, u">> Init [%s version: %s]"};
  Lines started = {u"<< Init"};
  Lines end = {u">> UnInit Context", u"Unloading %s module ...", u"<< UnInit Context", kEqualSigns};
  Lines ended = {};  // when the module's own objects are gone
  const char16_t* database = u"Initializing db configuration...";
  const char16_t* registry = u"Initializing registry configuration...";

  Lines message = {};
  const char16_t* message_id = u">> Init Message [%s]";
  const char16_t* no_message_id = u">> Init Message";
  const char16_t* refreshed = u"Context Refreshed: Yes";
  const char16_t* not_refreshed = u"Context Refreshed: No";
  const char16_t* message_ready = u"<< Init Message";
  const char16_t* processing = u">> Process Message";
  const char16_t* processed = u"<< Process Message";

  const char16_t* hit = u"Setting actions data ...";
  const char16_t* informing = u"Spam detected, Stopping ASE Chain [%d]...";  // gets the result
  const char16_t* block_report = u"Setting block report to: '%s'";
};

// The other lines in use: dashes in place of equal signs, and words of their own for the steps of a message. Lines that
// the form names itself stay.
ModuleForm WithDashes(ModuleForm form);

}  // namespace framework
