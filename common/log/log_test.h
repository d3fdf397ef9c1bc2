// What the tests of the logs share: an installation, a clock that stands still, and the lines of a log.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "common/log/log.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace logging {

constexpr std::string_view kHeader =
    "\xEF\xBB\xBF"
    "Date,Time,Milliseconds,Log Level,Process ID,Thread ID,Event Type,Source,Description\r\n"
    "\r\n";

class LogTest : public testing::Test {
 protected:
  // A log given by its name lies in the installation's folder until a test names another.
  LogTest() {
    sys::RegKey config;
    if (!config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config")) config.DeleteValue(u"LogDir");
  }

  std::string Path(const std::string& name) const { return sys::JoinPath(installation_.folder(), name); }
  static std::string Read(const std::string& path) { return sys::ReadWholeFile(path).value_or("(no file)"); }
  static void Write(const std::string& path, std::string_view content) { sys::ReplaceFile(path, content); }

  // The descriptions of a log's entries, in their order.
  static std::vector<std::string> Entries(const std::string& path) {
    std::vector<std::string> entries;
    const std::string content = Read(path);
    constexpr std::string_view kEnd = "\"\r\n";
    for (size_t end = 0; (end = content.find(kEnd, end)) != content.npos; end += kEnd.size()) {
      const size_t start = content.rfind(",\"", end) + 2;
      entries.push_back(content.substr(start, end - start));
    }
    return entries;
  }

 private:
  testing_support::TestInstallation installation_;
};

}  // namespace logging
