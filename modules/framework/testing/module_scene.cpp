/*
 * Builds an installation with a second content module and its database, and follows what modules
 * do through their logs. The constructor links the library and adds the settings table to a copy
 * of the configuration database. NewLines remembers in read_ how far each log was read, and
 * RefreshModules moves the test clock and sends messages until a refresh shows in the engine's
 * script.
 */
#include "modules/framework/testing/module_scene.h"

#include <filesystem>

#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace framework_testing {

ModuleScene::ModuleScene() {
  std::filesystem::create_symlink(OTHER_MODULE, sys::JoinPath(folder(), "other_module.so"));
  std::filesystem::copy_file(sys::JoinPath(folder(), "config.mdb"), sys::JoinPath(folder(), "other_module.mdb"));
  Execute("other_module.mdb", u"CREATE TABLE settings (is_on LONG, word TEXT(20) COLLATE NOCASE)");
  Execute("other_module.mdb", u"INSERT INTO settings VALUES (1, 'cheap')");
  LogAll();
}

// A row is: date, time, ..., "warning","source","text".
std::vector<std::string> ModuleScene::NewLines(const std::string& log_name) {
  const std::string log = sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), log_name + ".orvel_log.txt")).value_or("");
  const std::string separator = "\",\"";
  const std::string before_text = separator + log_name + separator;
  std::vector<std::string> lines;
  size_t& at = read_[log_name];
  // The variable at refers to the entry in read_, so the position outlives the call. A last line
  // without its line end is left for the next call.
  for (size_t end; (end = log.find("\r\n", at)) != log.npos; at = end + 2) {
    const std::string_view row = std::string_view(log).substr(at, end - at);
    const size_t text = row.find(before_text);
    if (text == row.npos) {
      if (row.find(separator) != row.npos) lines.push_back("of another module: " + std::string(row));
      continue;
    }
    // In ...,"warning","m","text" the word lies between the separator before it and before_text,
    // whose position is text. Padding around the word is trimmed.
    const size_t type = row.rfind(separator, text - 1) + separator.size();
    const std::string_view word = text::Trim(row.substr(type, text - type));
    const std::string prefix = word == "info" ? "" : std::string(word) + ": ";
    lines.push_back(prefix + std::string(row.substr(text + before_text.size())));
    lines.back().pop_back();  // the closing quote
  }
  return lines;
}

void ModuleScene::RefreshModules(const mta_testing::TestEngine& engine) {
  constexpr DWORD kPeriod = 10'000;
  Refresh();
  clock_.Sleep(kPeriod);
  std::vector<std::string>& calls = engine.script().calls;
  // Goes on until the first call noted for a message is a refresh. front() needs one, so each
  // message has to reach a scripted module.
  do {
    calls.clear();
    mta_testing::TestMessage(engine, {.text = "Message-ID: <1@example.com>\r\n\r\n"}).Process();
  } while (!calls.front().ends_with("refresh"));
}

com::Ptr<_Connection> ModuleScene::Connect(const std::string& database) const {
  return ado::OpenFile(sys::JoinPath(folder(), database));
}

void ModuleScene::Execute(const std::string& database, std::u16string_view statement) const {
  Connect(database)->Execute(statement);
}

}  // namespace framework_testing
