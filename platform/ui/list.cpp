/*
 * Keeps the rows of a list ordered, filtered and marked. A row is known by its slot, an index into
 * marks_ that stays the same until Empty. order_ holds the slots that are not removed, and shown_
 * those of them that match the search, in the same order; positions are indexes into shown_. New
 * rows are entered by Register and placed by Insert. Insert, Rekey, RemoveSlots, Sort and Move
 * work on order_ and then call Refill, which rebuilds shown_ and deselects what is hidden, so
 * selected_count_ covers shown rows only.
 */
#include "platform/ui/list.h"

#include <numeric>

#include "platform/text/compare.h"
#include "platform/text/readable_domains.h"
#include "platform/ui/dialog.h"
#include "platform/ui/language.h"

namespace ui {
namespace {

// Bytes that sort as the text does in that order.
std::string SortKey(std::u16string text, Order order) {
  if (order == Order::kLanguage) return LanguageKey(text);
  if (order == Order::kNoCase) text = text::FoldCase(text);
  std::string key;
  key.reserve(2 * text.size());
  // The high byte goes first, and std::string compares bytes as unsigned, so U+00FF (00 FF) stays
  // before U+0100 (01 00).
  for (const char16_t unit : text) key.append({char(unit >> 8), char(unit)});
  return key;
}

}  // namespace

ListControl::ListControl(Dialog& dialog, int id, const ListRules& rules) : rules_(rules) {
  dialog.own_lists_[id] = this;
}

void ListControl::Reset() {
  Empty();
  single_ = element().Has("single");
  sorted_.reset();
  search_.clear();
}

void ListControl::SetSingle(bool single) {
  single_ = single;
  Notify(Change::kState);
}

// sorted_ and search_ outlast this, so a list that is filled again keeps its sorting and its
// filter; Reset drops them as well. Slots count from 0 again, so none may be kept across this
// call.
void ListControl::Empty() {
  DropRows();
  marks_ = {};
  order_ = shown_ = {};
  keys_ = {};
  selected_count_ = 0;
}

void ListControl::Clear() {
  const bool had_selection = selected_count_ != 0;
  Empty();
  Notify(Change::kItems);
  if (had_selection) Tell(Event::kSelectionChanged);
}

std::vector<size_t> ListControl::selection() const {
  std::vector<size_t> positions;
  // There is no bound on i: the loop ends because selected_count_ is exact.
  for (size_t i = 0; positions.size() < selected_count_; ++i) {
    if (selected(i)) positions.push_back(i);
  }
  return positions;
}

std::optional<size_t> ListControl::first_selected() const {
  if (selected_count_ == 0) return std::nullopt;
  return std::ranges::find_if(shown_, [&](Slot slot) { return marks_[slot].selected; }) - shown_.begin();
}

void ListControl::Select(std::span<const Range> ranges) {
  std::vector<bool> wanted(size());
  for (const Range& range : ranges) {
    for (size_t i = range.first; i <= range.last && i < size(); ++i) wanted[i] = true;
  }
  bool changed = false;
  selected_count_ = 0;
  for (size_t i = 0; i < size(); ++i) {
    // A single list takes only the first wanted row: of positions 2 to 4, just 2.
    const bool select = wanted[i] && !(selected_count_ == 1 && single_);
    changed |= std::exchange(marks_[shown_[i]].selected, select) != select;
    selected_count_ += select;
  }
  Notify(Change::kSelection);
  if (changed) Tell(Event::kSelectionChanged, first_selected().value_or(0));
}

void ListControl::Select(size_t position) {
  const Range range = {position, position};
  Select({&range, 1});
}

void ListControl::SelectAll() {
  // The range reaches one past the last row; Select cuts it off at size().
  const Range range = {0, size()};
  Select({&range, 1});
}

void ListControl::SelectSlot(Slot slot) {
  if (const std::optional<size_t> position = PositionOf(slot)) Select(*position);
}

void ListControl::SetTicked(size_t position, bool ticked) {
  if (std::exchange(marks_[shown_.at(position)].ticked, ticked) == ticked) return;
  Notify(Change::kValue);
  Tell(Event::kTickChanged, position);
}

std::optional<ListControl::Slot> ListControl::Holder(const std::optional<std::u16string>& key) const {
  const auto found = key ? keys_.find(*key) : keys_.end();
  // A removed row leaves its key in keys_, so its mark decides whether the key is still held.
  return found == keys_.end() || marks_[found->second].removed ? std::nullopt : std::optional(found->second);
}

std::optional<size_t> ListControl::PositionOf(Slot slot) const {
  const auto found = std::ranges::find(shown_, slot);
  return found == shown_.end() ? std::nullopt : std::optional<size_t>(found - shown_.begin());
}

void ListControl::Register(std::optional<std::u16string> key, bool ticked) {
  // The new slot is the size of marks_ before push_back, so the key has to be entered first. Of
  // rows with the same key, the latest becomes the holder.
  if (key) keys_.insert_or_assign(std::move(*key), Slot(marks_.size()));
  marks_.push_back({.ticked = ticked});
}

bool ListControl::KeepsOrder() const {
  return rules_.new_row == Place::kInOrder || (rules_.new_row == Place::kLastUntilSorted && sorted_);
}

void ListControl::Insert(Slot first_new) {
  std::vector<Slot> added(marks_.size() - first_new);
  std::iota(added.begin(), added.end(), first_new);
  if (rules_.new_row == Place::kFirst) {
    // The new slots go in backwards, as if each had been put first in turn: 5, 6, 7 end up as 7,
    // 6, 5.
    order_.insert(order_.begin(), added.rbegin(), added.rend());
  } else if (KeepsOrder() && added.size() == 1) {
    const auto before = [this, by = InOrder()](Slot a, Slot b) {
      return (by.direction == Direction::kAscending ? CompareRows(a, b, by.column) : CompareRows(b, a, by.column)) < 0;
    };
    // This needs order_ to be sorted already. upper_bound puts the row behind its equals, where
    // the stable sort would leave it too.
    order_.insert(std::ranges::upper_bound(order_, first_new, before), first_new);
  } else {
    order_.insert(order_.end(), added.begin(), added.end());
    if (KeepsOrder()) SortSlots(InOrder());
  }
  Refill();
}

void ListControl::Rekey(Slot slot, const std::optional<std::u16string>& old_key) {
  if (old_key) keys_.erase(*old_key);
  if (std::optional<std::u16string> key = KeyOf(slot)) keys_.insert_or_assign(std::move(*key), slot);
  if (KeepsOrder()) SortSlots(InOrder());
  Refill();
}

size_t ListControl::RemoveSlots(const std::function<bool(Slot)>& goes) {
  // The assignment is intended: it marks the slot as removed and drops it from order_ in one step.
  // RemoveSelected can test the selection here because Refill clears it only afterwards.
  const size_t removed = std::erase_if(order_, [&](Slot slot) { return marks_[slot].removed = goes(slot); });
  Refill();
  return removed;
}

void ListControl::Remove(size_t position) {
  RemoveSlots([gone = shown_.at(position)](Slot slot) { return slot == gone; });
}

size_t ListControl::RemoveSelected() {
  return RemoveSlots([this](Slot slot) { return marks_[slot].selected; });
}

void ListControl::Move(size_t from, size_t to) {
  const auto row = std::ranges::find(order_, shown_.at(from)), place = std::ranges::find(order_, shown_.at(to));
  // Both places are looked up in order_, so hidden rows in between are passed over too. In A B C
  // D, moving 0 to 2 gives B C A D, and moving 2 to 0 gives C A B D.
  row < place ? std::rotate(row, row + 1, place + 1) : std::rotate(place, row, row + 1);
  Refill();
  if (selected(to)) Tell(Event::kSelectionChanged, to);
}

bool ListControl::sorts_by(int column) const {
  return rules_.sorting == Sorting::kEveryColumn || (rules_.sorting == Sorting::kFirstColumn && column == 0);
}

void ListControl::Sort(Sorted by) {
  sorted_ = by;
  SortSlots(by);
  Refill();
}

int ListControl::CompareRows(Slot a, Slot b, int column) const {
  if (const std::optional<int> result = Compare(a, b, column)) return *result;
  return SortKey(Shown(a, column), rules_.order).compare(SortKey(Shown(b, column), rules_.order));
}

void ListControl::SortSlots(Sorted by) {
  if (order_.empty()) return;
  const bool up = by.direction == Direction::kAscending;
  // Comparing a row with itself only asks whether this column has a comparison of its own. If it
  // has, Compare must give a value for all its pairs, since the sort reads the results unchecked.
  if (Compare(order_[0], order_[0], by.column)) {
    std::ranges::stable_sort(order_, [&](Slot a, Slot b) { return *Compare(up ? a : b, up ? b : a, by.column) < 0; });
    return;
  }
  // The first bytes of each key stand beside its slot, so most comparisons touch no other memory.
  struct Entry {
    uint64_t head;
    Slot slot;
  };
  std::vector<std::string> keys(marks_.size());
  std::vector<Entry> entries;
  entries.reserve(order_.size());
  for (const Slot slot : order_) {
    const std::string& key = keys[slot] = SortKey(Shown(slot, by.column), rules_.order);
    uint64_t head = 0;
    // The first byte becomes the highest, and a short key is filled up with zeros: the key 00 61
    // 00 62 gives 0x0061006200000000. Equal heads decide nothing, so less then compares the whole
    // keys.
    for (size_t i = 0; i < sizeof head; ++i) head = head << 8 | (i < key.size() ? BYTE(key[i]) : 0);
    entries.push_back({head, slot});
  }
  const auto less = [&](const Entry& a, const Entry& b) {
    return a.head != b.head ? a.head < b.head : keys[a.slot] < keys[b.slot];
  };
  // Descending order swaps the arguments instead of reversing the result, so equal rows keep their
  // order in both directions.
  std::ranges::stable_sort(entries, [&](const Entry& a, const Entry& b) { return up ? less(a, b) : less(b, a); });
  std::ranges::transform(entries, order_.begin(), &Entry::slot);
}

bool ListControl::Matches(Slot slot, std::u16string_view search) const {
  // A row is found by its first column, either as it is displayed or as it is stored.
  return text::FindNoCase(Shown(slot, 0), search) != search.npos ||
         text::FindNoCase(TextOf(slot, 0), search) != search.npos;
}

std::u16string ListControl::Shown(Slot slot, int column) const {
  return text::WithReadableDomains(TextOf(slot, column));
}

void ListControl::Search(std::u16string_view text) {
  search_ = text;
  Refill();
}

// A row that is not shown is not selected: nobody removes what he can't see.
void ListControl::Refill() {
  std::vector<bool> is_shown(marks_.size());
  shown_.clear();
  for (const Slot slot : order_) {
    is_shown[slot] = search_.empty() || Matches(slot, search_);
    if (is_shown[slot]) shown_.push_back(slot);
  }
  const size_t selected_before = selected_count_;
  // This goes over all slots, not just order_, because a row that was just removed may still be
  // marked as selected and counted.
  for (Slot slot = 0; slot < marks_.size(); ++slot) {
    if (!is_shown[slot]) selected_count_ -= std::exchange(marks_[slot].selected, false);
  }
  Notify(Change::kItems);
  if (selected_count_ != selected_before) Tell(Event::kSelectionChanged, first_selected().value_or(0));
}

}  // namespace ui
