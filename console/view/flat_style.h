// Fusion with flat, rounded controls and more room in them. All its colours come from the palette.
#pragma once

class QStyle;

namespace view {

// Properties of a button: it is filled with colour; it has an arrow at its end.
constexpr char kProminent[] = "prominent";
constexpr char kOpensMenu[] = "opensMenu";
// Of a list or tree: its rows are rounded.
constexpr char kSidebar[] = "sidebar";

QStyle* NewFlatStyle();

}  // namespace view
