// The log that all functions of a library share. It is open from the first line on.
//
//   inline const logging::ComponentLog& Log() {
//     static constexpr char kName[] = "tokengen";
//     return logging::LibraryLog<kName>();
//   }
#pragma once

#include "common/log/component_log.h"
#include "platform/system/per_installation.h"

namespace logging {

template <const char* kName>
const ComponentLog& LibraryLog() {
  struct Named : ComponentLog {
    Named() : ComponentLog(kName) {}
  };
  static sys::PerInstallation<Named> log;
  return *log;
}

}  // namespace logging
