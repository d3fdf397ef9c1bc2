// The mailboxes of local addresses, unless another server has them: Maildirs below mailboxes/ of the installation, each
// made with its first mail.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

#include "platform/com/interfaces.h"

namespace smtp {

PLATFORM_API std::string AllMailboxesFolder();

// Named after the address, in small letters. No two other addresses share one, and none lies elsewhere.
PLATFORM_API std::string MailboxFolder(std::string_view address);

// The addresses that have one, in small letters.
PLATFORM_API std::vector<std::string> MailboxOwners();

// Written anew when mail for new names is put off, since its party has made too many mailboxes that day.
PLATFORM_API std::string RefusedMailboxesFile();

struct MailboxFile {
  std::string name;  // plain; a second mail of that name replaces the first
  std::string head;  // text in front of the message, such as a Return-Path field
};

// Stores one mail for its recipients. Its copies are links to one file where the file system allows it, and a mailbox
// gets it once.
class PLATFORM_API MailboxCopies {
 public:
  // The caller flushes `disk` later, whose number a file's status has; 0: none.
  MailboxCopies(IStream* message, MailboxFile file, dev_t disk = 0)
      : message_(message), file_(std::move(file)), disk_(disk) {}

  // The mail is complete on the disk when it succeeds, unless the caller flushes that. It is new mail of the inbox, or
  // of a folder such as "Junk" or "Spam/Old", whose levels either slash may part.
  HRESULT Store(std::string_view address, std::string_view folder);

 private:
  bool LinkTo(const std::string& path) const;

  const com::Ptr<IStream> message_;
  const MailboxFile file_;
  const dev_t disk_;
  std::string last_copy_;
};

}  // namespace smtp
