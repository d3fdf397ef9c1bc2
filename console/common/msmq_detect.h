// Whether a list server would find its message queue. Only an installation that has been given the library mqprobe can
// hear a no: the suite itself hands list mail over in a folder.
#pragma once

#include <string_view>

namespace console {

class CMSMQDetect {
 public:
  bool Load(std::u16string_view folder);
  bool IsInstalled() const;
  void Unload() { probe_ = nullptr; }

 private:
  int (*probe_)() = nullptr;
};

}  // namespace console
