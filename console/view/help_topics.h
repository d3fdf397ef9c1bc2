// Where the help of each page stands in docs/.
#pragma once

#include <span>

namespace view {

struct HelpTopic {
  int number;
  const char* place;  // a file, perhaps with a heading as links name it: "lists.md#new-senders"
};

// The first one serves for all numbers that aren't listed.
std::span<const HelpTopic> HelpTopics();
const char* HelpPlace(int number);

struct HelpPage {
  const char* file;
  const char* title;
  const char* icon;
};

// The contents of the help, in their order.
std::span<const HelpPage> HelpPages();

}  // namespace view
