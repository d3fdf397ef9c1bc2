// The dialog in which the database of the logging is chosen.
#pragma once

#include "console/common/database_fields.h"

namespace console {

class CDatalogDatabaseDlg final : public ui::Dialog {
 public:
  static constexpr LONG kDatabaseId = 1;

  CDatalogDatabaseDlg();

  // These fail with a _com_error.
  static void Initalize();  // adds the row, if it is missing
  static CDBSettingsRecord LoadSettings();
  static void Commit(const CDBSettingsRecord& settings);  // within the caller's transaction

  CDBSettingsRecord settings;  // OK changes them

  // The kind of the chosen database and where it is, in a picture and two texts of `dialog`.
  void Describe(ui::Dialog& dialog, int picture, int kind, int location) const;

 private:
  void OnInitDialog() override;
  void OnOK() override;
  bool TestDatabase();

  DatabaseFields fields_{*this, u"CDatalogDatabaseDlg"};
};

}  // namespace console
