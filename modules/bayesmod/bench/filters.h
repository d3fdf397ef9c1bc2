// The two filters that are compared. Each begins with an empty memory in a folder, and reads whole mails from files.
#pragma once

#include <string>
#include <vector>

namespace bayes_bench {

using Paths = std::vector<std::string>;

struct Answer {
  bool is_spam;
  double score;  // the higher, the more like spam
};

struct Filter {
  const char* name;
  void (*learn)(const std::string& folder, const Paths& spam, const Paths& good);
  std::vector<Answer> (*judge)(const std::string& folder, const Paths& mails);
};

extern const Filter kOurs;
extern const Filter kBogofilter;

}  // namespace bayes_bench
