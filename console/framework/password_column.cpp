#include "console/framework/password_column.h"

#include "platform/ui/dialog.h"

namespace console::column {
namespace {

constexpr int kCannotBeStored = 22901;
constexpr char16_t kHighestKept = 0xFF;

}  // namespace

Column Scrambled(int edit, const char16_t* name, passwords::Kind kind) {
  return {name,
          [=](ui::Dialog& page, ado::Field& field) {
            page.Edit(edit).SetText(passwords::UnscramblePassword(passwords::ScrambleKey(kind), field.Text()));
          },
          [=](ui::Dialog& page, ado::Field&) {
            return com::Variant(passwords::ScramblePassword(passwords::ScrambleKey(kind), page.Edit(edit).text()));
          },
          [=](ui::Dialog& page) {
            const ui::EditControl& field = page.Edit(edit);
            return !field.enabled() || !field.visible() ||
                   std::ranges::all_of(field.text(), [](char16_t unit) { return unit <= kHighestKept; }) ||
                   page.Refuse(kCannotBeStored, edit);
          }};
}

}  // namespace console::column
