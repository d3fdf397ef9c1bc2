// What the script cleaner breaks and what it leaves, as its callers see it.
#include "contentservers/scriptstrip/scriptstrip.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/com/activation.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

// Clean() gives this for an empty result, so that a table can tell "nothing removed" from real
// output. Cases must use this constant and no literal of the same text, as one test compares the
// pointers.
constexpr char kUntouched[] = "(untouched)";

// Drives the cleaner through its COM interface only. installation_ is declared in front of
// parser_, so it is there before the parser is created and goes away after it.
class ScriptStrip : public testing::Test {
 protected:
  void SetUp() override {
    CLSID id;
    // Fatal on purpose: when SetUp fails this way, the test body is not run, and no test calls
    // through a null parser_.
    ASSERT_EQ(CLSIDFromProgID(u"scriptstrip.HTMLParser2", &id), S_OK);
    parser_ = com::Create<IHTMLParser2>(id);
    ASSERT_TRUE(parser_);
  }

  std::string CleanedScript() {
    com::Bstr html;
    EXPECT_EQ(parser_->get_CleanedScript(html.Out()), S_OK);
    return text::ToUtf8(html.view());
  }

  // Cleans a string and reads the result back as UTF-8. A failed call gives "(failed)", which no
  // table expects, so it can't pass for an untouched document.
  std::string Clean(std::string_view html, SEC level, std::u16string_view start = {}) {
    // 7 is neither VARIANT_TRUE (-1) nor VARIANT_FALSE (0), so a call that succeeds without
    // setting the flag fails the check below.
    VARIANT_BOOL removed = 7;
    const HRESULT result =
        parser_->CleanString(com::Bstr(text::FromUtf8(html)).get(), level, com::Bstr(start).get(), &removed);
    if (FAILED(result)) return "(failed)";
    const std::string cleaned = CleanedScript();
    // The flag and the document must agree: an empty document goes with VARIANT_FALSE, all else
    // with VARIANT_TRUE.
    EXPECT_EQ(removed, cleaned.empty() ? VARIANT_FALSE : VARIANT_TRUE);
    return cleaned.empty() ? kUntouched : cleaned;
  }

  std::string PathOf(const std::string& name) const { return installation_.folder() + "/" + name; }

  testing_support::TestInstallation installation_;
  com::Ptr<IHTMLParser2> parser_;
};

// Cleaned at either level. What comes out is clean.
TEST_F(ScriptStrip, BreaksElementsThatRunCode) {
  // An X takes the place of the first letter of an element's name, in closing tags too, and script
  // text goes into a comment. What could end that comment early loses a character: in "i-->0" the
  // first hyphen becomes X, giving "iX->0". Comments already in the script stay, and only the text
  // around them is enclosed.
  const struct {
    const char* html;
    const char* cleaned;
  } kCases[] = {
      {"<p>a</p><script>run()</script>b", "<p>a</p><Xcript><!--run()--></Xcript>b"},
      {"<SCRIPT src=a.js></SCRIPT >", "<XCRIPT src=a.js></XCRIPT >"},
      {"<Object data=a><embed src=b></Object>", "<Xbject data=a><Xmbed src=b></Xbject>"},
      {"<applet>a</applet><iframe/src=b>c</iframe>", "<Xpplet><!--a--></Xpplet><Xframe/src=b><!--c--></Xframe>"},
      {"</script>", "</Xcript>"},
      // Comments inside of scripts.
      {"<script><!-- a //--></script>", "<Xcript><!-- a //--></Xcript>"},
      {"<script><!--a-->b</script>", "<Xcript><!--a--><!--b--></Xcript>"},
      {"<script>a<!--b</script>-->c</script>", "<Xcript><!--a--><!--b</script>--><!--c--></Xcript>"},
      {"<script>i-->0;j--!>0</script>", "<Xcript><!--iX->0;jX-!>0--></Xcript>"},
      {"<script>><img src=a></script>", "<Xcript><!--X<img src=a>--></Xcript>"},
      {"<script>-><img src=a></script>", "<Xcript><!--X><img src=a>--></Xcript>"},
      {"<script><!-->a</script>", "<Xcript><!--><!--a--></Xcript>"},
      // The document's end.
      {"<script>a", "<Xcript>a"},
      {"<script>ab", "<Xcript><!--ab"},
      {"<script><!--a-->b", "<Xcript><!--a--><!--b"},
      {"<object><", "<Xbject><"},
      {"<object><a title='", "<Xbject><a title='"},
      // Comments around scripts, as readers see them.
      {"<!--><script>a</script>", "<!--><Xcript><!--a--></Xcript>"},
      {"<!---><script>a</script>", "<!---><Xcript><!--a--></Xcript>"},
      {"<!-- a --!><script>a</script>", "<!-- a --!><Xcript><!--a--></Xcript>"},
      {"<!--!> <a title=\"--><script>a</script>\">", "<!--!> <a title=\"--><Xcript><!--a--></Xcript>\">"},
      // Where a tag ends.
      {"<a title=\"a>b\"><object>", "<a title=\"a>b\"><Xbject>"},
      {"<a title=it's><object>", "<a title=it's><Xbject>"},
      {"<!DOCTYPE html><1 <object>", "<!DOCTYPE html><1 <Xbject>"},
      {"<object a=&{run()}>&{a}", "<Xbject a=X{run()}>&{a}"},
  };
  for (const auto& [html, cleaned] : kCases) {
    // These cases hold nothing that only the high level breaks, so both levels must give the same
    // text.
    for (const SEC level : {LOW, HIGH}) {
      EXPECT_EQ(Clean(html, level), cleaned);
      // The output is cleaned once more: a broken name must not count as a keyword again, nor may
      // text in an added comment be enclosed twice.
      EXPECT_EQ(Clean(cleaned, level), kUntouched);
    }
  }
}

