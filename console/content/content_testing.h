// What a person does in the dialogs that the pages of disclaimers and monitoring rules open.
#pragma once

#include "console/testing/console_driver.h"
#include "platform/ado/open_file.h"
#include "platform/text/convert.h"

namespace console {

inline void AddAnnAndBob(const std::string& installation) {
  const com::Ptr<_Connection> users = ado::OpenFile(installation + "/userlist.mdb");
  users->Execute(u"INSERT INTO usertable VALUES ('id-ann', 'ann@localhost'), ('id-bob', 'bob@localhost')");
}

// In the address book of the suite's own list.
inline void ExpectPick(ui::ScriptedHost& host, std::u16string address) {
  host.ExpectDialog(2000, [address](ui::Dialog& book) {
    ui::user::Type(book.Rows(2000), address);
    ui::user::Click(book.Button(ui::kOk));
  });
}

// The sheet of the new item; null when `fill` has cancelled its dialog.
inline ui::Sheet* NewItem(ConsoleDriver& console, const char* folder, int dialog_id,
                          std::function<void(ui::Dialog&)> fill, LONG command = 2) {
  console.Select(folder);
  console.host_.ExpectDialog(dialog_id, std::move(fill));
  console.frame().DoCommand(command, ui::Frame::Target::kNode);
  return console.frame().sheet();
}

}  // namespace console
