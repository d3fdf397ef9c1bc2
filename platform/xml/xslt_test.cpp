// Tests of transformations by style sheets, and of escaping text for XML.
#include "platform/xml/xslt.h"

#include <gmock/gmock.h>

#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"
#include "platform/xml/escape.h"

namespace xml {
namespace {

using namespace std::string_literals;
using testing::HasSubstr;
using testing::Not;
using testing::ThrowsMessage;

class XsltTest : public testing::Test {
 protected:
  XsltTest() { sys::MakeFolder(folder_); }

  std::string Write(const std::string& name, const std::string& content) const {
    const std::string path = sys::JoinPath(folder_, name);
    sys::ReplaceFile(path, content);
    return path;
  }
  // Output as text lets a test compare the bare result, with no XML declaration in front. `prolog`
  // goes before the root element, where a DOCTYPE has to stand.
  std::string Sheet(const std::string& name, const std::string& content, const std::string& prolog = "") const {
    return Write(name, prolog + "<x:stylesheet version='1.0' xmlns:x='http://www.w3.org/1999/XSL/Transform'>" +
                           content + "<x:output method='text' encoding='utf-8'/></x:stylesheet>");
  }
  std::string Apply(const std::string& body) const {
    const Stylesheet sheet(Sheet("a.xsl", "<x:template match='/'>" + body + "</x:template>"));
    return sheet.Transform(Document::FromText("<a/>"));
  }

  // Has to be declared before folder_, which is initialized from it.
  testing_support::TestInstallation installation_;
  // The blank, the percent sign and the # make the files written here test the escaping of paths,
  // and its undoing for includes.
  const std::string folder_ = installation_.folder() + "/50% of #1";
};

TEST_F(XsltTest, IncludesItsNeighbourAndTakesParametersAsStrings) {
  // The include names no folder, so it is found only by way of the including sheet's address. The
  // parameter holds both kinds of quotes, which no single XPath literal could, and a sum that
  // would show if it were evaluated.
  Sheet("shared.xsl", "<x:param name='p'/><x:template match='/'><x:value-of select='concat(., $p)'/></x:template>");
  const Stylesheet sheet(Sheet("a.xsl", "<x:include href='shared.xsl'/>"));
  EXPECT_EQ(sheet.Transform(Document::FromText("<a>ä</a>"), {{"p", "'\" or 1+1"}}), "ä'\" or 1+1");
}

TEST_F(XsltTest, TellsWhatIsWrong) {
  try {
    Document::FromFile(Write("a.xml", "<a>\n\n<b></a>\n\n"));
    ADD_FAILURE();
  } catch (const Error& error) {
    EXPECT_EQ(error.line(), 3);
    EXPECT_THAT(error.what(), HasSubstr("mismatch"));
  }
  // The file name can reach the error only through the messages that the loader and the library
  // leave behind.
  EXPECT_THAT([&] { Stylesheet(Sheet("a.xsl", "<x:include href='gone.xsl'/>")); },
              ThrowsMessage<Error>(HasSubstr("gone.xsl")));
  EXPECT_THAT([&] { Apply("<x:value-of select='$nothing'/>"); }, ThrowsMessage<Error>(HasSubstr("nothing")));
}

TEST_F(XsltTest, NeitherReadsNorWritesOtherFiles) {
  const std::string secret = installation_.folder() + "/secret.xml", written = installation_.folder() + "/written";
  sys::ReplaceFile(secret, "<a>hidden</a>");
  const std::string entity = "<!DOCTYPE a [<!ENTITY e SYSTEM '" + secret + "'>]>";
  // The entity is declared but never replaced by its file, so the element has no text.
  EXPECT_EQ(Document::FromText(entity + "<a>&e;</a>").Evaluate("/a"), "");
  // The same for an included sheet, which is parsed by way of LoadIncluded.
  Sheet("shared.xsl", "<x:template match='/'>[&e;]</x:template>", entity);
  EXPECT_THAT(Stylesheet(Sheet("a.xsl", "<x:include href='shared.xsl'/>")).Transform(Document::FromText("<a/>")),
              Not(HasSubstr("hidden")));
  // The rights of the transformation forbid both the reading and the writing. The last check makes
  // sure that the refusal came before a file was created.
  EXPECT_THROW(Apply("<x:value-of select=\"document('" + secret + "')\"/>"), Error);
  EXPECT_THROW(Apply("<x:document href='" + written + "' method='text'>x</x:document>"), Error);
  EXPECT_FALSE(sys::FileExists(written));
}

TEST_F(XsltTest, LoadsAHundredMegabytes) {
  // A row has 3 + 993 + 4 = 1000 bytes, and 100,000 of them make 100 million.
  const std::string row = "<b>" + std::string(993, 'x') + "</b>";
  std::string content = "<a>";
  for (int i = 0; i < 100'000; ++i) content += row;
  EXPECT_EQ(Document::FromFile(Write("a.xml", content + "</a>")).Evaluate("count(/a/b)"), "100000");
}

TEST(EscapeTest, AnyTextIsParsedAsItWasButForWhatXmlForbids) {
  // The suffix s keeps the text going past its zero character; the five forbidden characters there
  // become five blanks. In the last case the lone halves at both ends become blanks, while the
  // whole pair between them stays.
  const std::pair<std::u16string, std::string> kCases[] = {
      {u"a]]>b]]]>>]]", "a]]>b]]]>>]]"},
      {u"<a b=\"c\">&amp;'", "<a b=\"c\">&amp;'"},
      {u"]]\r\n\t>", "]]\r\n\t>"},
      {u"a\0\x01\x1F\xFFFE\xFFFF."s, "a     ."},
      {u"\xDC00\U0001F600\xD800", " \U0001F600 "},
  };
  for (const auto& [given, parsed] : kCases) {
    // An attribute, an element and a CDATA section have different rules for blanks and line ends,
    // so each text goes through all three.
    const Document document = Document::FromText(
        text::ToUtf8(u"<a b=\"" + Escape(given) + u"\"><c>" + Escape(given) + u"</c><d>" + CData(given) + u"</d></a>"));
    for (const char* place : {"/a/@b", "/a/c", "/a/d"}) EXPECT_EQ(document.Evaluate(place), parsed) << place;
  }
}

}  // namespace
}  // namespace xml
