// Own addresses that are seen to exist, since the mail server behind has taken mail for them. They are remembered for
// eight weeks, also after a restart, in a file of the installation that any process may ask.
//
// A catch-all address takes mail for any name that strangers make up, so there is room for a million: each further one
// takes the place of one that has got no mail for longer. Nothing is flushed. Whoever is forgotten is asked for again.
#pragma once

#include <array>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "platform/system/file.h"

namespace smtp {

// For any thread.
class PLATFORM_API SeenRecipients {
 public:
  SeenRecipients();  // of this installation

  // Both are the SMTP service's. The server has taken a mail for that recipient, which a stranger has sent or not:
  void Note(std::string_view address, bool is_strangers);
  // or has refused it for the recipient's sake; maybe since nobody has the address.
  void NoteRefusal(std::string_view address, bool is_unknown);

  bool Has(std::string_view address) const;
  // Whether it takes strangers' mail, too, as far as one of them has tried. A list may be for insiders.
  bool IsOpenToAll(std::string_view address) const;

 private:
  struct Entry;
  struct Slot;

  bool Open(bool makes_file) const;
  std::optional<Slot> Find(std::string_view address, bool makes_file) const;

  const std::string path_;
  mutable std::mutex lock_;  // guards all below
  mutable sys::File file_;
  mutable std::array<ULONGLONG, 2> key_ = {};  // a secret of the file, so that nobody can aim at another's place in it
};

}  // namespace smtp
