// The folder of the queue: the files of all mails that wait. One service at a time works in it.
#pragma once

#include <string>
#include <vector>

#include "platform/smtp/events.h"
#include "platform/smtp/service/mail.h"

namespace smtp {

class QueueFolder {
 public:
  // Makes the folder. Throws a std::runtime_error that names the process when another one has it.
  explicit QueueFolder(std::string path);

  const std::string& path() const { return path_; }

  // For the start: all mails, the oldest first. What a killed process left half-written is removed; a mail
  // that cannot be read moves into the folder "damaged".
  std::vector<QueuedMail> TakeStock(const Journal& journal, const Networks& own_networks) const;

 private:
  void PutAside(const std::string& id) const;

  const std::string path_;
  sys::File lock_;  // held as long as this process works here
};

}  // namespace smtp
