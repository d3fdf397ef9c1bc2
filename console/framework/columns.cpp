/*
 * Moves a row of settings between the database and the controls of a page, and decides for each
 * column whose value counts when others have written meanwhile. Show notes in seen_ what was
 * stored and what the page would store, and Store and Follow compare with that, so Show has to
 * come first. The functions in column supply the closures that do the work for each kind of
 * control.
 */
#include "console/framework/columns.h"

#include "console/common/config_database.h"
#include "platform/text/compare.h"
#include "platform/ui/dialog.h"

namespace console {

// Asks the control right after it was filled, so a value that it cannot show exactly does not look
// like a change by the user.
BoundRow::Seen BoundRow::See(ui::Dialog& page, size_t column) const {
  ado::Field& field = row_->Field(columns_[column].name);
  return {field.Text(), columns_[column].value(page, field).Text()};
}

void BoundRow::Show(ui::Dialog& page) {
  row_ = OpenConfig(query_);
  for (const Column& column : columns_) column.show(page, row_->Field(column.name));
  // Only after all columns are shown, because filling one control may change another.
  for (size_t i = 0; i < columns_.size(); ++i) seen_[i] = See(page, i);
}

// Stops at the first refusal, so the user gets one message at a time.
bool BoundRow::Check(ui::Dialog& page) const {
  return std::ranges::all_of(columns_, [&](const Column& column) { return !column.check || column.check(page); });
}

void BoundRow::Store(ui::Dialog& page) const {
  const com::Ptr<_Recordset> row = OpenConfig(query_, ado::Lock::kOptimistic);
  for (size_t i = 0; i < columns_.size(); ++i) {
    ado::Field& field = row->Field(columns_[i].name);
    // If 30 was seen and another console has stored 20, an untouched page leaves the 20, while a
    // page that now says 10 writes 10. If the table still has 30, the page's value is written in
    // either case.
    if (HasChanged(page, i) || field.Text() == seen_[i].stored) field.SetValue(columns_[i].value(page, field));
  }
  row->Update();
}

void BoundRow::Follow(ui::Dialog& page) {
  const com::Ptr<_Recordset> row = OpenConfig(query_);
  std::vector<size_t> followed;
  for (size_t i = 0; i < columns_.size(); ++i) {
    ado::Field& now = row->Field(columns_[i].name);
    if (now.Text() == seen_[i].stored) continue;
    // A column also counts as followed when the page already has the new value, since there is
    // nothing left to decide.
    if (!HasChanged(page, i) || columns_[i].value(page, now).Text() == now.Text()) followed.push_back(i);
  }
  if (followed.empty()) return;
  // Not replaced earlier, because HasChanged reads through row_. Columns that are not followed
  // keep their old entry in seen_, so Store still knows that both sides have changed them.
  row_ = row;
  for (const size_t i : followed) columns_[i].show(page, row_->Field(columns_[i].name));
  for (const size_t i : followed) seen_[i] = See(page, i);
}

namespace column {
namespace {

using ado::Field;
using com::Variant;
using ui::Dialog;

constexpr int kOutOfLimits = 20006;

std::optional<LONG> NumberWithin(const ui::EditControl& edit, LONG lowest, LONG highest) {
  const std::optional<long long> number = edit.number();
  // Compared before it is narrowed: 4294967297 would otherwise become 1 and pass.
  return number && *number >= lowest && *number <= highest ? std::optional(LONG(*number)) : std::nullopt;
}

}  // namespace

Column Tick(int check, const char16_t* name) {
  return {name, [=](Dialog& page, Field& field) { page.Button(check).SetChecked(field.Number(0) != 0); },
          [=](Dialog& page, Field&) { return Variant(LONG(page.Button(check).checked())); }};
}

Column TickAtOne(int check, const char16_t* name) {
  Column column = Tick(check, name);
  // Only showing differs from Tick: a stored 2 ticks the box there but not here.
  column.show = [=](Dialog& page, Field& field) { page.Button(check).SetChecked(field.Number(0) == 1); };
  return column;
}

Column Text(int edit, const char16_t* name) {
  return {name, [=](Dialog& page, Field& field) { page.Edit(edit).SetText(field.Text()); },
          [=](Dialog& page, Field&) { return Variant(page.Edit(edit).text()); }};
}

Column Trimmed(int edit, const char16_t* name) {
  Column column = Text(edit, name);
  column.value = [=](Dialog& page, Field&) { return Variant(text::Trim(page.Edit(edit).text())); };
  return column;
}

Column Number(int edit, const char16_t* name, Limits limits) {
  return {name, [=](Dialog& page, Field& field) { page.Edit(edit).SetNumber(field.Number(0)); },
          [=](Dialog& page, Field& stored) {
            // Takes the whole range of a LONG and not the limits, since a disabled edit may hold a
            // number outside them.
            const std::optional<LONG> number = NumberWithin(page.Edit(edit), INT32_MIN, INT32_MAX);
            return number ? Variant(*number) : stored.Value();
          },
          [=](Dialog& page) {
            return !page.Edit(edit).enabled() || !page.Edit(edit).visible() ||
                   NumberWithin(page.Edit(edit), limits.lowest, limits.highest) ||
                   page.Refuse(limits.refusal ? limits.refusal : kOutOfLimits, edit, limits.lowest, limits.highest);
          }};
}

Column Radios(std::vector<Radio> buttons, const char16_t* name) {
  return {name,
          [=](Dialog& page, Field& field) {
            const auto found = std::ranges::find(buttons, field.Number(0), &Radio::value);
            // Falls back on the last button, so the list must not be empty.
            page.Button(found == buttons.end() ? buttons.back().button : found->button).Choose();
          },
          [=](Dialog& page, Field& stored) {
            for (const Radio& radio : buttons)
              if (page.Button(radio.button).checked()) return Variant(radio.value);
            return stored.Value();
          }};
}

Column Choice(int combo, const char16_t* name) {
  return {name, [=](Dialog& page, Field& field) { page.Combo(combo).SelectValue(field.Number(0)); },
          [=](Dialog& page, Field& stored) {
            const std::optional<int> value = page.Combo(combo).value();
            return value ? Variant(LONG(*value)) : stored.Value();
          }};
}

Column Slider(int slider, const char16_t* name) {
  return {name, [=](Dialog& page, Field& field) { page.Slider(slider).SetPosition(field.Number(0)); },
          [=](Dialog& page, Field&) { return Variant(LONG(page.Slider(slider).position())); }};
}

Column Held(std::u16string& text, const char16_t* name) {
  // Keeps a reference, so the page's member has to live as long as the column.
  return {name, [&text](Dialog&, Field& field) { text = field.Text(); },
          [&text](Dialog&, Field&) { return Variant(text); }};
}

Column Held(LONG& number, const char16_t* name) {
  return {name, [&number](Dialog&, Field& field) { number = field.Number(0); },
          [&number](Dialog&, Field&) { return Variant(number); }};
}

}  // namespace column
}  // namespace console
