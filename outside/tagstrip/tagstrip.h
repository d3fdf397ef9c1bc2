// The text of an HTML page: without its tags, its comments, and what stands in script and style elements.
#pragma once

#include "platform/text/types.h"

extern "C" {

// What is no tag stays byte for byte, so the text is never longer than the page. It is cut to the room, which counts
// the final zero. A negative result is a failure; the buffer then stays as it was.
PLATFORM_API HRESULT fnTagstrip(char* buffer, ULONG room, const char* html);

// The text as a reader sees it: references are decoded, white space is one blank, <br> and the borders of paragraphs
// and blocks are "\r\n", and the title is left out too. Room and result are as above.
PLATFORM_API HRESULT fnTagstripW(char16_t* buffer, ULONG room, const char16_t* html);
}
