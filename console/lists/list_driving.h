// For tests and the benchmark: what a person does to get a list and a subscriber.
#pragma once

#include "console/testing/console_driver.h"

namespace console::list_driving {

constexpr char kNode[] = "Mail management/Mailing lists";
enum Command { kNewsletter, kDiscussionList };

inline void RunWizard(ConsoleDriver& console, Command command, std::function<void(ui::Sheet&)> script) {
  console.Select(kNode);
  console.host_.ExpectWizard(std::move(script));
  console.frame().DoCommand(command, ui::Frame::Target::kNode);
}

// With all that the wizard proposes. `box` may come when the name is given.
inline void MakeList(ConsoleDriver& console, Command command, const std::u16string& name, int box = 0) {
  RunWizard(console, command, [&](ui::Sheet& wizard) {
    ui::user::Type(wizard.page().Edit(1006), name);
    if (box) console.host_.ExpectBox(box);
    while (wizard.Next()) continue;
    wizard.Finish();
  });
}

inline void AddSubscriber(ConsoleDriver& console, ui::Page& page, const std::u16string& address) {
  console.host_.ExpectEntry(130, 1182, address);
  ui::user::Click(page.Button(1120));
}

}  // namespace console::list_driving
