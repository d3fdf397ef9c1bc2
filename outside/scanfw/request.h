// What a submission to the middle layer asks for: the action bag as plain values.
#pragma once

#include <string>
#include <vector>

#include "outside/scanfw/actions.h"

namespace scanfw {

struct Request {
  explicit Request(IPropertyBag* actions);

  bool Wants(QLS_ACTION action) const { return actions & action; }

  DWORD actions;

  // The mail. Addresses are bare.
  std::string sender;               // of the envelope; empty for the null sender
  bool all_have_mailboxes = false;  // the recipients
  std::vector<std::string> recipients;
  std::u16string subject;
  std::u16string message_id;
  std::u16string module_id;
  std::u16string block_report;

  std::u16string email_id;
  double process_time;
  LONG plugin_id;

  std::string saved_file;
  std::string mailbox_folder;

  struct Forward {
    std::vector<std::string> receivers;
    std::string sender;
    std::u16string subject;  // empty: as it is
  };
  Forward forward;

  std::string report_receiver;
  std::vector<std::string> report_recipients;  // who did not get the mail
  std::string report_template;

  std::string csv_file;
  std::u16string csv_action;  // its quotes are doubled

  std::string global_saved_file;
  Forward global_forward;
  std::string global_csv_file;
};

}  // namespace scanfw
