// A mail's text as it is handed to the filter: what people see, what is hidden from them, and the links behind it. In
// one piece of UTF-8 it reads like this, with a sign that no text has in front of whatever people don't see:
//
//   Cheap pills \x1Ehttps://pills.example.com/ \x1Fwords that most mail programs hide
//
// Link the static library mail_text.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "outside/htmlreader/content.h"

namespace Spamcore {

constexpr char kApart = '\f';  // what follows is a text of its own
constexpr char kLink = '\x1E', kHidden = '\x1F';

struct MailText {
  std::u16string seen, hidden;
  std::vector<std::u16string> links;

  void Add(const html::Content& page);
};

// As people see it: a form feed parts words, and of the other signs mail programs show nothing.
std::string WithoutMarks(std::string text);
std::string Write(const MailText& text);
// Of all texts that stand apart, together.
MailText ReadMailText(std::u16string_view written);

}  // namespace Spamcore
