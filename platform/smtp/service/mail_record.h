// What the queue knows of a mail besides its content, and the text in which it is kept.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/smtp/service/properties.h"

namespace smtp {

struct Recipient {
  Properties properties;
  bool is_done = false;         // delivered, or the sender knows that it cannot be
  bool is_for_handler = false;  // nobody gets it under this address: a handler takes it, or it fails
  std::string failure;          // why it cannot be delivered, as long as the sender doesn't know
  std::string last_answer;      // why it still waits, for people

  std::string Address() const { return properties.Text(kRecipient); }
};

struct MailRecord {
  std::string content;          // name of the file with the mail itself
  bool is_submitted = false;    // the event at its submission is over
  ULONGLONG seconds_tried = 0;  // the time that it has waited for its attempts
  std::string mailbox_folder;   // for local recipients, in place of their inbox
  Properties properties;
  std::vector<Recipient> recipients;
};

// Lines of plain text, which people can read. Nothing when a text isn't a whole record.
std::string WriteMailRecord(const MailRecord& record);
std::optional<MailRecord> ReadMailRecord(std::string_view text);

}  // namespace smtp
