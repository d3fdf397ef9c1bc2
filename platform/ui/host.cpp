/*
 * Holds the host that everything shown to a person goes through, and prepares boxes and menus for
 * it from the resources. SetHost has to come first: host() throws without one, and PopUp calls it.
 * MakeBox only builds a Box; showing it is left to the caller.
 */
#include "platform/ui/host.h"

#include "platform/ui/dialog.h"

namespace ui {
namespace {

Host* the_host = nullptr;

// Takes the "[Remove|Keep]" off the end of a text.
std::vector<std::u16string> TakeButtons(std::u16string& text) {
  const size_t open = text.rfind(u" [");
  if (!text.ends_with(u']') || open == text.npos) return {};
  std::vector<std::u16string> buttons(1);
  // In "Remove them? [Remove|*Keep]" open is 12 and the size 27, so 12 characters are read from 14
  // on: "Remove|*Keep".
  for (const char16_t c : text.substr(open + 2, text.size() - open - 3)) {
    c == u'|' ? void(buttons.emplace_back()) : buttons.back().push_back(c);
  }
  text.resize(open);
  return buttons;
}

}  // namespace

void SetHost(Host* host) {
  the_host = host;
}

Host& host() {
  if (!the_host) throw std::logic_error("nothing can be shown here");
  return *the_host;
}

Box MakeBox(const Resources& resources, int text_id, Icon icon, text::Args values) {
  Box box = {.id = text_id, .icon = icon, .text = resources.Text(text_id)};
  box.buttons = TakeButtons(box.text);
  for (size_t i = 0; i < box.buttons.size(); ++i) {
    if (!box.buttons[i].starts_with(u'*')) continue;
    box.buttons[i].erase(0, 1);
    box.preset = i;
  }
  if (box.buttons.empty() && icon == Icon::kQuestion) box.buttons = {u"Yes", u"No"};
  // The values come in after the buttons are split off, so brackets in a value can't turn into
  // buttons.
  if (!values.empty()) box.text = text::FormatArgs(box.text, values);
  return box;
}

int PopUp(int menu_id, const Control& at, const std::vector<int>& disabled) {
  std::vector<MenuItem> items;
  for (const Element& item : at.dialog().resources().Menu(menu_id).children)
    items.push_back({item.id, item.text, std::ranges::count(disabled, item.id) == 0});
  return host().PopUp(items, at);
}

}  // namespace ui
