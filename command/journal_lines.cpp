#include "command/journal_lines.h"

#include <cstdio>
#include <memory>

#include "platform/system/guid.h"
#include "platform/text/format.h"

namespace {

constexpr size_t kMostMails = 20;  // of one trace
constexpr size_t kIdLength = 36;

// An id has only letters, digits and dashes, so it means nothing to the shell.
std::vector<std::string> Search(const std::string& id, std::optional<long long> since) {
  const std::string command =
      text::Format("timeout 20 journalctl --quiet --no-pager --output=cat %s --grep=%s _COMM=quillon-serve 2>/dev/null",
                   since ? "--since=@" + std::to_string(*since) : "", id);
  const std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
  std::vector<std::string> lines;
  if (!output) return lines;
  char* text = nullptr;
  size_t room = 0;
  for (ssize_t size; (size = getline(&text, &room, output.get())) > 0;) {
    lines.emplace_back(text, size_t(size) - (text[size - 1] == '\n'));
  }
  std::free(text);
  return lines;
}

// The id as which the mail of this line goes on; empty when it doesn't.
std::string SuccessorIn(std::string_view line) {
  for (const std::string_view words : {": goes on as ", ": its copy for other places is "}) {
    const size_t at = line.find(words);
    if (at != line.npos) return std::string(line.substr(at + words.size(), kIdLength));
  }
  return "";
}

}  // namespace

std::vector<std::string> JournalLines(const std::string& id, std::optional<long long> since) {
  std::vector<std::string> ids = {id}, lines;
  for (size_t i = 0; i < ids.size() && i < kMostMails; ++i) {
    if (!sys::ParseGuid(std::string_view(ids[i]))) continue;
    for (const std::string& line : Search(ids[i], since)) {
      if (!line.starts_with(ids[i])) continue;  // it has its place among those of the other mail
      lines.push_back(line);
      ids.push_back(SuccessorIn(line));
    }
  }
  return lines;
}
