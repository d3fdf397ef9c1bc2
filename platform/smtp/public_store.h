// The public folders: one Maildir, public/ of the installation, which an IMAP server shares with the users. That server
// adds, renames and removes files at any time. Whatever fails raises a _com_error.
//
// A folder's URL is one of these two, and behind it "/" and a name in URL text for each level:
//
//   http://HOST/public                                 HOST is one of this machine's two names
//   file://./backofficestorage/DOMAIN/public folders
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/interfaces.h"
#include "platform/system/local_socket.h"

namespace smtp {

PLATFORM_API std::string PublicStoreFolder();
// Makes public/, for the installation's account and group, unless it is there. The result is its path.
PLATFORM_API std::string MakePublicStore();

// Unless it is there. It takes the mode and the group of public/.
PLATFORM_API void CreatePublicFolder(std::string_view url);

// A mail that was opened. It can be read also when its file has moved or gone. Its lines end in CR LF, as over IMAP.
class PLATFORM_API PublicItem {
 public:
  explicit PublicItem(sys::Socket file) : file_(std::move(file)) {}

  std::string Header() const;  // some megabytes at most
  com::Ptr<IStream> Content() const;

 private:
  sys::Socket file_;
};

class PLATFORM_API PublicFolder {
 public:
  explicit PublicFolder(std::string_view url);

  // The names of its mails, which stay the same when their flags change.
  std::vector<std::string> ListItems();
  // Nothing for one that is gone, or marked as deleted.
  std::optional<PublicItem> OpenItem(const std::string& item);
  // False for one that is gone. The move is on the disk once both folders were flushed.
  bool MoveItem(const std::string& item, const PublicFolder& destination, const std::string& new_name);
  void Flush() const;

 private:
  struct Place {
    int part;  // the descriptor of new/ or of cur/
    std::string file;
  };

  void FindPlaces();

  sys::Socket new_;
  sys::Socket cur_;
  std::map<std::string, Place> places_;  // where the items were seen last
};

}  // namespace smtp
