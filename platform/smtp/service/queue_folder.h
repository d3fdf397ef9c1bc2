// The folder of the queue: the files of all mails that wait. One service at a time works in it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/smtp/events.h"
#include "platform/smtp/service/mail.h"

namespace smtp {

struct FoundMail {
  std::string id;
  text::FileTime written = 0;
  std::vector<std::string> other_files = {};  // beside the first
};

class QueueFolder {
 public:
  // Makes the folder. Throws a std::runtime_error that names the process when another one has it.
  explicit QueueFolder(std::string path);

  const std::string& path() const { return path_; }

  // For the start, before new mail comes: the names of all mails, the oldest first. What a killed process has left of
  // others is removed.
  std::vector<FoundMail> FindMails() const;
  // One of them, before anybody works on it. A mail that cannot be read moves into the folder "damaged".
  std::optional<QueuedMail> Take(const FoundMail& found, const Journal& journal, const Networks& own_networks) const;

 private:
  bool PutAside(const FoundMail& mail) const;

  const std::string path_;
  sys::File lock_;  // held as long as this process works here
};

}  // namespace smtp
