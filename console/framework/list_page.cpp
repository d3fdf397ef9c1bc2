/*
 * Carries out the parts of a settings page with lists that do not depend on the row type. The Bind
 * methods tie a list to its buttons and keys, and whatever alters the list there ends in
 * Changed(). Import goes through ReadImport, then the caller fills the list, then EndImport
 * reports the counts. Export goes through WriteBeside, so the target is replaced only by a
 * complete file.
 */
#include "console/framework/list_page.h"

#include "console/common/list_text.h"
#include "console/common/remove_question.h"
#include "platform/system/file.h"
#include "platform/system/guid.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr int kImportFailed = 20010, kNothingToImport = 20011, kImported = 20012, kImportedSome = 20013,
              kImportedNotAll = 20016;
constexpr int kExportFailed = 20014, kExported = 20015;

// The temporary file lies in the same folder as the target, and part of a new GUID in its name
// keeps two exports from sharing one.
void WriteBeside(const std::string& path, const std::function<void(const std::string&)>& write) {
  const std::string beside = path + "." + text::ToUtf8(sys::GuidText(sys::NewGuid())).substr(1, 8) + ".tmp";
  try {
    write(beside);
    sys::File file;
    // The flush comes before the move, so that a write error shows up while the old file is still
    // in place.
    if (!file.Open(beside, {}) || !file.Flush() || !sys::MoveFile(beside, path, true)) RaiseLastError();
  } catch (...) {
    sys::DeleteFile(beside);
    throw;
  }
}

}  // namespace

void ListPage::BindRemove(int list, int button) {
  const auto update = [=, this] { Button(button).Enable(Rows(list).selected_count() > 0); };
  const auto remove = [=, this] {
    // The Delete key arrives even when the button is off, so the count is checked here again.
    if (Rows(list).selected_count() == 0 || !AskToRemove(Rows(list))) return;
    Rows(list).RemoveSelected();
    update();
    Changed();
  };
  AddBinding({.load = update});
  On(ui::Event::kSelectionChanged, {list}, update);
  OnClick(button, remove);
  OnKey(list, ui::KeyCode::kDelete, remove);
}

void ListPage::BindEdit(int list, int button, std::function<void(size_t)> edit) {
  const auto update = [=, this] { Button(button).Enable(Rows(list).selected_count() == 1); };
  const auto run = [=, this] {
    // A double click or F2 does not heed the button's state, and `edit` needs exactly one selected
    // row.
    if (Rows(list).selected_count() == 1) edit(*Rows(list).first_selected());
  };
  AddBinding({.load = update});
  On(ui::Event::kSelectionChanged, {list}, update);
  OnClick(button, run);
  On(ui::Event::kDoubleClicked, {list}, run);
  OnKey(list, ui::KeyCode::kF2, run);
}

bool ListPage::Took(bool taken, int duplicate) {
  taken ? Changed() : ui::Inform(duplicate);
  return taken;
}

bool ListPage::SelectShown(ui::ListControl& list, std::u16string_view shown) {
  for (size_t position = 0; position < list.size(); ++position)
    if (text::EqualNoCase(list.text(position), shown)) return list.Select(position), true;
  return false;
}

bool ListPage::ReadImport(const std::function<size_t()>& read) {
  size_t count = 0;
  if (!Attempt(u"Error importing a list (0x%X)", kImportFailed, [&] { ui::Loop::Await([&] { count = read(); }); }))
    return false;
  if (count == 0) ui::Warn(kNothingToImport);
  return count > 0;
}

void ListPage::EndImport(size_t read, size_t added, bool replaced, const std::vector<std::u16string>& left_out) {
  if (added > 0 || replaced) Changed();
  // With 10 rows read and 7 added, 3 count as known. After a replacement these can only be rows
  // that the file itself repeats.
  const DWORD known = DWORD(read - added), odd = DWORD(left_out.size());
  // Lines without a row take precedence over the plain messages, and this warning gives the known
  // rows too.
  if (odd > 0) return ui::Warn(kImportedNotAll, DWORD(added), known, odd, FirstOf(left_out));
  ui::Inform(known == 0 ? kImported : kImportedSome, DWORD(added), known);
}

bool ListPage::Export(const std::string& path, size_t count, const std::function<void(const std::string&)>& write) {
  if (!Attempt(u"Error exporting a list (0x%X)", kExportFailed,
               [&] { ui::Loop::Await([&] { WriteBeside(path, write); }); }))
    return false;
  ui::Inform(kExported, text::FromUtf8(path), DWORD(count));
  return true;
}

}  // namespace console
