/*
 * Builds the column that ties a password edit to a scrambled field: loading unscrambles, storing
 * scrambles again only if the text has changed, and a check before that refuses what would not
 * survive.
 */
#include "console/framework/password_column.h"

#include "platform/ui/dialog.h"

namespace console::column {
namespace {

constexpr int kCannotBeStored = 22901;
// The limit is per UTF-16 unit: é (0xE9) passes, € (0x20AC) is refused.
constexpr char16_t kHighestKept = 0xFF;

}  // namespace

// Scrambling is never the same twice, so a password that is stored already stays as it is.
Column Scrambled(int edit, const char16_t* name, passwords::Kind kind) {
  const auto password_in = [=](ado::Field& field) {
    return passwords::UnscramblePassword(passwords::ScrambleKey(kind), field.Text());
  };
  return {name, [=](ui::Dialog& page, ado::Field& field) { page.Edit(edit).SetText(password_in(field)); },
          [=](ui::Dialog& page, ado::Field& stored) {
            const std::u16string& password = page.Edit(edit).text();
            // Compares plain texts, since two scrambled forms of one password differ.
            return password == password_in(stored)
                       ? stored.Value()
                       : com::Variant(passwords::ScramblePassword(passwords::ScrambleKey(kind), password));
          },
          [=](ui::Dialog& page) {
            const ui::EditControl& field = page.Edit(edit);
            // An edit that is disabled or hidden passes unchecked, as the user could not correct
            // it.
            return !field.enabled() || !field.visible() ||
                   std::ranges::all_of(field.text(), [](char16_t unit) { return unit <= kHighestKept; }) ||
                   page.Refuse(kCannotBeStored, edit);
          }};
}

}  // namespace console::column
