// How a control shows a column of a page's row of settings, and what it stores there. See ConfigPage::Bind.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/ado/ado.h"

namespace ui {
class Dialog;
}

namespace console {

// A page that needs another kind fills one in itself.
struct Column {
  const char16_t* name;
  std::function<void(ui::Dialog&, ado::Field&)> show;
  std::function<com::Variant(ui::Dialog&, ado::Field& stored)> value;
  std::function<bool(ui::Dialog&)> check = {};  // says why it refuses
};

// Of the first row of a query on config.mdb, and only these columns. All but Check fail by an exception.
class BoundRow {
 public:
  BoundRow(std::u16string query, std::vector<Column> columns)
      : query_(std::move(query)), columns_(std::move(columns)), seen_(columns_.size()) {}

  void Show(ui::Dialog& page);
  bool Check(ui::Dialog& page) const;  // says why it refuses
  // Within the transaction. What others, such as a second console, have changed since the last Show or Follow stays as
  // they left it, unless the page has another value for it now.
  void Store(ui::Dialog& page) const;
  // Shows what others have changed, but where the page has another value.
  void Follow(ui::Dialog& page);

 private:
  // As texts: what the table had, and what the page would have stored in its place.
  struct Seen {
    std::u16string stored, shown;
  };
  Seen See(ui::Dialog& page, size_t column) const;
  bool HasChanged(ui::Dialog& page, size_t column) const { return See(page, column).shown != seen_[column].shown; }

  const std::u16string query_;
  const std::vector<Column> columns_;
  com::Ptr<_Recordset> row_;  // at the last look
  std::vector<Seen> seen_;
};

namespace column {

// A check box, stored as 1 or 0. It is ticked by anything but 0 and NULL; for a reader that takes only 1, by only 1.
Column Tick(int check, const char16_t* name);
Column TickAtOne(int check, const char16_t* name);

// An edit, as it is typed or without the blanks around it.
Column Text(int edit, const char16_t* name);
Column Trimmed(int edit, const char16_t* name);

// While the edit can be used, anything but a number within the limits is refused: by the text with this id, or by one
// that names the limits. While it cannot, any number is stored, and anything else leaves the column as it is.
struct Limits {
  LONG lowest = 0;
  LONG highest = INT32_MAX;
  int refusal = 0;
};
Column Number(int edit, const char16_t* name, Limits limits = {});

// The last button is also chosen by any value that no other has.
struct Radio {
  int button;
  LONG value;
};
Column Radios(std::vector<Radio> buttons, const char16_t* name);

// The value of a combo box's item. A stored one that no item has selects none, and stays.
Column Choice(int combo, const char16_t* name);
Column Slider(int slider, const char16_t* name);

// No control shows it: the page holds it in a member, for a dialog to edit.
Column Held(std::u16string& text, const char16_t* name);
Column Held(LONG& number, const char16_t* name);

}  // namespace column
}  // namespace console
