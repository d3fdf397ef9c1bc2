/*
 * Turns a mail's seen text, links and hidden text into one marked string and back. Writing strips
 * the marks from each piece before it puts in its own, so a mail cannot forge them. Reading cuts
 * at each mark and sorts the piece by the mark in front of it.
 */
#include "outside/spamcore/mail_text.h"

#include "platform/text/convert.h"

namespace Spamcore {

std::string WithoutMarks(std::string text) {
  std::ranges::replace(text, kApart, ' ');
  std::erase_if(text, [](char c) { return c == kLink || c == kHidden || c == '\0'; });
  return text;
}

void MailText::Add(const html::Content& page) {
  seen += page.text;
  hidden += page.hidden;
  links.insert(links.end(), page.links.begin(), page.links.end());
}

std::string Write(const MailText& text) {
  std::string written = WithoutMarks(text::ToUtf8(text.seen));
  for (const std::u16string& link : text.links) written += kLink + WithoutMarks(text::ToUtf8(link));
  return text.hidden.empty() ? written : written + kHidden + WithoutMarks(text::ToUtf8(text.hidden));
}

MailText ReadMailText(std::u16string_view written) {
  constexpr char16_t kMarks[] = {kApart, kLink, kHidden, u'\0'};
  MailText text;
  // The text starts as if a form feed stood before it, so what precedes the first mark is seen
  // text.
  for (char16_t mark = kApart;;) {
    const size_t end = std::min(written.find_first_of(kMarks), written.size());
    const std::u16string_view part = written.substr(0, end);
    if (mark == kLink)
      text.links.emplace_back(part);
    else
      (mark == kHidden ? text.hidden : text.seen).append(part) += u' ';
    if (end == written.size()) return text;
    // This mark decides about the next piece. "a", kLink, "b", kApart, "c" gives the link "b" and
    // the seen text "a c ", where the added spaces keep the words apart.
    mark = written[end];
    written.remove_prefix(end + 1);
  }
}

}  // namespace Spamcore
