// For tests of the scoring engine and of its callers.
#pragma once

#include <gtest/gtest.h>

#include "platform/system/installation.h"
#include "platform/testing/files.h"
#include "platform/testing/web_server.h"

namespace scoring_testing {

class EngineLog {
 public:
  // What was written since the last call.
  std::string NewText() {
    const std::vector<std::string> files = testing_support::FilesIn(sys::LogFolder(), "scoring*");
    return files.empty() ? "" : files[0].substr(std::exchange(read_, files[0].size()));
  }

 private:
  size_t read_ = 0;
};

// Rule files on a web server, published with the commands of docs/scoring.md.
class RuleServer : public testing_support::WebServer {
 public:
  std::string livefeed() const { return Url("index.txt"); }

  void PublishRules(const std::string& name, std::string_view content) const {
    constexpr char kWriteIndex[] = R"sh(
      for file in sc*.rules; do
        echo "$file $(head -n 1 $file) $(wc -c <$file) $(sha256sum <$file | cut -c 1-64)"
      done >index.txt)sh";
    Publish(name, content);
    EXPECT_EQ(std::system(("cd '" + folder() + "' &&" + kWriteIndex).c_str()), 0);
  }
};

}  // namespace scoring_testing
