// The one list class. A dialog has a ui::List<Row> as a member for each `list` of its file; it is that control, and
// starts empty whenever the dialog's controls are made. The view asks only for the rows on the screen.
//
//   ui::List<Domain> domains_{*this, 1056, {.text = &Domain::Column,
//                                           .key = [](const Domain& row) { return text::FoldCase(row.name); },
//                                           .rules = {.order = ui::Order::kLanguage, .new_row = ui::Place::kFirst}}};
//
// A position counts the rows that are shown, which are all of them unless a search text is set.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "platform/ui/control.h"

namespace ui {

enum class Order { kCodeUnits, kNoCase, kLanguage /* of the installation, without case */ };
enum class Direction { kAscending, kDescending };
enum class Sorting { kNoColumn, kFirstColumn, kEveryColumn };
enum class Place { kLast, kFirst, kInOrder, kLastUntilSorted /* and then in order */ };
enum class Typing { kFindsNothing, kExactCase, kAnyCase };

struct ListRules {
  Order order = Order::kCodeUnits;
  Sorting sorting = Sorting::kEveryColumn;        // where a click on the header sorts
  Direction first_click = Direction::kAscending;  // every further click turns it round
  Place new_row = Place::kLast;
  Direction before_click = Direction::kAscending;  // of the first column, for Place::kInOrder
  Typing typing = Typing::kAnyCase;
};

// All that does not depend on the rows' type. A row is known by its slot, which stays while others come and go.
class PLATFORM_API ListControl : public Control {
 public:
  struct Range {
    size_t first, last;  // both count
  };
  struct Sorted {
    int column;
    Direction direction;
  };

  ListControl() = default;

  size_t size() const { return shown_.size(); }
  size_t total() const { return order_.size(); }  // with those that the search hides
  std::u16string text(size_t position, int column = 0) const { return Shown(shown_.at(position), column); }
  std::string icon(size_t position) const { return IconOf(shown_.at(position)); }

  bool single() const { return single_; }  // one row can be selected at most
  void SetSingle(bool single);
  bool selected(size_t position) const { return marks_[shown_.at(position)].selected; }
  size_t selected_count() const { return selected_count_; }
  std::vector<size_t> selection() const;
  std::optional<size_t> first_selected() const;  // the view scrolls it into sight
  void Select(std::span<const Range> ranges);    // these and no others
  void Select(size_t position);
  void SelectAll();
  void SelectNone() { Select(std::span<const Range>()); }

  bool ticked(size_t position) const { return marks_[shown_.at(position)].ticked; }
  void SetTicked(size_t position, bool ticked);

  void Clear();
  void Remove(size_t position);
  size_t RemoveSelected();            // how many
  void Move(size_t from, size_t to);  // the row stays selected

  void Sort(Sorted by);
  const std::optional<Sorted>& sorted() const { return sorted_; }
  bool sorts_by(int column) const;
  void Search(std::u16string_view text);  // shows the rows whose first column holds it, in any case

 protected:
  using Slot = uint32_t;
  ListControl(Dialog& dialog, int id, const ListRules& rules);

  std::u16string Shown(Slot slot, int column) const;  // its domains as people write them
  virtual std::u16string TextOf(Slot, int) const { return {}; }
  virtual std::string IconOf(Slot) const { return {}; }
  virtual std::optional<std::u16string> KeyOf(Slot) const { return std::nullopt; }
  virtual std::optional<int> Compare(Slot, Slot, int) const { return std::nullopt; }  // nothing: by the rules' order
  virtual bool Matches(Slot slot, std::u16string_view search) const;
  virtual void DropRows() {}

  Slot SlotAt(size_t position) const { return shown_.at(position); }
  const std::vector<Slot>& order() const { return order_; }
  std::optional<Slot> Holder(const std::optional<std::u16string>& key) const;
  std::optional<size_t> PositionOf(Slot slot) const;
  void SelectSlot(Slot slot);                                     // if it is shown
  void Register(std::optional<std::u16string> key, bool ticked);  // the next slot
  void Insert(Slot first_new);                                    // all from this one on
  void ReserveKeys(size_t count) { keys_.reserve(count); }
  void Rekey(Slot slot, const std::optional<std::u16string>& old_key);
  size_t RemoveSlots(const std::function<bool(Slot)>& goes);

 private:
  friend struct Person;
  struct Marks {
    bool selected = false, ticked = false, removed = false;
  };

