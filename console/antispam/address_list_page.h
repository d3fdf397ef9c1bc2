// The page of the blacklist and that of the whitelist: addresses and patterns to add, search, import and export.
#pragma once

#include "console/framework/list_page.h"
#include "modules/lists/decision_time.h"
#include "modules/lists/list_type.h"

namespace console {

struct AddressEntry {
  // Nothing for a row that is no address. The letters A to Z are lowered.
  static std::optional<AddressEntry> Read(_Recordset& record);
  Values Write() const;
  std::u16string Cell(int column) const;
  std::u16string Key() const;
  std::string Icon() const;
  bool IsListed() const { return !is_learnt; }
  bool operator==(const AddressEntry&) const = default;

  std::u16string entry;
  LONG type = lists::kAllFrom;  // as the dialog for a new entry proposes
  std::u16string description = {};
  std::u16string decided = lists::DecisionTimeOfNow();  // of a row that the table has, what that says
  bool is_learnt = false;                               // only shown: it is neither stored with the others nor exported
};

class AddressListPage : public ListPage {
 protected:
  enum {
    kList = 1001,
    kOn = 1052,
    kImport = 1103,
    kAdd = 1120,
    kRemove = 1121,
    kEdit = 1122,
    kSearch = 1381,
    kExport = 4049
  };
  enum { kListAndButtons = 1002 };

  struct Kind {
    int dialog_id;
    const char16_t* table;
    const char16_t* switch_column;  // of antispam2
    LogTexts log_texts;
    const char16_t* bad_row_log;  // takes the failure's code
  };
  explicit AddressListPage(const Kind& kind);

  void UpdateControls() override;
  virtual void ImportFile(const std::string& path, bool replace);

  ui::List<AddressEntry> entries_;

 private:
  void OnAdd();
  void OnEdit(size_t position);
  void ShowAll(const std::vector<AddressEntry>& rows);
  void OnImport();
  void OnExport();

  const std::u16string table_;
};

}  // namespace console
