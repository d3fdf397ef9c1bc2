/*
 * Supplies the mails for the hunt and judges what they cost. A place is the text before and behind
 * the spot where a stranger's text goes; a piece is a short text that means something to certain
 * grammars. Fill repeats a piece up to a size, and ShapeOf and ShapesOf wrap this into functions
 * of the size, so that the same shape can be built small and large. HarmOf calls for three such
 * sizes, compares the times, and returns empty text for what is harmless.
 */
#include "tests/bench/hostile_shapes.h"

#include <algorithm>
#include <vector>

#include "platform/text/format.h"

namespace suite_testing {
namespace {

using namespace std::string_literals;

// Ends the line of the field and then the header, so that each place in a field is followed by a
// short body.
constexpr char kText[] = "\r\n\r\nSee you on Monday.\r\n";

// The tried text lands within the field: for "Subject" the mail reads "Subject: ", then the text,
// then the end of the header. What is passed as after has to close whatever before has opened,
// such as a quote or an angle bracket.
Place Field(const char* name, const std::string& before, const std::string& after = "", unsigned more = 0) {
  return {name, before, after + kText, kFields | more};
}

// The header is complete before the tried text begins. The type may bring more lines of the header
// with it, as the encoded texts do with their Content-Transfer-Encoding.
Place Body(const char* name, unsigned grammars, const std::string& type, const std::string& before = "",
           const std::string& after = "") {
  return {name, "MIME-Version: 1.0\r\nContent-Type: " + type + "\r\n\r\n" + before, after + "\r\n", grammars};
}

Place Page(const char* name, const std::string& before, const std::string& after, unsigned grammars = kPages) {
  return Body(name, grammars, "text/html; charset=utf-8", "<html>" + before, after + "<p>See you on Monday.</html>");
}

// The semicolon behind the text ends the command that it stands in. The last value marks the place
// as one for the robot, which decides about sender, recipient and order in the hunt.
Place Command(const char* name, const std::string& before) {
  return {name, "MIME-Version: 1.0\r\nContent-Type: text/plain\r\n\r\n" + before, ";\r\n", kCommands | kWords, true};
}

std::vector<Place> MakePlaces() {
  // Starts with an empty line, so it can follow a header that is still open: in "a part's header"
  // it ends the header of the first part. Then come a plain part, an HTML part and the closing
  // boundary.
  const std::string parts = "\r\n\r\n--b\r\n\r\none\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>two\r\n--b--";
  const std::string mixed = "multipart/mixed; boundary=b";
  return {
      Field("the header", ""),
      Field("the name in From", "From: ", " <eve@example.com>", kWords),
      Field("the quoted name in From", "From: \"", "\" <eve@example.com>", kWords),
      Field("the address in From", "From: ", "@example.com"),
      Field("the domain in From", "From: Eve <eve@", ">", kLinks),
      Field("To", "To: "),
      Field("Reply-To", "Reply-To: "),
      Field("Subject", "Subject: ", "", kWords),
      Field("an encoded subject", "Subject: =?utf-8?Q?", "?=", kWords | kCharsets),
      Field("Received", "Received: from "),
      Field("References", "References: "),
      Field("List-Unsubscribe", "List-Unsubscribe: <", "", kLinks),
      Field("DKIM-Signature", "DKIM-Signature: v=1; "),
      Field("a type's parameters", "MIME-Version: 1.0\r\nContent-Type: text/plain; "),
      Field("a charset", "MIME-Version: 1.0\r\nContent-Type: text/plain; charset=\"", "\""),
      Field("a file's name", "MIME-Version: 1.0\r\nContent-Disposition: attachment; filename=\"", "\""),
      Field("a boundary", "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=\"", "\"" + parts, kParts),
      Body("before the parts", kParts, mixed, "", parts),
      Body("a part's header", kParts | kFields, mixed, "--b\r\n", parts),
      Body("behind the parts", kParts, mixed, parts + "\r\n"),
      Body("alternatives", kParts, "multipart/alternative; boundary=b", "--b\r\n\r\none\r\n--b\r\n", parts),
      Body("a mail within", kParts | kFields, "message/rfc822"),
      Body("a text within a mail", kWords | kLinks, "message/rfc822", "Subject: a\r\n\r\n"),
      Body("a plain text", kWords | kLinks | kParts, "text/plain; charset=utf-8"),
      Body("a link in a text", kLinks, "text/plain", "http://www.example.com/"),
      Body("a host in a text", kLinks, "text/plain", "http://"),
      Body("an encoded text", kParts, "text/plain\r\nContent-Transfer-Encoding: base64"),
      Body("a quoted text", kParts, "text/plain\r\nContent-Transfer-Encoding: quoted-printable"),
      Body("Japanese", kCharsets, "text/plain; charset=iso-2022-jp", "\x1B$B"),
      Body("Chinese", kCharsets, "text/plain; charset=hz-gb-2312", "~{"),
      Body("UTF-7", kCharsets, "text/html; charset=utf-7"),
      Body("UTF-16", kCharsets, "text/html; charset=utf-16"),
      Body("a calendar", kFields | kLinks, "text/calendar", "BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSUMMARY:"),
      Body("RTF", kRtf | kCharsets, "application/rtf; name=a.rtf", "{\\rtf1\\ansi ", "}"),
      Body("a table of fonts in RTF", kRtf, "text/rtf", "{\\rtf1{\\fonttbl", "}}"),
      Body("TNEF", kTnef, "application/ms-tnef; name=winmail.dat", "\x78\x9F\x3E\x22\x01\x00"s),
      Page("a page", "", "", kPages | kLinks | kWords),
      Page("a page's head", "<head>", "</head>"),
      Page("a tag", "<a ", ">x</a>"),
      Page("a link", "<a href=\"http://www.example.com/", "\">x</a>", kLinks),
      Page("a link's host", "<a href=\"http://", "/\">x</a>", kLinks),
      Page("the base of links", "<base href=\"http://", "/\"><a href=a>x</a>", kLinks),
      Page("a style", "<p style=\"", "\">x</p>"),
      Page("a style sheet", "<style>", "</style>"),
      Page("a comment", "<!--", "-->"),
      Page("a script", "<script>", "</script>"),
      Page("a table", "<table>", "</table>"),
      Command("a command to the robot", "PASSWORD: Xyzzy;\r\n"),
      Command("a list of words to the robot", "PASSWORD: Xyzzy;\r\nADDBODY: "),
      Command("a mail that teaches the robot", "PASSWORD: Xyzzy;\r\nADDASSPAM\r\n"),
  };
}

// By the grammars in which they mean something.
const std::pair<unsigned, std::vector<std::string>> kPieces[] = {
    {kFields,
     {// lines and addresses
      "\r\n", "\r\n ", "\r\n\t", "a: b\r\n", "From: a@b.c\r\n", "Received: from a ([192.0.2.1])\r\n",
      "Content-Type: text/html\r\n", "a@b.c, ", "a <a@b.c>, ", "\"a\" <a@b.c>, ", "a@", "a,", "(a)", "(a", "a:b;",
      "\\\"", "a.b.", "a-", "<a@b>", ":<a@b>",
      // parameters and encoded words
      "; a=b", "; a*0=b", "; a*1*=%20", "; boundary=c",
      "=?utf-8?Q?a?= ", "=?utf-8?B?YQ==?= ", "=?utf-8?Q?\?=", "=?a?q?", "=?iso-2022-jp?B?GyRCJCIbKEI=?= ", "%20", "%",
      "[192.0.2.1] ", "192.0.2.1 ", "1.", "::", "xn--a.", "\xC3\xA9.", "\xC3"}},
    {kParts,
     {"\r\n", "=20", "=\r\n", "YWJj", "--b\r\n", "--b\r\n\r\na\r\n", "--b--\r\n", "--",
      "--b\r\nContent-Type: multipart/mixed; boundary=c\r\n\r\n--c\r\n", "--b\r\nContent-Type: message/rfc822\r\n\r\n",
      "--b\r\nContent-Disposition: attachment; filename=a.exe\r\n\r\n", "begin 644 a\r\n",
      "begin 644 a\r\n#86)C\r\n`\r\nend\r\n", "-----BEGIN PGP SIGNED MESSAGE-----\r\n", "> ", ">",
      "-----Original Message-----\r\n"}},
    {kLinks,
     {// whole ones and their beginnings
      "http://", "http://a.example/ ", "http://a.example/", "www.", "www.a.example ", "a.example ", "a.example/", "//",
      "a@b.example ", "../", "/a", "?a=b&", "http://a@", "http://a.b.c.d.e.f.g.h/ ", "javascript:", "data:,",
      // parts of them
      "%20", "%", "%u0041", "1.", "192.0.2.1 ", "xn--a.", "\xC3\xA9."}},
    {kPages,
     {// elements
      "<", "</", "<a", "<a>", "</a>", "<b>", "<b", "</b>", "<p>", "<div>", "</div>", "<span>a</span>", "<br>",
      "<a href=b>c</a>", "<a href=http://a.example/>b</a>", "<img src=a>", "<img src=cid:a>", "<!--", "-->",
      "<!-- a -->", "<!", "<?", "<![CDATA[", "]]>", "&amp;", "&lt", "&#65;", "&#x41", "&a", "<table>", "<tr><td>",
      "<td>", "</table>", "<select>", "<option>", "<svg>", "</svg>", "<math>", "<template>", "<style>",
      "<style></style>", "</style>", "<script>", "</script>", "<title>", "<textarea>", "<pre>", "<li>",
      "<font color=#fff>a</font>", "<p style=\"display:none\">a</p>", "<p hidden>",
      // attributes and styles
      "a=b ", "a=\"b\" ", "a=\"", "style=a ", "href=a ", "a{b:c}", "a{", "a:b;", "color:red;", "display:none;", "/*",
      "*/", "/**/", "@import a;", "@media a{", ".a,", ".a ", "a>", "url(", "expression("}},
    {kRtf,
     {"{\\b a}", "\\b ", "\\'41", "\\u65?", "{\\f0 a;}", "{\\f1\\fcharset128 a;}", "\\bin1 ", "{\\*\\a ", "\\uc9 ",
      "\\par "}},
    {kTnef,
     {"\x01\x06\x90\x08\x00\x04\x00\x00\x00\x00\x00\x00\x00\x00\x00"s, "\x02\x02\x90\x06\x00\x00\x00\x00\x00\x00\x00"s,
      "\0"s, "a\0"s}},
    {kCharsets,
     {"\x1B$B", "\x1B(B", "\x1B$B$\"\x1B(B", "~{", "~}", "+", "+AGE-", "\xFF", "\xFE\xFF", "\xC3", "\xC3\xA9", "a\0"s,
      "\xE2\x80\x8B", "\xF0\x9D\x95\x9A", "\xCC\x81", "\xE3\x81\x82"}},
    {kWords,
     {"a ", "word ", "casino ", "casin", "c a s i n o ", "casino. ", "mybank ", "replica watches ", "replica ",
      "unsubscribe ", "free ", "$1 ", "100% ", "aa bb ", "a-b-", "\xE2\x80\x8B", "\xCC\x81", "\xE3\x81\x82"}},
    {kCommands,
     {"ADDBODY: word;\r\n", "ADDBODY: ", "word, ", "ADDBLIST: a@b.example;\r\n", "<mailto:a@b.c>", "PASSWORD: a;\r\n",
      "PASSWORD", "ADDASSPAM\r\n", "\"a\" ", ";", "; "}},
    {kSpf,
     {"a ", "a:a.example ", "mx ", "ptr ", "ip4:192.0.2.7 ", "ip6:::1 ", "include:a.example ", "exists:%{i}.a ",
      "redirect=a.example ", "%{d}", "%{lr-}", "%{p}", "%%", "-a//"}},
};

// Those of several grammars stand once.
std::vector<Piece> MakePieces() {
  std::vector<Piece> pieces;
  // Single characters come first and count for any grammar. Where one of them stands in the table
  // below as well, such as "<" or "%", it is found here and not added again.
  for (const char c : " \t.,:;@<>()[]{}\"'\\/=?&#%*+-_!$~^|`0aZ"s) pieces.push_back({{c}, kAnyGrammar});
  for (const auto& [grammar, texts] : kPieces) {
    for (const std::string& text : texts) {
      // "%20" is listed for fields and for links, and becomes one piece that has both grammars.
      // Two pieces would have it tried twice in the same places.
      const auto known = std::ranges::find(pieces, text, &Piece::text);
      known == pieces.end() ? pieces.push_back({text, grammar}) : void(known->grammars |= grammar);
    }
  }
  return pieces;
}

// Each size is four times the one before: 62,500, 250,000 and 1,000,000 bytes. From one to the
// next, a time in line with the size grows by 4 and a square by 16.
constexpr size_t kLarge = 1'000'000, kMiddle = kLarge / 4, kSmall = kMiddle / 4;
constexpr int kRuns = 3;
// The limit of 9 lies between the 4 of a line and the 16 of a square, so chance alone rarely
// reaches it and a square does.
constexpr double kMostForMegabyte = 1000, kMostGrowth = 9;  // milliseconds, and how often the time of the middle one

// What the large one may take, by the smaller ones: a line, and a square that explains what they have beyond it.
double Expected(double small, double middle) {
  // Say the small one takes L for the line and Q for the square. Then the middle one takes 4L +
  // 16Q, the difference is 12Q, and the sum is 16L + 256Q, as the large one would need. For 10 and
  // 100 ms that is 400 + 16 * 60 = 1360. The maximum keeps a small time that came out too long
  // from pushing the result below the line.
  return 4 * middle + 16 * std::max(0.0, middle - 4 * small);
}

}  // namespace

std::span<const Place> Places() {
  // Built at the first call and kept until the program ends, so references and spans into it stay
  // valid throughout a hunt.
  static const std::vector<Place> places = MakePlaces();
  return places;
}

std::span<const Piece> Pieces() {
  static const std::vector<Piece> pieces = MakePieces();
  return pieces;
}

// Appends whole pieces, so the text may be longer than asked by less than one piece: "ab " filled
// to 5 gives 6 characters. That bound is what is reserved. A piece must not be empty unless the
// size is 0, or the loop would not end.
std::string Fill(std::string_view piece, size_t size) {
  std::string text;
  text.reserve(size + piece.size());
  while (text.size() < size) text += piece;
  return text;
}

Shape ShapeOf(const Piece& piece) {
  // The function holds a copy of the text, because the piece may be gone when it is called;
  // ShapesOf passes a temporary one.
  return {Shown(piece.text), [text = piece.text](size_t size) { return Fill(text, size); }};
}

std::array<Shape, 2> ShapesOf(const Piece& first, const Piece& second) {
  const std::string names = Shown(first.text) + " and " + Shown(second.text);
  // For "<a>" and "</a>" the first shape opens and closes in turn, and the second opens many and
  // then closes many, each block taking half of the size. Parsers that keep a stack treat these
  // very differently.
  return {{{names + ", in turn", ShapeOf({first.text + second.text, kAnyGrammar}).text},
           {names, [one = first.text, other = second.text](size_t size) {
              return Fill(one, size / 2) + Fill(other, size / 2);
            }}}};
}

std::string Shown(std::string_view piece) {
  std::string shown;
  // A line break shows as <0D><0A> and the byte C3 as <C3>. Where char is signed, that byte is
  // negative: it fails the first comparison, and the cast to BYTE keeps its number from being
  // printed with a sign.
  for (const char c : piece) shown += c >= ' ' && c < '\x7F' ? std::string(1, c) : text::Format("<%02X>", int(BYTE(c)));
  return shown;
}

// Other programs take time, too, so only what is harmful each time is told.
std::string HarmOf(const std::function<Cost(size_t size)>& cost) {
  // Up to three runs, of which one harmless run is enough to return empty text. The harm that is
  // told is that of the last run.
  std::string harm;
  for (int run = 0; run < kRuns; ++run) {
    const Cost small = cost(kSmall), middle = cost(kMiddle);
    harm = small.harm + middle.harm;
    // Saves the large mail where the smaller ones promise less than 500 ms: 10 and 40 ms make 160,
    // and the shape is done. A failure at a smaller size skips this way out, so the large mail is
    // still tried.
    if (harm.empty() && Expected(small.milliseconds, middle.milliseconds) < kMostForMegabyte / 2) return "";
    const Cost large = cost(kLarge);
    const bool is_slow = large.milliseconds > kMostForMegabyte;
    // A large mail under 250 ms doesn't count as growing, for chance weighs too much in short
    // times. With 4, 40 and 450 ms it grows, as 450 is more than 9 * 40, though it isn't slow.
    const bool grows =
        large.milliseconds > kMostGrowth * middle.milliseconds && large.milliseconds > kMostForMegabyte / 4;
    // What went wrong at a smaller size is told first; the message of the large mail is used where
    // there was none.
    if (harm.empty()) harm = large.harm;
    if (!is_slow && !grows && harm.empty()) return "";
    harm = text::Format("%5d ms at 0.25 MB, %5d at 1 MB%s%s%s", int(middle.milliseconds), int(large.milliseconds),
                        is_slow ? "  slow" : "", grows ? "  grows" : "", harm);
  }
  return harm;
}

}  // namespace suite_testing
