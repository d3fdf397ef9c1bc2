// Mails to damage, and how tests and benchmarks do it. With "\n" for their line breaks, as all mails of the tests.
#pragma once

#include <random>
#include <string>

namespace mime_testing {

// One of everything that the parser treats in a way of its own.
constexpr char kRichMail[] =
    "Received: from a\n\tby b\nSubject: =?utf-8?B?w6Q=?=\n =?iso-8859-1?Q?a=E4?=\nMIME-Version: 1.0\n"
    "Content-Type: multipart/mixed; boundary=\"o\" (comment)\n\npreamble\n--o\n"
    "Content-Type: multipart/alternative; boundary=i\n\n--i\nContent-Transfer-Encoding: quoted-printable\n\n"
    "a=\nb=C3=A4\n--i\nContent-Type: text/html; charset=utf-8\nContent-Transfer-Encoding: base64\n\nPHA+\n--i--\n"
    "--o\nContent-Type: a/b; name=\"=?utf-8?q?=C3=A4?=\"\nContent-Transfer-Encoding: x-uuencode\n\n#86)C\n`\n"
    "--o\nContent-Transfer-Encoding: binary\n\na\rb\n--o--\nepilogue\n";
// The second file is empty: its only line between "begin" and "end" announces no bytes.
constexpr char kPlainMail[] = "Subject: a\n\none\nbegin 644 a.txt\n#86)C\n`\nend\ntwo\nbegin 644 b\n`\nend\n";

// The generator is the only source of chance, so one seed repeats the same damage in the same
// build.
inline std::string Damaged(std::string mail, std::mt19937& random) {
  // The NUL is made by count, since a string made from the literal "\0" would be empty.
  static const std::string kPieces[] = {"--o\r\n", "--i--\r\n", "\r\n",       "\r",
                                        "\t",      "=?",        "?=",         "\"",
                                        "(",       "=",         "begin 644 ", "end\r\n",
                                        ";",       ":",         " ",          std::string(1, '\0'),
                                        "--b",     "*0*=",      "boundary=",  "\r\nContent-Transfer-Encoding: base64"};
  // One to six changes. An empty mail ends the loop early, as the remainder by its size would
  // divide by zero.
  for (auto changes = 1 + random() % 6; changes > 0 && !mail.empty(); --changes) {
    const size_t at = random() % mail.size();
    switch (random() % 5) {
      case 0:
        mail[at] = char(random());
        break;
      case 1:
        mail.insert(at, kPieces[random() % std::size(kPieces)]);
        break;
      case 2:
        mail.erase(at, 1 + random() % 30);
        break;
      case 3:
        // Copies up to 299 bytes from anywhere, so that whole fields or delimiter lines may turn
        // up twice.
        mail.insert(at, mail.substr(random() % mail.size(), random() % 300));
        break;
      case 4:
        // Cutting off loses all that follows, so three times out of four this choice leaves the
        // mail alone.
        if (random() % 4 == 0) mail.resize(at);
        break;
    }
  }
  return mail;
}

}  // namespace mime_testing
