// Mails that have cost far more than their size, or ended the program that reads them.
#pragma once

#include "platform/text/format.h"
#include "tests/bench/hostile_shapes.h"
#include "tests/served_suite.h"

namespace suite_testing {

struct CostlyMail {
  const char* name;
  std::string sender = "a@example.com";
  std::string fields = {};
  std::string body = {};

  // With a word in it to which a filter can object.
  std::string Text() const {
    // A From field already in the fields wins, as in the long name and subject; otherwise the
    // header names the same sender as the envelope. The search minds case and the space behind the
    // colon.
    const std::string from = fields.find("From: ") == std::string::npos ? "From: " + sender + "\r\n" : "";
    // The empty line that ends the header follows the fields directly, so fields that are not
    // empty must end with a line break of their own. In a multipart mail this first casino stands
    // before the first boundary, outside all parts.
    return text::Format("Message-ID: %s\r\n%s%s\r\ncasino\r\n%s\r\n", Letter::NewId(), from, fields, body);
  }
};

// Stops at the first piece that reaches the size, so the text may be longer by less than one
// piece; size 0 gives an empty text. The running number makes each piece differ: h0.example,
// h1.example and so on, about 42,000 hosts for 1,000,000 bytes.
inline std::string Numbered(std::string_view before, std::string_view after, size_t size) {
  std::string text;
  for (int i = 0; text.size() < size; ++i) text += text::Format("%s%d%s", before, i, after);
  return text;
}

// Builds all the texts anew on each call, some of them many megabytes long.
inline std::vector<CostlyMail> CostlyMails() {
  const std::string html = "Content-Type: text/html\r\n";
  return {
      {.name = "dots in an address", .fields = "From: Eve <eve@x>, a@" + std::string(60'000, '.') + "\xC3\xA9\r\n"},
      {.name = "a long name and subject",
       .fields = "From: " + Fill("Ann Example ", 500'000) +
                 "<a@example.com>\r\nSubject: " + Fill("Ann Example ", 500'000) + "\r\n"},
      {.name = "a boundary of line breaks",
       .fields = "Content-Type: multipart/mixed; boundary*=utf-8''" + Fill("%0D%0A", 60'000) + "\r\n",
       .body = Fill("\r\n", 4'000'000)},
      {.name = "links below a long base",
       .fields = html,
       .body = "<base href='http://x.example/" + Fill("a/", 500'000) + "'>" + Fill("<a href=b>c</a>\r\n", 500'000)},
      {.name = "a link to dots", .fields = html, .body = "<a href='http://" + Fill("\xC3\xA9.", 1'000'000) + "'>x</a>"},
      {.name = "many hosts", .fields = html, .body = Numbered("http://h", ".example/\r\n", 1'000'000)},
      {.name = "parts with long types",
       .fields = "Content-Type: multipart/mixed; boundary=b\r\n",
       .body = Fill("--b\r\nContent-Type: text/plain; " + Fill("a=b; ", 100'000) + "\r\n\r\ncasino\r\n", 30'000'000)},
      {.name = "many invitations",
       .fields = "Content-Type: multipart/mixed; boundary=b\r\n",
       .body = Numbered("--b\r\nContent-Type: text/calendar\r\n\r\nSUMMARY:casino ", "\r\n", 300'000)},
      {.name = "a long style", .fields = html, .body = "<p style='" + Fill("color:red;", 30'000'000) + "'>x</p>"},
      {.name = "plain text", .body = Fill("word and word\r\n", 30'000'000)},
  };
}

}  // namespace suite_testing
