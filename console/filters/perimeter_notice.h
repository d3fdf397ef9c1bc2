// The box that tells which server a check will judge, for the checks that go by the sending server's address.
#pragma once

namespace console {

struct PerimeterNotice {
  const char16_t* page;  // its name in the log
  int behind_others;     // a text that takes the perimeter servers, a line each
  int at_perimeter;      // a warning
};

// Shows nothing when the settings cannot be read, or name no server where they should.
void ShowPerimeterNotice(const PerimeterNotice& notice);

}  // namespace console
