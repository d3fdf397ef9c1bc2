// What a person does, from the view and from tests alike. Each call is false, and does nothing, when the control is
// disabled or hidden. Sheets and wizards have such calls of their own.
#pragma once

#include "platform/ui/dialog.h"
#include "platform/ui/list.h"

namespace ui::user {

PLATFORM_API bool Click(ButtonControl& button);
PLATFORM_API bool Step(ButtonControl& radio, bool forwards);  // an arrow key: clicks the next one of its group
PLATFORM_API bool Click(LabelControl& link);

// The whole new text of the field. It is cut to the limit, and a field for digits keeps only those.
PLATFORM_API bool Type(EditControl& edit, std::u16string_view text);
PLATFORM_API bool Step(EditControl& edit, int steps);  // its spin
PLATFORM_API bool Select(EditControl& edit, size_t from, size_t to);

PLATFORM_API bool Type(ComboControl& combo, std::u16string_view text);
PLATFORM_API bool DropDown(ComboControl& combo);
PLATFORM_API bool Choose(ComboControl& combo, int index);
PLATFORM_API bool Choose(ComboControl& combo, std::u16string_view text);  // false when no item has it

PLATFORM_API bool Slide(RangeControl& slider, int position);

// A block of the week grid, given by two opposite corners.
PLATFORM_API bool Mark(WeekControl& week, int day, int hour, int other_day, int other_hour, bool on);

PLATFORM_API bool Select(ListControl& list, std::span<const ListControl::Range> ranges);
PLATFORM_API bool Select(ListControl& list, std::initializer_list<size_t> positions);
PLATFORM_API bool Click(ListControl& list, size_t position);  // selects the row alone, unless it is selected already
PLATFORM_API bool DoubleClick(ListControl& list, size_t position);
PLATFORM_API bool ClickTick(ListControl& list, size_t position);
PLATFORM_API bool ClickHeader(ListControl& list, int column);
PLATFORM_API bool Type(ListControl& list, std::u16string_view beginning);  // selects the next row that begins so
PLATFORM_API bool Key(ListControl& list, KeyCode key);

// Enter clicks the default button, Escape (and the close box) the cancel button, and F1 opens the help.
PLATFORM_API bool Key(Dialog& dialog, KeyCode key);

}  // namespace ui::user
