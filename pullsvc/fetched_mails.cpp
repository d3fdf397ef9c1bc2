#include "pullsvc/fetched_mails.h"

#include <sstream>

#include "platform/system/append_lines.h"
#include "platform/text/join.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {

FetchedMails::FetchedMails(std::string path) : path_(std::move(path)) {
  std::istringstream lines(sys::ReadWholeFile(path_).value_or(""));
  for (std::string id; std::getline(lines, id);) earlier_.insert(id);
}

bool FetchedMails::Take(const std::string& id) {
  const auto found = earlier_.find(id);
  if (found == earlier_.end()) return false;
  earlier_.erase(found);
  return true;
}

void FetchedMails::Add(const std::string& id) const {
  if (sys::AppendLines(path_, id + "\n")) return;
  DebugLogF(kAlways, "FetchedMails::Add: %s cannot be written; after a crash, mail may come twice", path_);
}

void FetchedMails::EndVisit(const std::vector<std::string>& remaining, bool has_met_all) {
  if (has_met_all) earlier_.clear();
  earlier_.insert(remaining.begin(), remaining.end());
  if (earlier_.empty()) {
    sys::DeleteFile(path_);
  } else if (!sys::ReplaceFile(path_, text::Join(earlier_, "\n") + "\n")) {
    DebugLogF(kAlways, "FetchedMails::EndVisit: %s cannot be written; after a crash, mail may come twice", path_);
  }
}

}  // namespace pullsvc
