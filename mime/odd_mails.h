// Mails that a filter could read differently than people do. What they see has been asked of real readers, named by
// letters: D Dovecot, G GMime, E Evolution, K KMail, P Python's email; and M for all of them, once Postfix has mended
// the mail on its way.
#pragma once

#include <string>
#include <vector>

namespace mime_testing {

// One row of the table: a mail, the tree that our own parser must make of it, and the readers that
// must agree. The first test checks every tree; the second asks the installed readers and compares
// only the answers of those that the row names. Leaving a reader out does not claim that it reads
// the mail otherwise, only that its answer is not compared.
struct OddMail {
  // Printed when an expectation fails. It continues the heading of its group, so "in pieces" under
  // "Boundaries" means a boundary in pieces.
  const char* what;
  std::string mail;  // with "\n" for its line breaks
  // A single part is its type, its file name if it has one, and its text in quotes; a multipart
  // lists its parts in square brackets. A lone CR within a text is spelled out in angle brackets.
  std::string tree;  // as we read it; breaks at the end of a text are left out
  // One letter for each reader. Where it is empty, the row binds our parser alone, and the second
  // test compares nothing for it.
  std::string readers;
};

// "hello" in Base64.
inline std::string Encoded(const std::string& fields) {
  // `fields` comes without its last line break: the first break added behind it ends the last
  // field, and the second makes the empty line. A row expects `hello` if the encoding has to be
  // recognized and `raw` if the body has to stay as it is.
  return "MIME-Version: 1.0\n" + fields + "\n\naGVsbG8=\n";
}

// A text and a page, which begin with such delimiter lines.
inline std::string TwoParts(const std::string& type, const std::string& delimiter) {
  // `delimiter` is the whole line with its leading dashes. It is given apart from the boundary in
  // `type`, so that a row states which boundary has to be understood. With `boundary*1=c;
  // boundary*0="b"` and `--bc`, the parts are found only if the pieces are joined by their
  // numbers; the closing line is then `--bc--`. The first part has no fields and therefore counts
  // as text/plain.
  return "MIME-Version: 1.0\nContent-Type: " + type + "\n\n" + delimiter + "\n\none\n" + delimiter +
         "\nContent-Type: text/html\n\n<b>two</b>\n" + delimiter + "--\n";
}

// The body follows the Content-Type line directly. A row that wants the usual empty line has to
// begin its body with a line break; the rows about a missing empty line begin with the delimiter
// line instead.
inline std::string Mixed(const std::string& body) {
  return "MIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=b\n" + body;
}

// Builds the table anew at each call. The second test uses a row's position as the number of its
// mail, so mails and expectations must come in the same order. Where readers disagree, a pair of
// rows can bind our parser to both: for `boundary=a; boundary=b`, one row has `--a` lines and the
// next `--b` lines, and both expect two parts. Likewise, base64 beside 7bit has to be decoded
// whichever of the two fields comes first.
inline std::vector<OddMail> OddMails() {
  // `hello` is the tree of a body that was decoded, or that was plain from the start.
  const std::string encoding = "Content-Transfer-Encoding: ", hello = "text/plain \"hello\"";
  // `raw` is the tree of the Base64 body left undecoded. `v` ends its own line, while `encoding`
  // and `type` stop before the value, which the row supplies.
  const std::string raw = "text/plain \"aGVsbG8=\"", v = "MIME-Version: 1.0\n", type = "Content-Type: ";
  const std::string one = "multipart/mixed[text/plain \"one\"]";
  // The tree of every TwoParts mail: those rows vary how the boundary is written, not what it
  // leads to.
  const std::string two = "multipart/mixed[text/plain \"one\", text/html \"<b>two</b>\"]";
  // Takes the whole parameter list, since the rows vary the spelling of the parameter's name as
  // well as its value.
  const auto mixed = [](const std::string& parameters) { return "multipart/mixed; " + parameters; };
  // The mail has no Content-Type, so the tree says text/plain, and the file name can come only
  // from these parameters.
  const auto named = [&](const std::string& parameters) {
    return v + "Content-Disposition: attachment; " + parameters + "\n\nhello\n";
  };
  // Shared by all `named` rows. `filename=a.txt; filename*=utf-8''b` must give a.txt too, so the
  // plain form wins over the encoded one.
  const std::string file = "text/plain a.txt \"hello\"";
  return {
      // Fields
      {"a blank before the colon", Encoded("Content-Transfer-Encoding : base64"), hello, "DGM"},
      {"a tab before the colon", v + "Content-Type\t: text/html\n\n<b>x</b>\n", "text/html \"<b>x</b>\"", "DGM"},
      {"a blank within the name", Encoded("Content Transfer-Encoding: base64"),
       "text/plain \"Content Transfer-Encoding: base64\n\naGVsbG8=\"", "PM"},
      {"a colon on the next line", Encoded("Content-Transfer-Encoding\n : base64"),
       "text/plain \"Content-Transfer-Encoding\n : base64\n\naGVsbG8=\"", "PM"},
      {"odd cases", Encoded("cONTENT-tRANSFER-eNCODING: bASE64"), hello, "DGEKP"},
      {"a value on the next line", Encoded("Content-Transfer-Encoding:\n base64"), hello, "DGEK"},
      {"a folded value", Encoded(encoding + "base\n 64"), raw, "DGEKP"},
      {"two types", v + type + "text/html\n" + type + "text/plain\n\n<b>x</b>\n", "text/html \"<b>x</b>\"", "DEKP"},
      {"a line of a mailbox file", ">From a@b Mon Jan  1 00:00:00 2020\n" + Encoded(encoding + "base64"), hello,
       "DGEKM"},
      {"a line that is no field", v + "Subject: a\nline\n" + type + "text/html\n\n<b>x</b>\n", "text/html \"<b>x</b>\"",
       "DGE"},
      // No empty line
      {"before a text", v + "Subject: a\nhello\n", hello, "PM"},
      {"before a text with a colon", v + "Subject: a\nhello\nsee: this\n\nworld\n",
       "text/plain \"hello\nsee: this\n\nworld\"", "PM"},
      {"before Base64", v + encoding + "base64\naGVsbG8=\n", hello, "PM"},
      {"before the first delimiter line", Mixed("--b\n\none\n--b--\n"), one, "PM"},
      {"before a delimiter line with fields behind it", Mixed("--b\n" + type + "text/html\n\none\n--b\n\ntwo\n--b--\n"),
       "multipart/mixed[text/html \"one\", text/plain \"two\"]", "PM"},
      // Lines
      {"a CR more behind a field", v + "Subject: a\r\n" + encoding + "base64\n\naGVsbG8=\n", hello, "DGEKM"},
      {"a lone CR between fields", v + "Subject: a\r" + encoding + "base64\n\naGVsbG8=\n", raw, "DGEKM"},
      {"a lone CR before a delimiter line", Mixed("\n--b\n\none\r--b\n\ntwo\n--b--\n"),
       "multipart/mixed[text/plain \"one<CR>--b\n\ntwo\"]", "DGEK"},
      // Encodings
      {"a semicolon behind it", Encoded(encoding + "base64;"), hello, "EK"},
      {"a word behind it", Encoded(encoding + "base64 x"), hello, "GEK"},
      {"a word behind quoted-printable", v + encoding + "quoted-printable x\n\nh=65llo\n", hello, "GEK"},
      {"a comment behind it", Encoded(encoding + "base64 (x)"), hello, "DGEK"},
      {"only a comment", Encoded(encoding + "7bit (base64)"), raw, "DGEKP"},
      {"a text under such a name", v + encoding + "base64;\n\na text\n", "text/plain \"a text\"", "DGP"},
      {"a name that only begins alike", Encoded(encoding + "b"), raw, "DGEKP"},
      {"two encodings", Encoded(encoding + "base64\n" + encoding + "7bit"), hello, "DEKP"},
      {"two encodings, the other way round", Encoded(encoding + "7bit\n" + encoding + "base64"), hello, "G"},
      // None of these readers decodes them. Another may, and nobody writes a text that looks like Base64.
      {"a longer name", Encoded(encoding + "x-base64"), hello, ""},
      {"quotes", Encoded(encoding + "\"base64\""), hello, ""},
      {"a longer name, quoted-printable", v + encoding + "x-quoted-printable\n\nh=65llo\n", hello, ""},
      // Boundaries
      {"in pieces", TwoParts(mixed("boundary*1=c; boundary*0=\"b\""), "--bc"), two, "DGEKP"},
      {"encoded", TwoParts(mixed("boundary*=us-ascii''b%63"), "--bc"), two, "GEKP"},
      {"in encoded pieces", TwoParts(mixed("boundary*0*=''b; boundary*1*=%63"), "--bc"), two, "GEKP"},
      {"plain and in pieces", TwoParts(mixed("boundary*0=b; boundary*1=c; boundary=x"), "--x"), two, "DEP"},
      {"beside a longer name", TwoParts(mixed("boundary-x=x; boundary=b"), "--b"), two, "DGEKP"},
      {"with an escape", TwoParts(mixed("boundary=\"b\\c\""), "--bc"), two, "DGEK"},
      {"with a quote", TwoParts(mixed("boundary=\"b\\\"c\""), "--b\"c"), two, "DGEKP"},
      {"with a comment before it", TwoParts(mixed("(boundary=x;) boundary=(x)b"), "--b"), two, "DGEK"},
      {"twice", TwoParts(mixed("boundary=a; boundary=b"), "--a"), two, "DGEP"},
      {"twice, and the second counts", TwoParts(mixed("boundary=a; boundary=b"), "--b"), two, "K"},
      {"with a blank at its end", TwoParts(mixed("boundary=\"=b \""), "--=b"), two, "P"},
      {"with words behind it", TwoParts(mixed("boundary=b c"), "--b"), two, "DE"},
      {"in an encoded word", TwoParts(mixed("boundary=\"=?utf-8?q?b?=\""), "--b"), two, "GEK"},
      {"with an encoded line break", TwoParts(mixed("boundary*=''b%0D%0A"), "--b"), two, "P"},
      {"of a type with blanks", TwoParts("multipart / mixed; boundary=b", "--b"), two, "DGEK"},
      // Delimiter lines
      {"in capital letters", Mixed("\n--b\n\none\n--B\n\ntwo\n--b--\n"),
       "multipart/mixed[text/plain \"one\n--B\n\ntwo\"]", "DGEKP"},
      {"that go on", Mixed("\n--b\n\none\n--bx\n\ntwo\n--b--\n"),
       "multipart/mixed[text/plain \"one\", text/plain \"two\"]", "DEK"},
      {"behind a blank", Mixed("\n--b\n\none\n --b\n\ntwo\n--b--\n"),
       "multipart/mixed[text/plain \"one\n --b\n\ntwo\"]", "DGEKP"},
      {"that are not closed", Mixed("\n--b\n\none\n"), one, "DGEKP"},
      {"of equal multiparts",
       Mixed("\n--b\n" + type + "multipart/mixed; boundary=b\n\n--b\n\none\n--b--\n--b\n\ntwo\n--b--\n"),
       "multipart/mixed[" + one + ", text/plain \"two\"]", "DGE"},
      {"of an outer multipart",
       Mixed("\n--b\n" + type + "multipart/mixed; boundary=i\n\n--i\n\none\n--b\n\ntwo\n--i\n--b--\n"),
       "multipart/mixed[" + one + ", text/plain \"two\n--i\"]", "DGEKP"},
      // Types and names
      {"a type with blanks", v + type + "text /html\n\n<b>x</b>\n", "text/html \"<b>x</b>\"", "DGEK"},
      {"two types in one", v + type + "text/html, text/plain\n\n<b>x</b>\n", "text/html \"<b>x</b>\"", "GEK"},
      {"no type", v + type + "html\n\n<b>x</b>\n", "text/plain \"<b>x</b>\"", "KP"},
      {"a name in pieces", named("filename*0=a.; filename*1=txt"), file, "DGEKP"},
      {"an encoded name", named("filename*=utf-8''a%2Etxt"), file, "GEKP"},
      {"two names", named("filename=a.txt; filename*=utf-8''b"), file, "DGEP"},
      {"a name beside a longer one", named("filename=a.txt; filename-x=b"), file, "DGEKP"},
      // What looks like a file
      {"a page between begin and end", v + type + "text/html\n\none\nbegin 644 a\n<b>x</b>\nend\n",
       "text/html \"one\nbegin 644 a\n<b>x</b>\nend\"", "DGEKP"},
      {"a text behind a line of data", v + "\nbegin 644 a\n#86)C\nhello\nend\n",
       "text/plain \"begin 644 a\n#86)C\nhello\nend\"", "DGEKP"},
  };
}

}  // namespace mime_testing