TEST_F(ScriptStrip, BreaksOtherActiveContentAtTheHighLevel) {
  // An X is either put in front of a word, as in "XONLOAD", or written over a character, as in
  // "X{a}" for "&{a}". The pairs that differ little show where a rule ends: "onclick" inside a
  // closed quoted value stays, but three single quotes in a tag leave one open, and then it is
  // broken.
  const struct {
    const char* html;
    const char* cleaned;
  } kCases[] = {
      {"<body ONLOAD=a()>", "<body XONLOAD=a()>"},
      {"<img/onerror='a()'>", "<img/Xonerror='a()'>"},
      {"<td datasrc=#a title='b c' onclick = 'd'>", "<td Xdatasrc=#a title='b c' Xonclick = 'd'>"},
      {"<a title=' onclick=b'>", kUntouched},
      {"<a title=' onclick=b>c'd'>", "<a title=' Xonclick=b>c'd'>"},
      {"<a title=onload class=\"onload\" nononload>", kUntouched},
      {"<p x=&{a}>", "<p x=X{a}>"},
      // Script URLs.
      {"<a href=javascript:a()>", "<a href=Xjavascript:a()>"},
      {"<a href=\" JavaScript:a()\">", "<a href=\" XJavaScript:a()\">"},
      {"<a href=javascript>", kUntouched},
      {"<a title=javascript:a()>", kUntouched},
      {"<a href=b javascript:a()>", kUntouched},
      {"<img dynsrc=vbscript:a><td background=mocha:a><p background=mocha:a>",
       "<img dynsrc=Xvbscript:a><td background=Xmocha:a><p background=mocha:a>"},
      {"<a href=%20javascript%3a>", "<a href=X20javascript%3a>"},
      {"<meta http-equiv=\"refresh\" content=\"0;url=a\">", "<meta http-equiv=\"Xrefresh\" content=\"0;url=a\">"},
      {"<a title=\" url refresh mocha>b\">", kUntouched},
      {"<a title=it's url(res://a) url mocha>", "<a title=it's url(res://a) Xurl Xmocha>"},
      // Styles.
      {"<p style='width:expression(a)'>", "<p style='width:Xexpression(a)'>"},
      {"<p style='background:url(res://a)'>", kUntouched},
      {"<p style='background:url(http://a)'>", "<p style='background:Xurl(http://a)'>"},
      {"<style type=javascript>a</style >", "<style type=Xjavascript>a</style >"},
      {"<style>a{b:URL(c)} curls mocha</style>\n", "<style>a{b:XRL(c)} curls mocha</style>\n"},
      {"<style>a url</style>", "<style>a Xrl</style>"},  // too near to the end for a closing tag
      // Disguises.
      {"<a href=&#106;&#x61;vascript:a>", "<a href=&X#106;&#x61;vascript:a>"},
      {"<a href=\"java\r\n\tscript:a\">", "<a href=\"Xjava\r\n\tscript:a\">"},
      {"<a href=\"java&#10;script:a\">", "<a href=\"Xjava&#10;script:a\">"},
      {"<a href=\"java script:a\">", kUntouched},
      {"<a\nhref='b'\nclass='c'>&#8217;", kUntouched},
      {"<obj\nect onclick=a>", "<Xbj\nect Xonclick=a>"},
  };
  for (const auto& [html, cleaned] : kCases) {
    // At the low level all of it passes, even the element name split by a line break, since only
    // the high level looks behind disguises.
    EXPECT_EQ(Clean(html, LOW), kUntouched);
    EXPECT_EQ(Clean(html, HIGH), cleaned);
    // Both sides are pointers here, so this compares addresses. It works because the untouched
    // cases were filled from the constant itself.
    if (cleaned != kUntouched) {
      EXPECT_EQ(Clean(cleaned, HIGH), kUntouched);
    }
  }
}