  void Reset() override;
  void Empty();
  Sorted InOrder() const { return sorted_.value_or(Sorted{0, rules_.before_click}); }
  bool KeepsOrder() const;
  int CompareRows(Slot a, Slot b, int column) const;
  void SortSlots(Sorted by);
  void Refill();

  ListRules rules_;
  std::vector<Marks> marks_;  // by slot
  std::vector<Slot> order_, shown_;
  std::unordered_map<std::u16string, Slot> keys_;  // also of removed rows: taking them out would cost far more
  size_t selected_count_ = 0;
  bool single_ = false;
  std::optional<Sorted> sorted_;
  std::u16string search_;
};

template <class Row>
struct ListSwitches {
  std::function<std::u16string(const Row&, int column)> text;
  std::function<std::u16string(const Row&)> key = {};  // rows with the same one are duplicates; without: none are
  ListRules rules = {};
  std::function<int(const Row&, const Row&, int column)> compare = {};  // in place of the rules' order
  std::function<std::string(const Row&)> icon = {};
  std::function<bool(const Row&)> ticked = {};                               // how a new row's tick box starts
  std::function<bool(const Row&, std::u16string_view search)> matches = {};  // in place of the usual search
};

template <class Row>
class List : public ListControl {
 public:
  List(Dialog& dialog, int id, ListSwitches<Row> switches)
      : ListControl(dialog, id, switches.rules), switches_(std::move(switches)) {}

  const Row& row(size_t position) const { return rows_[SlotAt(position)]; }
  bool Contains(const Row& row) const { return Holder(Key(row)).has_value(); }

  // Every row in the list's order, also those that the search hides.
  template <class Visit>
  void ForEach(Visit visit) const {
    for (const Slot slot : order()) visit(rows_[slot]);
  }

  // One row that a person has entered. It is selected; a duplicate gives false, and the row that it repeats is.
  bool Add(Row row) {
    const std::optional<Slot> other = Holder(Key(row));
    if (!other) AddAll({std::move(row)});
    SelectSlot(other.value_or(Slot(rows_.size() - 1)));
    return !other;
  }

  // Many at once, as if added one by one. Returns how many were no duplicates. Each call takes time for the whole list.
  size_t AddAll(std::vector<Row> rows) {
    const size_t first_new = rows_.size();
    if (rows.size() > first_new) {
      rows_.reserve(first_new + rows.size());
      ReserveKeys(first_new + rows.size());
    }
    for (Row& row : rows) {
      std::optional<std::u16string> key = Key(row);
      if (Holder(key)) continue;
      Register(std::move(key), switches_.ticked && switches_.ticked(row));
      rows_.push_back(std::move(row));
    }
    Insert(Slot(first_new));
    return rows_.size() - first_new;
  }

  // False, and nothing changes, when it would repeat another row.
  bool Replace(size_t position, Row row) {
    const Slot slot = SlotAt(position);
    if (Holder(Key(row)).value_or(slot) != slot) return false;
    const std::optional<std::u16string> old_key = KeyOf(slot);
    rows_[slot] = std::move(row);
    Rekey(slot, old_key);
    return true;
  }

  template <class Goes>
  size_t RemoveIf(Goes goes) {
    return RemoveSlots([&](Slot slot) { return goes(rows_[slot]); });
  }

 private:
  std::optional<std::u16string> Key(const Row& row) const {
    return switches_.key ? std::optional(switches_.key(row)) : std::nullopt;
  }
  std::u16string TextOf(Slot slot, int column) const override { return switches_.text(rows_[slot], column); }
  std::string IconOf(Slot slot) const override { return switches_.icon ? switches_.icon(rows_[slot]) : ""; }
  std::optional<std::u16string> KeyOf(Slot slot) const override { return Key(rows_[slot]); }
  std::optional<int> Compare(Slot a, Slot b, int column) const override {
    return switches_.compare ? std::optional(switches_.compare(rows_[a], rows_[b], column)) : std::nullopt;
  }
  bool Matches(Slot slot, std::u16string_view search) const override {
    return switches_.matches ? switches_.matches(rows_[slot], search) : ListControl::Matches(slot, search);
  }
  void DropRows() override { rows_ = {}; }

  ListSwitches<Row> switches_;
  std::vector<Row> rows_;  // by slot; a removed row stays until the list is cleared
};

}  // namespace ui
