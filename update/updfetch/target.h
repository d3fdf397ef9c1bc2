// The files of one download on this machine. What comes from a server is written beside its place, and moved there when
// it has proved whole. What fails throws a Failure.
#pragma once

#include <optional>

#include "platform/text/date.h"
#include "update/updfetch/source.h"

namespace zipfile {
class Error;
}

namespace updfetch {

class Target {
 public:
  // `size_limit` is for all that an archive unpacks to.
  Target(DownloadStateContext& context, const std::string& path, ULONGLONG size_limit);

  // Fetches the version file, and compares its stamp with that of the local one.
  bool IsOutdated(Source& source);
  // Fetches the file, tests it if its name is an archive's, and puts it in place.
  void Replace(Source& source);
  void Unpack();
  // Comes last: from then on the update counts as taken.
  void KeepVersion();

 private:
  using Fetch = void (Source::*)(const net::Client::Take&);

  void Receive(Source& source, Fetch fetch, const std::string& path);
  std::optional<text::FileTime> ReadVersionFile(const std::string& path) const;
  bool TestArchive(const std::string& path);
  void EmptyUnpackFolder();
  void Move(const std::string& from, const std::string& to) const;
  void Explain(const zipfile::Error& error) const;

  DownloadStateContext& context_;
  const ULONGLONG size_limit_;
  const std::string path_;
  const std::string version_file_;
  const std::string unpack_folder_;
};

}  // namespace updfetch
