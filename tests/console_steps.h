// What a person does in many rows of the table "a setting changes the next mail".
#pragma once

#include "tests/console_changes.h"

namespace suite_testing {

using Step = std::function<void(Scene&)>;

inline Step Tick(const char* node, int page_id, std::vector<int> buttons) {
  return [=](Scene& scene) {
    ui::Page& page = scene.OpenPage(node, page_id);
    for (const int button : buttons) EXPECT_TRUE(ui::user::Click(page.Button(button))) << button;
  };
}

inline Step Both(Step first, Step second) {
  return [=](Scene& scene) { first(scene), second(scene); };
}

}  // namespace suite_testing
