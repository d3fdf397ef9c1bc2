// The console of the current installation as a person has it, without a screen: with all nodes, and with the pages that
// the program links. What is asked for and is not there is an exception that names it.
#pragma once

#include <optional>

#include "platform/ado/ado.h"
#include "platform/ui/frame/frame.h"
#include "platform/ui/sheet.h"
#include "platform/ui/testing/scripted_host.h"
#include "platform/ui/user.h"

namespace console {

class ConsoleDriver {
 public:
  ConsoleDriver();
  ~ConsoleDriver();

  // The console opens at the first use, so a test can prepare the installation before; and anew after CloseConsole.
  ui::Frame& frame();
  void CloseConsole() { frame_.reset(); }

  // Paths are those of Frame::Find, as "Anti-spam/Whitelists". The last name may be that of a row of its folder.
  void Select(const std::string& path);
  // After it has closed, a sheet and its pages can be read until the next verb or command.
  ui::Sheet& OpenSheet(const std::string& path);
  ui::Page& OpenPage(const std::string& path, int dialog_id) { return OpenSheet(path).Show(dialog_id); }

  // The result of a query on config.mdb, a text for each row, with "|" between the columns named.
  std::vector<std::string> Stored(std::u16string_view query, const std::vector<std::u16string>& columns) const;
  static std::vector<std::string> Shown(const ui::ListControl& list, int columns = 1);  // in the same form
  static DWORD Refreshes();                      // how often the suite has been told to read its settings
  static std::vector<std::string> ErrorLines();  // of the console's log
  // Somebody else writes to config.mdb until the result goes, and the console gives up on it at once.
  std::unique_ptr<ado::Transaction> LockDatabase();

  ui::ScriptedHost host_;
  const com::Ptr<_Connection> config_;  // not the console's

 private:
  std::optional<ui::Frame> frame_;
};

}  // namespace console
