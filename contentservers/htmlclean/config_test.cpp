// The scrubber's configuration, log and registration.
#include <filesystem>
#include <thread>

#include "contentservers/htmlclean/htmlclean_testing.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/system/registry.h"

namespace htmlclean {
namespace {

// Drives the scrubber through its COM interface to check how it loads rules, reports failures,
// logs and registers itself. The fixture has already loaded kRules with success before a test
// starts, so each Configure or Load here is a further one on the same object. Failures are checked
// twice, by the returned code and by the error text that the call leaves for the thread.
constexpr HRESULT kBadData = HRESULT(0x8007000D);
// The least that a configuration needs: it loads with nothing else in it, and the same without the
// p of ignoredata fails.
constexpr char kRequired[] = "<ignoredata p=''/><whitelist p=''/>";

sys::RegKey Settings() {
  sys::RegKey key;
  EXPECT_EQ(key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config"), ERROR_SUCCESS);
  return key;
}

TEST_F(HtmlcleanTest, LoadingAddsToWhatIsThere) {
  ASSERT_EQ(Configure("<ignoredata p='y'/><whitelist p=''/><lut><word p='[0-9]*' q='[u-w]*'/><word p='[x-z]*'/></lut>"
                      "<allowed><b class='word'/><i/></allowed>"),
            S_OK);
  // `word` is now checked by its last pattern, [x-z]*, so the classes a and 1 go and x stays. The
  // new ignoredata removes y and replaces the old one, so {x} stays. The tag p is allowed only by
  // kRules, which shows that earlier rules are kept.
  EXPECT_EQ(ScrubText("<b class=a><b class=1><b class=x><i>y{x}<p class=x class=a>"),
            "<b><b><b class=x><i>{x}<p class=x>");
}

TEST_F(HtmlcleanTest, SaysWhyAConfigurationFails) {
  std::ofstream(PathOf("secret")) << "<b/>";
  const std::string path = PathOf("scrub.xml");
  const struct {
    std::string rules;
    std::string reason;
  } kCases[] = {
      {"<ignoredata p='&x;'/>", "Entity 'x' not defined"},
      {"<ignoredata/><whitelist p=''/>", "Error loading configuration file"},
      {std::string(kRequired) + "<css p='a'/>", "Error loading configuration file"},
      {std::string(kRequired) + "<allowed><b a='x' c='y'/></allowed>",
       "attribute key not found in LUT: x\nattribute key not found in LUT: y\n"},
  };
  for (const auto& [rules, reason] : kCases) {
    EXPECT_EQ(Configure(rules), kBadData);
    // Each attribute with an unknown key adds a line of its own, so one attempt reports both x and
    // y.
    EXPECT_EQ(Description(), "Error loading: " + path + " - " + reason);
    com::Variant clean, cleaned;
    // A failed load switches scrubbing off, even though the fixture's configuration had worked
    // before; the call returns 1610 until a load succeeds.
    EXPECT_EQ(scrubber_->Scrub(com::Variant(u"a"), &clean, com::Variant(u""), &cleaned), 1610);
  }
  EXPECT_EQ(Load("missing.xml", "registrykey.ini"), kBadData);
  EXPECT_EQ(Description(),
            "Error loading: " + PathOf("missing.xml") + " - " + text::ToUtf8(sys::ErrorText(ERROR_FILE_NOT_FOUND)));
  // A failure leaves nothing behind that would stop a later good load.
  EXPECT_EQ(Configure(kRequired), S_OK);
}

// Neither other files nor more text than the file can reasonably hold.
TEST_F(HtmlcleanTest, EntitiesReachNothingElse) {
  // `entities` goes into the document type and `ignored` into a pattern, while &e; is also used as
  // content, where rules could be slipped in.
  const auto load = [&](const std::string& entities, const std::string& ignored) {
    std::ofstream(PathOf("entities.xml")) << "<!DOCTYPE config1 [" << entities << "]><config1><whitelist p=''/>"
                                          << "<ignoredata p='" << ignored << "'/>&e;</config1>";
    return Load("entities.xml", "registrykey.ini");
  };
  std::ofstream(PathOf("rules.xml")) << "<allowed><x/></allowed>";
  EXPECT_EQ(load("<!ENTITY e 'b'>", "a&e;"), S_OK);
  // a&e; became the pattern ab, so of "aba" only the last a remains.
  EXPECT_EQ(ScrubText("aba"), "a");
  // rules.xml exists and is well formed, so it is the reference to an outside file that is
  // refused.
  EXPECT_EQ(load("<!ENTITY e SYSTEM 'rules.xml'>", "a"), kBadData);
  std::string bomb = "<!ENTITY a 'aaaaaaaaaa'>";
  // Each entity from b to l repeats the one before ten times. With 10 characters in a, b stands
  // for 100 and l for 10^12.
  for (char c = 'b'; c < 'm'; ++c) {
    bomb += std::string("<!ENTITY ") + c + " '";
    for (int i = 0; i < 10; ++i) bomb += std::string("&") + char(c - 1) + ";";
    bomb += "'>";
  }
  EXPECT_EQ(load(bomb, "&l;"), kBadData);
}

TEST_F(HtmlcleanTest, BadPatternsCountWhenTheyAreUsed) {
  // The first pattern lacks its closing parenthesis, yet loading succeeds: a pattern's fault shows
  // only when a value is checked against it.
  ASSERT_EQ(Configure(std::string(kRequired) +
                      "<lut><bad p='(a'/><hard p='(a*)*(a*)*(a*)*b'/></lut><allowed><b x='bad' y='hard'/></allowed>"),
            S_OK);
  EXPECT_EQ(ScrubText("<x><b>a<x>"), "<b>a");
  // Scrubbing stops at the attribute with the broken pattern. The first <x> is already gone, while
  // the rest, with its <x>, is returned as it came.
  EXPECT_EQ(ScrubText("<x><b x=1>a<x>", E_ABORT), "<b x=1>a<x>");
  // There is no b for the pattern to end on, so a match can fail only after a vast number of ways
  // to divide the 300 letters among the groups.
  const std::string hard = "<b y=" + std::string(300, 'a') + ">";
  EXPECT_EQ(ScrubText("<x>" + hard, E_ABORT), hard);
  ASSERT_EQ(Configure(std::string(kRequired) + "<preprocessor p='(a' r=''/>"), S_OK);
  // The preprocessor fails before any output exists, so the text is empty.
  EXPECT_EQ(ScrubText("a", E_ABORT), "");
  EXPECT_NE(sys::ReadWholeFile(PathOf("log/Htmlclean.orvel_log.txt")).value_or("").find("boost::bad_pattern"),
            std::string::npos);
}

TEST_F(HtmlcleanTest, NeedsALog) {
  // An empty variant is no string, and both arguments must be strings.
  EXPECT_EQ(scrubber_->Config(com::Variant(), com::Variant(u"")), E_INVALIDARG);
  // The capital K doesn't matter, since Config puts the usual spelling in place of the name.
  EXPECT_EQ(Load("scrub.xml", "registryKey.ini"), S_OK);
  std::ofstream(PathOf("other.ini")) << "[registrykey]\n";
  EXPECT_EQ(Load("scrub.xml", "other.ini"), kBadData);
  EXPECT_NE(Description().find("other.ini"), std::string::npos);
  std::filesystem::remove_all(PathOf("log"));
  EXPECT_EQ(Load("scrub.xml", "registrykey.ini"), kBadData);
  EXPECT_NE(Description().find(text::ToUtf8(sys::ErrorText(ERROR_PATH_NOT_FOUND))), std::string::npos);
}

// An object that goes leaves the log to the others.
TEST_F(HtmlcleanTest, ObjectsShareOneLog) {
  // The fixture has already opened the log, and the level is read on opening, so another Config
  // follows this setting.
  Settings().SetNumber(u"Debug", 1);
  ASSERT_EQ(Configure(kRules), S_OK);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 20; ++round) {
        // Each round creates, configures and releases an object, 80 in all, while scrubber_ keeps
        // using the same log.
        const com::Ptr<IHtmlclean> other = NewScrubber();
        EXPECT_EQ(other->Config(com::Variant(text::FromUtf8(PathOf("scrub.xml"))),
                                com::Variant(text::FromUtf8(PathOf("registrykey.ini")))),
                  S_OK);
        LONG cleaned;
        const com::Ptr<IStream> stream = com::NewMemoryStream("<x>");
        EXPECT_EQ(other->ScrubSpec(stream.get(), stream.get(), nullptr, &cleaned), S_OK);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  ScrubContent("<style>last</style>");
  const std::string log = sys::ReadWholeFile(PathOf("log/Htmlclean.orvel_log.txt")).value_or("");
  // Written by scrubber_ after the other objects are gone. 19 is the length of the logged element:
  // 7 + 4 + 8 characters.
  EXPECT_NE(log.find("[style sheet] [19] [<style>last</style>]"), std::string::npos);
}

TEST_F(HtmlcleanTest, IsWhatItsCallersExpect) {
  com::Variant version;
  EXPECT_EQ(scrubber_->Version(&version), S_OK);
  EXPECT_EQ(version.Text(), u"Quillon HTML scrubber 15.0");
  EXPECT_EQ(scrubber_.As<ISupportErrorInfo>()->InterfaceSupportsErrorInfo(IHtmlclean::kId), S_OK);
  // Error texts are promised for the scrubber's own interface only, although IDispatch can be
  // queried as well.
  EXPECT_EQ(scrubber_.As<ISupportErrorInfo>()->InterfaceSupportsErrorInfo(IDispatch::kId), S_FALSE);
  EXPECT_TRUE(scrubber_.As<IDispatch>());
  sys::RegKey key;
  ASSERT_EQ(key.Open(sys::RegRoot::kClassesRoot, u"CLSID\\{5DEE16A7-6DED-4BD0-85D3-EEC8002D4C74}"), ERROR_SUCCESS);
  EXPECT_EQ(key.Text(u"AppID"), u"");

  const auto unregister = sys::Module::Load("htmlclean.dll").Find<HRESULT()>("DllUnregisterServer");
  ASSERT_TRUE(unregister);
  EXPECT_EQ(unregister(), S_OK);
  EXPECT_NE(key.Open(sys::RegRoot::kClassesRoot, u"Htmlclean.scrubber"), ERROR_SUCCESS);
}

}  // namespace
}  // namespace htmlclean