TEST_F(ScriptStrip, LeavesOtherTextAsItIs) {
  // Has UTF-8 characters of two, three and four bytes, an entity and a line end, so a loss in
  // converting to the 8-bit code and back would show.
  const std::string text = "Größe \xE2\x82\xAC Привет 日本語 \xF0\x9F\x98\x80 &euro;\r\n";
  const std::string html = "<p title='" + text + "'>" + text;
  EXPECT_EQ(Clean(html, HIGH), kUntouched);
  // The script makes the cleaner rebuild the document, which the untouched case above does not
  // show. The text must survive in an attribute, in the body and inside the new comment, and the
  // start text must come first.
  EXPECT_EQ(Clean(html + "<script>" + text + "</script>", HIGH, u"Ä: "),
            "Ä: " + html + "<Xcript><!--" + text + "--></Xcript>");
}

// Nothing stands behind the last character, wherever a document breaks off.
TEST_F(ScriptStrip, DocumentsMayEndAnywhere) {
  // Strings together comments, quotes, entities, styles and scripts, so that the cuts below fall
  // inside each of these constructs.
  constexpr std::string_view kHtml =
      "a<!-- b --!><a href='&#106;avascript:c' title=it's\n>d<p x=&{e}><script><!-- f --> g --> <!-- h --></script >"
      "<style>i{j:url(k)}</style >url<td background='url:l' onclick=m></td><iframe>-></iframe>";
  // Starts at 1, as an empty string does not get as far as the parser: its conversion fails, which
  // the log test expects.
  for (size_t size = 1; size <= kHtml.size(); ++size) {
    const std::string html(kHtml.substr(0, size));
    for (const SEC level : {LOW, HIGH}) {
      const std::string cleaned = Clean(html, level);
      if (cleaned == kUntouched) continue;
      // Breaking content writes over a character or adds some, so the result may grow but must
      // never lose text.
      EXPECT_GE(cleaned.size(), html.size());
      // A cut can leave a comment or a tag open. Even then a second pass must find nothing; the
      // cut input is printed to show which length failed.
      EXPECT_EQ(Clean(cleaned, level), kUntouched) << html;
    }
  }
}

TEST_F(ScriptStrip, CleansFiles) {
  const auto clean_file = [&](const std::string& name, VARIANT_BOOL* removed) {
    return parser_->CleanFile(com::Bstr(text::FromUtf8(PathOf(name))).get(), LOW, nullptr, removed);
  };
  // In a single-byte code, where F6 and DF are the two special letters. The literal is split
  // because "\xDFe" would be read as one hex escape, the "e" being a hex digit too.
  const std::string old_text =
      "<object>Gr\xF6\xDF"
      "e";
  // The unnamed stream is closed at the end of the statement, so the bytes are in the file before
  // the cleaner opens it.
  std::ofstream(PathOf("old.html")) << old_text;
  std::ofstream(PathOf("empty.html"));
  VARIANT_BOOL removed;
  EXPECT_EQ(clean_file("old.html", &removed), S_OK);
  EXPECT_EQ(removed, VARIANT_TRUE);
  EXPECT_EQ(CleanedScript(), "<Xbject>Größe");
  EXPECT_EQ(sys::ReadWholeFile(PathOf("old.html")), old_text);
  // An empty file is a success with nothing removed, unlike a null string, which is a failure.
  EXPECT_EQ(clean_file("empty.html", &removed), S_OK);
  EXPECT_EQ(removed, VARIANT_FALSE);
  EXPECT_EQ(CleanedScript(), "");
}

TEST_F(ScriptStrip, FailuresLeaveNoCleanedDocument) {
  const com::Bstr html(u"<script>");
  VARIANT_BOOL removed = VARIANT_FALSE;
  // Each failing call follows a good one, which leaves the flag true and a document to fetch. So
  // the checks prove that the failure resets both, and not that they were never set.
  const auto fails = [&](auto call) {
    EXPECT_EQ(parser_->CleanString(html.get(), LOW, nullptr, &removed), S_OK);
    EXPECT_EQ(removed, VARIANT_TRUE);
    EXPECT_EQ(call(), E_FAIL);
    EXPECT_EQ(removed, VARIANT_FALSE);
    EXPECT_EQ(CleanedScript(), "");
  };
  fails([&] { return parser_->CleanString(nullptr, LOW, nullptr, &removed); });
  // SEC has only 0 and 1; other levels are refused rather than treated as the nearest one.
  fails([&] { return parser_->CleanString(html.get(), SEC(2), nullptr, &removed); });
  fails([&] { return parser_->CleanFile(com::Bstr(u"/missing.html").get(), LOW, nullptr, &removed); });
  // Not run through the helper above: without a flag to write to the error is E_POINTER, and there
  // is no flag to check.
  EXPECT_EQ(parser_->CleanString(html.get(), LOW, nullptr, nullptr), E_POINTER);
  EXPECT_EQ(parser_->get_CleanedScript(nullptr), E_POINTER);
}

