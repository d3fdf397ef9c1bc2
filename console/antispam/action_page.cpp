/*
 * Ties the check boxes and fields of a page to one module's row in the actions table. The page
 * shares the number in actionsflag with other pages, so only its own bits are changed. Each
 * address, folder or log file depends on a check box and is examined only while that is ticked. A
 * path that was not there when the page was loaded also needs agreement before it is saved.
 */
#include "console/antispam/action_page.h"

#include "console/common/file_prompts.h"
#include "console/common/service_access.h"
#include "console/common/validation.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"

namespace console {
namespace {

enum Message {
  kNoAddress = 128,
  kChooseLogFile = 167,
  kBadPath = 168,
  kNoFolder = 170,
  kMissingFolder = 171,
  kIsAFolder = 172,
  kChooseFolder = 175,
  kBadLogFile = 338,
};

// The services work in another folder than the console, so only a whole path means the same to both.
bool IsFolder(const std::string& path) {
  return path.starts_with('/') && sys::FolderExists(path);
}

int ObjectToAddress(const std::u16string& address) {
  return IsValidEmailAddressW(address) ? 0 : kNoAddress;
}

int ObjectToFolder(const std::u16string& path) {
  // 0 means no objection. The emptiest case comes first, so each message names the first thing
  // that is wrong.
  if (path.empty()) return kNoFolder;
  if (!IsValidPathCharsW(path)) return kBadPath;
  return IsFolder(text::ToUtf8(path)) ? 0 : kMissingFolder;
}

int ObjectToLogFile(const std::u16string& path) {
  if (IsFolder(text::ToUtf8(path))) return kIsAFolder;
  // For "/var/log/a.txt" this is 9, which leaves "/var/log/" as the folder. Without a slash rfind
  // gives npos, and adding 1 wraps to 0: the folder is then empty and the path is refused. The
  // file itself need not exist.
  const size_t name = path.rfind('/') + 1;
  const bool is_name = path.find_first_of(u"\\:*?\"<>|", name) == path.npos;
  return is_name && IsFolder(text::ToUtf8(path.substr(0, name))) ? 0 : kBadLogFile;
}

}  // namespace

void ActionPage::BindActions(std::u16string_view module_key, ActionFlags& mask, std::vector<ActionButton> buttons,
                             std::vector<Column> columns) {
  // `mask` is held by reference and must live as long as the bindings; the buttons are copied.
  const auto show = [=, this, &mask](ui::Dialog&, ado::Field& field) {
    const DWORD stored = DWORD(field.Number(0));
    mask.Load(stored);
    for (const ActionButton& button : buttons) {
      mask.Set(button.action, stored & button.action);
      Button(button.id).SetChecked(stored & button.action);
    }
    ActionsShown();
  };
  // Starts from the loaded mask, so bits without a button pass through. A button marked
  // only_while_enabled counts as off while it is disabled, even if ticked.
  const auto chosen = [=, this, &mask] {
    ActionFlags actions = mask;
    for (const auto& [id, action, only_while_enabled] : buttons)
      actions.Set(action, Button(id).checked() && (!only_while_enabled || Button(id).enabled()));
    return actions;
  };
  DWORD own = 0;
  for (const ActionButton& button : buttons) own |= button.action;
  // The other pages' actions, and all of them while these are as they were, stay as the table has them.
  const auto value = [=, &mask](ui::Dialog&, ado::Field& stored) {
    const DWORD actions = chosen().Value(), before = DWORD(stored.Number(0));
    // Say the page owns 6, loaded 3 and now has 7, while the table has 11 by now. An own bit
    // differs, so 11 without 6 is 9, and with the page's 6 it becomes 15. Had no own bit changed,
    // 11 would stay.
    return com::Variant(LONG((actions ^ mask.Value()) & own ? (before & ~own) | (actions & own) : before));
  };
  columns.push_back({u"actionsflag", show, value});
  Bind(text::Format(u"SELECT * FROM actions WHERE stringid = '%s'", module_key), std::move(columns));
}

void ActionPage::BindAddress(int check, int edit) {
  // There is no button to browse with, which is also how BeforeSave tells an address from a path.
  BindField({check, edit}, ObjectToAddress);
}

void ActionPage::BindFolder(int check, int edit, int browse) {
  BindField({check, edit, browse}, ObjectToFolder);
  OnClick(browse,
          [=, this] { Browse(edit, {.purpose = ui::FileRequest::For::kFolder, .title = ui::Text(kChooseFolder)}); });
}

void ActionPage::BindLogFile(int check, int edit, int browse) {
  BindField({check, edit, browse}, ObjectToLogFile);
  OnClick(browse, [=, this] {
    const FileKind kind = TextFiles();
    Browse(edit, {.purpose = ui::FileRequest::For::kAppending,
                  .title = ui::Text(kChooseLogFile),
                  .filters = kind.filters,
                  .extension = kind.extension});
  });
}

void ActionPage::BindField(Field field, int (*objection)(const std::u16string&)) {
  fields_.push_back(field);
  OnClick(field.check, [=, this] { FocusOn(field.edit); });
  // Keeps the index and not a reference, since a later push_back may move the fields.
  const auto load = [this, index = fields_.size() - 1] {
    Field& loaded = fields_[index];
    // A text behind an empty check box is not taken as agreed, so ticking the box later brings up
    // the question.
    loaded.agreed = Button(loaded.check).checked() ? Edit(loaded.edit).text() : u"";
  };
  const auto check = [=, this] {
    const int message = Edit(field.edit).enabled() ? objection(Edit(field.edit).text()) : 0;
    return message == 0 || Refuse(message, field.edit);
  };
  AddBinding({.load = load, .check = check});
}

void ActionPage::UpdateControls() {
  for (const Field& field : fields_) {
    Edit(field.edit).Enable(Button(field.check).checked());
    if (field.browse) Button(field.browse).Enable(Button(field.check).checked());
  }
}

bool ActionPage::BeforeSave() {
  for (Field& field : fields_) {
    const std::u16string& place = Edit(field.edit).text();
    // Passes over addresses, fields that are switched off and paths that are the same as when last
    // agreed to.
    if (!field.browse || !Edit(field.edit).enabled() || place == field.agreed) continue;
    if (!AgreesToPlace(text::ToUtf8(place))) return FocusOn(field.edit), false;
    // Remembered at once, so if something else stops the save, the next try does not ask about
    // this path again.
    field.agreed = place;
  }
  return true;
}

void ActionPage::Browse(int edit, ui::FileRequest request) {
  request.start = text::ToUtf8(Edit(edit).text());
  const std::optional<ui::FileChoice> choice = ui::host().ChooseFile(request);
  // Cancelling leaves the text as it was.
  if (!choice) return;
  Edit(edit).SetText(text::FromUtf8(choice->path));
  FocusOn(edit);
}

void ActionPage::FocusOn(int edit) {
  // A field whose check box is off is disabled and is left without the focus.
  if (!Edit(edit).enabled()) return;
  Edit(edit).Focus();
  Edit(edit).SelectAll();
}

}  // namespace console
