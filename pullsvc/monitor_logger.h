// What the service tells the administrator: texts of the string table m_pullsvc, in the monitor's log. Any thread
// writes to it.
#pragma once

#include <string>

#include "outside/scanfw/strings.h"
#include "pullsvc/down_conf.h"
#include "pullsvc/scheme.h"

namespace pullsvc {

// The folder of the monitor's files.
std::string MonitorFolder(const CScheme& scheme);

class CPOP3DownLogger {
 public:
  // The configuration has the switches.
  CPOP3DownLogger(const CScheme& scheme, const CDownConf& configuration);
  ~CPOP3DownLogger();
  CPOP3DownLogger(const CPOP3DownLogger&) = delete;
  CPOP3DownLogger& operator=(const CPOP3DownLogger&) = delete;

  bool has_texts() const { return texts_ != nullptr; }

  // The text of an id, with the values in it.
  template <class... T>
  std::u16string Text(const char16_t* id, const T&... values) const {
    return text::Format(LoadLogText(id), values...);
  }

  void Log(const std::u16string& text) const;
  template <class... T>
  void LogPop(const char16_t* id, const T&... values) const {
    if (configuration_.log_pop) Log(Text(id, values...));
  }
  template <class... T>
  void LogDialup(const char16_t* id, const T&... values) const {
    if (configuration_.log_dialup) Log(Text(id, values...));
  }

 private:
  std::u16string LoadLogText(const char16_t* id) const;

  const CDownConf& configuration_;
  StringTable* texts_ = nullptr;
};

}  // namespace pullsvc
