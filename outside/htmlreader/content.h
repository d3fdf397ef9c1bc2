// What a page holds for those who read it.
#pragma once

#include <string>
#include <vector>

namespace html {

struct Content {
  // What people see. White space is one blank, outside <pre>; so is the border of a table cell. <br> and the borders of
  // blocks are "\r\n". Other tags, comments and characters without width part no word. A no-break space is a blank.
  std::u16string text;
  // What they don't see (style.h), with the words around it, as it would read if it were seen: for ch<b hidden>x</b>eap
  // the text has "cheap", and here stands a line "chxeap". So do pieces beside one another that may be one word or two,
  // read the other way. Also what only some mail programs show: words for a picture, or what is written for Outlook.
  std::u16string hidden;
  // The values of href, src, action, background and the like in the page's order, without the white space that browsers
  // drop, and without the end of one that is far longer than any address.
  std::vector<std::u16string> links;
  // The one of them by which the page completes the others; empty without <base href>, and for one that is longer than
  // any server's.
  std::u16string base;
};

}  // namespace html
