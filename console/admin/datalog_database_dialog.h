// The dialog in which the database of the logging is chosen. It keeps the choice until its page stores it.
#pragma once

#include "console/common/database_fields.h"

namespace console {

class CDatalogDatabaseDlg final : public ui::Dialog {
 public:
  static constexpr LONG kDatabaseId = 1;

  CDatalogDatabaseDlg();

  // These fail with a _com_error.
  static void Initalize();  // adds the row, if it is missing
  void LoadSettings();
  void Commit() const;  // within the caller's transaction

  // The kind of the chosen database and where it is, in a picture and two texts of `dialog`.
  void Describe(ui::Dialog& dialog, int picture, int kind, int location) const;

 private:
  void OnInitDialog() override;
  void OnOK() override;
  bool TestDatabase();

  DatabaseFields fields_{*this, u"CDatalogDatabaseDlg"};
  CDBSettingsRecord settings_;
};

}  // namespace console
