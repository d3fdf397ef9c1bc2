// A text of a mail, decoded. What cannot be converted becomes "_", and zeros are left out, as mail programs show
// nothing for them. What fails raises a _com_error.
#pragma once

#include <functional>

#include "mta/shown_texts.h"
#include "mta/worksheet.h"
#include "outside/htmlreader/style_sheet.h"

// Piece by piece, until the text ends or `take` answers false.
void ReadInBlocks(const ShownText& text, const std::function<bool(std::u16string_view)>& take);
// How much room a text takes of what is read of a mail. What nobody sees takes none, so it can't push others out.
size_t RoomOf(std::u16string_view text);
// Adds a piece, and returns its room. One that takes none becomes a blank.
size_t AddPiece(std::u16string_view piece, std::u16string* text);
// For an html::Reader that is given these pieces.
html::StyleSheet StylesOf(const ShownText& page);

// A short text is decoded once for all modules, and a short page also read once. Null for one of more than
// Worksheet::kLongestInput bytes, and without a worksheet.
Worksheet::ShortText* KeptText(const ShownText& text, Worksheet* sheet);
const html::Content& PageIn(Worksheet::ShortText* text);
