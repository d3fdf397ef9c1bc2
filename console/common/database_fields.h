// The fields in which a person names a database, with what belongs to them: the chooser of the file, the lists of
// servers and databases, the checks and the test. A member of the dialog that has them, under the ids below. Whatever
// asks a server keeps the window alive.
#pragma once

#include "console/common/database_settings.h"
#include "platform/ui/dialog.h"

namespace console {

class DatabaseFields {
 public:
  enum { kFileFields = 1037, kPath = 1028, kBrowse = 1036 };
  enum { kServerFields = 1038, kServer = 1030, kFindServers = 1035, kUser = 1031, kPassword = 1032, kDatabase = 1033 };
  // The kind is chosen by the two radio buttons, or in a dialog that has it by the combo box.
  enum { kFileButton = 1027, kServerButton = 1029, kKindBox = 1034 };

  // The tables of a database id of the logging, and the id of the text that names them.
  struct Tables {
    LONG id;
    const char16_t* name_in_log;
    int name;
  };

  // `owner` begins the lines of the log. `changed` hears of what no control reports: a name that a listing has chosen.
  DatabaseFields(ui::Dialog& dialog, const char16_t* owner, std::function<void()> changed = {});
  DatabaseFields(const DatabaseFields&) = delete;

  void Show(const CDBSettingsRecord& settings);
  CDBSettingsRecord Read() const;

  // Each says why it refuses.
  bool CheckPassword() const;
  bool CheckFields() const;
  // Connects, has the logging make the tables that are missing, and checks them. It is asked for one at least.
  bool TestDatabase(const std::vector<Tables>& all_tables) const;

 private:
  LONG Backend() const;
  void ShowKind() const;
  void Browse() const;
  void EnumSQLServers() const;
  void EnumSQLDBs() const;
  void Offer(int combo, const std::vector<std::u16string>& names) const;

  ui::Dialog& dialog_;
  const char16_t* const owner_;
  const std::function<void()> changed_;
};

}  // namespace console
