// Runs the plug-in on a file and tells what came out of it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "contentservers/tnefsplit/tnefsplit.h"
#include "platform/testing/installation.h"

namespace outlook {

struct Request {
  LONG kind = PACKITEM_TYPE_TNEF;
  LONG byte_limit = 50 << 20;
  LONG file_limit = 1000;
  bool stop_on_corruption = false;
  bool reads_on = false;
};

struct Child {
  std::u16string name;
  std::u16string content_type;
  std::u16string content_id;
  std::u16string path;
  LONG kind = 0;
  std::optional<bool> hidden;
  std::optional<LONG> flags;
  std::string data;
};

struct Unpacked {
  LONG status = -1;
  std::u16string status_text;
  std::optional<LONG> raw_error;
  com::Ptr<IPackedFile> root;
  std::vector<Child> children;

  std::u16string Text(PackedFileProperty id) const;  // "" when there is none
  std::optional<LONG> Number(PackedFileProperty id) const;
};

// An installation of its own, with the plug-in in it and `temp/` for its files.
class PluginInstallation {
 public:
  PluginInstallation();

  std::string temp_folder() const;  // of the plug-in
  com::Ptr<IUnpackingPlugin2> NewPlugin() const;

 private:
  const testing_support::TestInstallation installation_;
};

com::Ptr<IPackedFile> NewItem(const com::Ptr<IStream>& data, const Request& request);

// With `keep_data` off the children's content is not read.
Unpacked Unpack(IUnpackingPlugin& plugin, const com::Ptr<IStream>& data, const Request& request = {},
                bool keep_data = true);
Unpacked Unpack(IUnpackingPlugin& plugin, std::string_view data, const Request& request = {});

}  // namespace outlook