TEST_F(ScriptStrip, WritesItsLogOnceInitialized) {
  sys::RegKey settings;
  ASSERT_EQ(settings.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config"), ERROR_SUCCESS);
  settings.SetNumber(u"Debug", 1);
  // A folder that doesn't exist is no error for the caller. Cleaning goes on, and the messages of
  // this first clean must not turn up in the log read below.
  EXPECT_EQ(parser_->Initialize(com::Bstr(u"/missing").get()), S_OK);
  Clean("<object>", LOW);
  EXPECT_EQ(parser_->Initialize(com::Bstr(text::FromUtf8(installation_.folder())).get()), S_OK);
  Clean("<embed>", LOW);
  Clean("", LOW);
  // Ends the logging but not the parser's use: the clean that follows runs without leaving a
  // message.
  EXPECT_EQ(parser_->Uninitialize(), S_OK);
  Clean("<applet>", LOW);

  // A missing log becomes an empty text, so the test fails on the list of messages.
  const std::string log = sys::ReadWholeFile(PathOf("log/scriptremover.txt")).value_or("");
  std::vector<std::string> messages;
  for (size_t at = 0; (at = log.find("\"scriptremover\",\"", at)) != log.npos; ++at) {
    // sizeof counts the literal's closing zero, hence the 1 taken off; the message begins right
    // behind the quote that opens it.
    const size_t message = at + sizeof "\"scriptremover\",\"" - 1;
    messages.push_back(log.substr(message, log.find("\"\r\n", message) - message));
  }
  // Compares wording, number and order, so changing a log message in the cleaner means changing it
  // here. The 7 bytes are the length of the embed tag, and level 5 is what LOW becomes inside.
  EXPECT_THAT(messages, testing::ElementsAre(
                            "HTML Script Remover Logging Engine Started", "Product Folder: " + installation_.folder(),
                            "CHTMLParser2::CleanString", "Converted 7 bytes to ansi", "CHTMLParser2::CleanStream",
                            "CHTMLParser2::Parser created", "CParser::Filter with security level 5", "CTag::Filter(5)",
                            "CHTMLParser2::Filtering done...", "CHTMLParser2::Script removed, saving changes.",
                            "CHTMLParser2::Stream size: 7 (0)", "CHTMLParser2::Done filtering",
                            "CHTMLParser2::CleanString - Success", "CHTMLParser2::CleanString",
                            "Failed to convert input buffer to ansi"));
}

TEST_F(ScriptStrip, IsRegisteredAsCallersExpect) {
  // The result of Open is not checked: a key that can't be opened ends as "(missing)" like an
  // absent value. With no name given, it reads the key's default value.
  const auto value = [](const std::u16string& subkey, const char16_t* name = u"") {
    sys::RegKey key;
    key.Open(sys::RegRoot::kClassesRoot, u"CLSID\\{251FEE16-EB8E-491F-A5FA-6AB62C1F2828}" + subkey);
    return text::ToUtf8(key.Text(name).value_or(u"(missing)"));
  };
  EXPECT_EQ(value(u""), "HTMLParser2 Class");
  EXPECT_EQ(value(u"\\InprocServer32", u"ThreadingModel"), "Apartment");
  EXPECT_EQ(value(u"\\TypeLib"), "{D3E8FA94-0421-4CAC-9756-C53EDB20FA2A}");
  // Empty is not "(missing)": the entry has to exist, though it says nothing.
  EXPECT_EQ(value(u"\\Programmable"), "");
  // Starts at 7 so that the 0 expected below must come from the call.
  UINT types = 7;
  const com::Ptr<IDispatch> dispatch = parser_.As<IDispatch>();
  ASSERT_TRUE(dispatch);
  EXPECT_EQ(dispatch->GetTypeInfoCount(&types), S_OK);
  EXPECT_EQ(types, 0u);

  // Has to come last, as it removes the entries that the checks above read.
  const auto unregister = sys::Module::Load("scriptstrip.dll").Find<HRESULT()>("DllUnregisterServer");
  ASSERT_TRUE(unregister);
  EXPECT_EQ(unregister(), S_OK);
  EXPECT_EQ(value(u""), "(missing)");
}

}  // namespace
