#include "tests/bench/hostile_shapes.h"

#include <vector>

#include "platform/text/format.h"

namespace suite_testing {
namespace {

using namespace std::string_literals;

constexpr char kText[] = "\r\n\r\nSee you on Monday.\r\n";

Place Field(const char* name, const std::string& before, const std::string& after = "") {
  return {name, before, after + kText};
}

Place Body(const char* name, const std::string& type, const std::string& before = "", const std::string& after = "") {
  return {name, "MIME-Version: 1.0\r\nContent-Type: " + type + "\r\n\r\n" + before, after + "\r\n"};
}

Place Page(const char* name, const std::string& before, const std::string& after) {
  return Body(name, "text/html; charset=utf-8", "<html>" + before, after + "<p>See you on Monday.</html>");
}

std::vector<Place> MakePlaces() {
  const std::string parts = "\r\n\r\n--b\r\n\r\none\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>two\r\n--b--";
  const std::string mixed = "multipart/mixed; boundary=b";
  return {
      Field("the header", ""),
      Field("the name in From", "From: ", " <eve@example.com>"),
      Field("the quoted name in From", "From: \"", "\" <eve@example.com>"),
      Field("the address in From", "From: ", "@example.com"),
      Field("the domain in From", "From: Eve <eve@", ">"),
      Field("To", "To: "),
      Field("Reply-To", "Reply-To: "),
      Field("Subject", "Subject: "),
      Field("an encoded subject", "Subject: =?utf-8?Q?", "?="),
      Field("Received", "Received: from "),
      Field("References", "References: "),
      Field("List-Unsubscribe", "List-Unsubscribe: <"),
      Field("DKIM-Signature", "DKIM-Signature: v=1; "),
      Field("a type's parameters", "MIME-Version: 1.0\r\nContent-Type: text/plain; "),
      Field("a charset", "MIME-Version: 1.0\r\nContent-Type: text/plain; charset=\"", "\""),
      Field("a file's name", "MIME-Version: 1.0\r\nContent-Disposition: attachment; filename=\"", "\""),
      Field("a boundary", "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=\"", "\"" + parts),
      Body("before the parts", mixed, "", parts),
      Body("a part's header", mixed, "--b\r\n", parts),
      Body("behind the parts", mixed, parts + "\r\n"),
      Body("alternatives", "multipart/alternative; boundary=b", "--b\r\n\r\none\r\n--b\r\n", parts),
      Body("a mail within", "message/rfc822"),
      Body("a text within a mail", "message/rfc822", "Subject: a\r\n\r\n"),
      Body("a plain text", "text/plain; charset=utf-8"),
      Body("a link in a text", "text/plain", "http://www.example.com/"),
      Body("a host in a text", "text/plain", "http://"),
      Body("an encoded text", "text/plain\r\nContent-Transfer-Encoding: base64"),
      Body("a quoted text", "text/plain\r\nContent-Transfer-Encoding: quoted-printable"),
      Body("Japanese", "text/plain; charset=iso-2022-jp", "\x1B$B"),
      Body("Chinese", "text/plain; charset=hz-gb-2312", "~{"),
      Body("UTF-7", "text/html; charset=utf-7"),
      Body("UTF-16", "text/html; charset=utf-16"),
      Body("a calendar", "text/calendar", "BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSUMMARY:"),
      Body("RTF", "application/rtf; name=a.rtf", "{\\rtf1\\ansi ", "}"),
      Body("a table of fonts in RTF", "text/rtf", "{\\rtf1{\\fonttbl", "}}"),
      Body("TNEF", "application/ms-tnef; name=winmail.dat", "\x78\x9F\x3E\x22\x01\x00"s),
      Page("a page", "", ""),
      Page("a page's head", "<head>", "</head>"),
      Page("a tag", "<a ", ">x</a>"),
      Page("a link", "<a href=\"http://www.example.com/", "\">x</a>"),
      Page("a link's host", "<a href=\"http://", "/\">x</a>"),
      Page("the base of links", "<base href=\"http://", "/\"><a href=a>x</a>"),
      Page("a style", "<p style=\"", "\">x</p>"),
      Page("a style sheet", "<style>", "</style>"),
      Page("a comment", "<!--", "-->"),
      Page("a script", "<script>", "</script>"),
      Page("a table", "<table>", "</table>"),
  };
}

std::vector<std::string> MakePieces() {
  std::vector<std::string> pieces;
  for (const char c : " \t.,:;@<>()[]{}\"'\\/=?&#%*+-_!$~^|`0aZ"s) pieces.emplace_back(1, c);
  for (const char* piece :
       {// fields, addresses and encoded words
        "\r\n", "\r\n ", "\r\n\t", "a: b\r\n", "From: a@b.c\r\n", "Received: from a ([192.0.2.1])\r\n",
        "Content-Type: text/html\r\n", "a@b.c, ", "a <a@b.c>, ", "\"a\" <a@b.c>, ", "a@", "a,", "(a)", "(a", "a:b;",
        "\\\"", "a.b.", "a-", "<a@b>", "; a=b", "; a*0=b", "; a*1*=%20", "; boundary=c",
        "=?utf-8?Q?a?= ", "=?utf-8?B?YQ==?= ", "=?utf-8?Q?\?=", "=?a?q?", "=?iso-2022-jp?B?GyRCJCIbKEI=?= ", "=20",
        "=\r\n", "%20", "%", "%u0041", "YWJj", "[192.0.2.1] ", "192.0.2.1 ", "1.", "::", "xn--a.",
        // parts and files
        "--b\r\n", "--b\r\n\r\na\r\n", "--b--\r\n", "--",
        "--b\r\nContent-Type: multipart/mixed; boundary=c\r\n\r\n--c\r\n",
        "--b\r\nContent-Type: message/rfc822\r\n\r\n", "--b\r\nContent-Disposition: attachment; filename=a.exe\r\n\r\n",
        "begin 644 a\r\n", "begin 644 a\r\n#86)C\r\n`\r\nend\r\n", "-----BEGIN PGP SIGNED MESSAGE-----\r\n", "> ", ">",
        // links
        "http://", "http://a.example/ ", "http://a.example/", "www.", "www.a.example ", "a.example ", "a.example/",
        "//", "a@b.example ", "../", "/a", "?a=b&", "http://a@", "http://a.b.c.d.e.f.g.h/ ", "javascript:", "data:,",
        // pages and styles
        "<", "</", "<a", "<a>", "</a>", "<b>", "<b", "</b>", "<p>", "<div>", "</div>", "<span>a</span>", "<br>",
        "<a href=b>c</a>", "<a href=http://a.example/>b</a>", "<img src=a>", "<img src=cid:a>", "<!--", "-->",
        "<!-- a -->", "<!", "<?", "<![CDATA[", "]]>", "&amp;", "&lt", "&#65;", "&#x41", "&a", "<table>", "<tr><td>",
        "<td>", "</table>", "<select>", "<option>", "<svg>", "</svg>", "<math>", "<template>", "<style>",
        "<style></style>", "</style>", "<script>", "</script>", "<title>", "<textarea>", "<pre>", "<li>",
        "<font color=#fff>a</font>", "<p style=\"display:none\">a</p>", "<p hidden>", "a=b ", "a=\"b\" ", "a=\"",
        "style=a ", "href=a ", "a{b:c}", "a{", "a:b;", "color:red;", "display:none;", "/*", "*/", "/**/", "@import a;",
        "@media a{", ".a,", ".a ", "a>", "url(", "expression(",
        // RTF and charsets
        "{\\b a}", "\\b ", "\\'41", "\\u65?", "{\\f0 a;}", "{\\f1\\fcharset128 a;}", "\\bin1 ", "{\\*\\a ", "\\uc9 ",
        "\\par ", "\x1B$B", "\x1B(B", "\x1B$B$\"\x1B(B", "~{", "~}", "+", "+AGE-", "\xFF", "\xFE\xFF", "\xC3",
        "\xC3\xA9", "\xC3\xA9.", "\xE2\x80\x8B", "\xF0\x9D\x95\x9A", "\xCC\x81", "\xE3\x81\x82",
        // words
        "a ", "word ", "casino ", "casin", "c a s i n o ", "casino. ", "mybank ", "replica watches ", "replica ",
        "unsubscribe ", "free ", "$1 ", "100% ", "aa bb ", "a-b-", "-----Original Message-----\r\n"})
    pieces.emplace_back(piece);
  pieces.emplace_back(1, '\0');
  pieces.emplace_back("a\0"s);
  pieces.emplace_back("\x01\x06\x90\x08\x00\x04\x00\x00\x00\x00\x00\x00\x00\x00\x00"s);  // attributes of TNEF
  pieces.emplace_back("\x02\x02\x90\x06\x00\x00\x00\x00\x00\x00\x00"s);
  return pieces;
}

}  // namespace

std::span<const Place> Places() {
  static const std::vector<Place> places = MakePlaces();
  return places;
}

std::span<const std::string> Pieces() {
  static const std::vector<std::string> pieces = MakePieces();
  return pieces;
}

std::string Fill(std::string_view piece, size_t size) {
  std::string text;
  text.reserve(size + piece.size());
  while (text.size() < size) text += piece;
  return text;
}

std::string Shown(std::string_view piece) {
  std::string shown;
  for (const char c : piece) shown += c >= ' ' && c < '\x7F' ? std::string(1, c) : text::Format("<%02X>", int(BYTE(c)));
  return shown;
}

}  // namespace suite_testing
