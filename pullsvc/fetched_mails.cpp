#include "pullsvc/fetched_mails.h"

#include <algorithm>
#include <sstream>

#include "platform/system/append_lines.h"
#include "platform/text/compare.h"
#include "platform/text/join.h"
#include "pullsvc/debug_log.h"

namespace pullsvc {

bool IsFigure(const std::string& id) {
  return std::ranges::all_of(id, text::IsDigit<char>);
}

FetchedMails::FetchedMails(std::string path) : path_(std::move(path)) {
  std::istringstream lines(sys::ReadWholeFile(path_).value_or(""));
  for (std::string id; std::getline(lines, id);) earlier_.insert(id);
}

// They counted however an id looked, also one that a server gives anew once the mailbox was emptied. A visit that was
// cut off has deleted nothing, so those are still the same mails while the server has all of them.
void FetchedMails::DropReusedIds(const std::set<std::string>& on_server) {
  const auto is_reused = [&](const std::string& id) { return IsFigure(id) && !on_server.contains(id); };
  if (std::ranges::any_of(earlier_, is_reused)) std::erase_if(earlier_, IsFigure);
}

// Older versions wrote only the server's id, without the size.
bool FetchedMails::Take(const std::string& id) {
  auto found = earlier_.find(id);
  if (found == earlier_.end()) found = earlier_.find(id.substr(0, id.rfind(", ")));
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
