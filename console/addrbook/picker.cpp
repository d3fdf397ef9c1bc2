/*
 * Holds what both pickers use: the resources, a warning box, and reads from a user entry that turn
 * failed calls into _com_error.
 */
#include "console/addrbook/picker.h"

#include "platform/com/described.h"
#include "platform/com/variant.h"
#include "platform/ui/host.h"

namespace addrbook {

const ui::Resources& OwnResources() {
  return ui::Resources::Of("addrbookres.dll");
}

void ShowMessage(int text_id, std::u16string_view value) {
  const text::Arg values[] = {value};
  ui::Box box = ui::MakeBox(OwnResources(), text_id, ui::Icon::kWarning, values);
  box.title = u"Address Book";
  ui::host().ShowBox(box);
}

std::u16string IdOf(IUserEntry& entry) {
  com::Bstr id;
  com::CheckDescribed(entry.GetId(id.Out()));
  return id.str();
}

std::optional<std::u16string> PropertyOf(IUserEntry& entry, const char16_t* name) {
  com::Variant value;
  const HRESULT result = entry.GetProperty(name, value.Out());
  // Tested before CheckDescribed, so that a property the entry doesn't have gives nullopt, while
  // other failures throw.
  if (result == kUserPropertyMissing) return std::nullopt;
  com::CheckDescribed(result);
  return value.Text();
}

}  // namespace addrbook
