/*
 * Works the console from code and reads back the effects. Nodes are found by path in a frame built
 * on first use, and sheets are opened from the selected node. Results are read from the
 * configuration database, list controls, the registry and the log. Stored reads through a
 * connection opened in the constructor, apart from the one the console uses, so it does not depend
 * on what the pages hold.
 */
#include "console/testing/console_driver.h"

#include <sstream>

#include "console/common/config_database.h"
#include "console/framework/component_data.h"
#include "outside/relayproxy/relayproxy.h"
#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"

namespace console {
namespace {

com::Ptr<_Connection> Connect(ado::Options options = {}) {
  return ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase), std::move(options));
}

}  // namespace

ConsoleDriver::ConsoleDriver() : config_(Connect()) {}

ConsoleDriver::~ConsoleDriver() = default;

ui::Frame& ConsoleDriver::frame() {
  if (!frame_) frame_.emplace(NewComponentData());
  return *frame_;
}

void ConsoleDriver::Select(const std::string& path) {
  const std::u16string names = text::FromUtf8(path);
  if (const ui::TreeItem* item = frame().Find(names)) return frame().Select(*item);
  // What is not in the tree may be a row in its parent's pane: for "A/B", A is selected and the
  // first row with B in its first cell is taken. Without a slash, both substr calls give the whole
  // name, which was not found above, so it ends in the exception.
  const size_t last = names.rfind('/');
  if (const ui::TreeItem* folder = frame().Find(names.substr(0, last))) {
    frame().Select(*folder);
    const std::vector<ui::Pane::Row>& rows = frame().pane().rows;
    for (size_t i = 0; i < rows.size(); ++i)
      if (rows[i].cells[0] == names.substr(last + 1)) return frame().SelectRow(i);
  }
  throw std::out_of_range("There is no node " + path);
}

ui::Sheet& ConsoleDriver::OpenSheet(const std::string& path) {
  Select(path);
  frame().Do(MMC_VERB_PROPERTIES);
  if (!frame().sheet()) throw std::out_of_range(path + " has no sheet");
  return *frame().sheet();
}

std::vector<std::string> ConsoleDriver::Stored(std::u16string_view query,
                                               const std::vector<std::u16string>& columns) const {
  std::vector<std::string> rows;
  for (const com::Ptr<_Recordset> records = config_->Execute(query); !records->Eof(); records->MoveNext()) {
    std::u16string row;
    for (const std::u16string& column : columns) row += u"|" + records->Field(column).Text();
    // Each value was added with a bar in front, so "|a|b" becomes "a|b". At least one column is
    // required, since substr(1) throws on an empty string.
    rows.push_back(text::ToUtf8(row.substr(1)));
  }
  return rows;
}

// Joins the cells with bars as Stored does, so the two results can be compared directly.
std::vector<std::string> ConsoleDriver::Shown(const ui::ListControl& list, int columns) {
  std::vector<std::string> rows(list.size());
  for (size_t i = 0; i < rows.size(); ++i)
    for (int column = 0; column < columns; ++column)
      rows[i] += (column ? "|" : "") + text::ToUtf8(list.text(i, column));
  return rows;
}

DWORD ConsoleDriver::Refreshes() {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + relayproxy::kRefreshKey);
  // A counter that is not there reads as 0. The number means something only when compared with an
  // earlier reading.
  return key.Number(relayproxy::kRefreshCounter).value_or(0);
}

std::vector<std::string> ConsoleDriver::ErrorLines() {
  std::vector<std::string> lines;
  // A log that cannot be read gives no lines, just like one without errors.
  std::istringstream log(sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), "cfgconsole.txt")).value_or(""));
  for (std::string line; std::getline(log, line);)
    if (line.find("\"error") != line.npos) lines.push_back(line);
  return lines;
}

std::unique_ptr<ado::Transaction> ConsoleDriver::LockDatabase() {
  // The console must exist before its connection is replaced below. The new one has a timeout of 1
  // ms, so its commands give up quickly instead of waiting for the lock. The transaction runs on
  // yet another connection and belongs to the caller, who ends it by letting go of it.
  frame();
  g_spConfigConnection = Connect({.command_timeout = std::chrono::milliseconds(1)});
  return std::make_unique<ado::Transaction>(Connect());
}

}  // namespace console
