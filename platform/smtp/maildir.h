// Naming and making the folders of a Maildir, for the mailboxes and the public store.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace smtp {

// Folders below a Maildir stand beside each other: a folder's name is made of one of these for each level. IMAP servers
// read it.
std::string MaildirLevel(std::string_view name);

// Gives a folder that an older version has made with another name, in UTF-8, the one that IMAP servers read, or moves
// its mail into the folder that has it.
PLATFORM_API void RenameForReaders(const std::string& maildir, const std::string& folder);

struct FolderRights {
  mode_t mode;
  gid_t group;
};

// Makes what is missing of the folder and its three parts; without `rights` for the owner alone. A failure sets
// sys::LastError.
bool MakeMaildir(const std::string& folder, const std::optional<FolderRights>& rights = {});

}  // namespace smtp
