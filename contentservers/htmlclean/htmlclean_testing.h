// What the scrubber's tests share: an installation with a configured scrubber.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <string_view>

#include "contentservers/htmlclean/htmlclean.h"
#include "platform/com/activation.h"
#include "platform/com/error_info.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace htmlclean {

// Tags b, a, p, img, style and title, each with attributes whose values are checked.
constexpr char kRules[] =
    "<ignoredata p='\\{x\\}'/><whitelist p='&lt;keep\\d>'/>"
    "<css p='expression' r='none'/><css p='url\\(([^)]*)\\)' r='link($1)'/>"
    "<lut><word p='[a-z]*'/><url p='https?://.*|page'/><any p='.*'/></lut>"
    "<allowed><b/><a href='url' title='any'/><p class='word' style='any'/><img src='url'/><style title='word'/><title/>"
    "</allowed>";

// Gives each test an installation and a scrubber that already has kRules loaded. The helpers turn
// UTF-8 text into the interface's types and back, so tests can compare plain strings.
class HtmlcleanTest : public testing::Test {
 protected:
  HtmlcleanTest() : scrubber_(NewScrubber()) { EXPECT_EQ(Configure(kRules), S_OK); }

  // Goes through the ProgID as callers do, so the tests also depend on the class being registered.
  static com::Ptr<IHtmlclean> NewScrubber() {
    CLSID id;
    EXPECT_EQ(CLSIDFromProgID(u"Htmlclean.scrubber", &id), S_OK);
    return com::Create<IHtmlclean>(id);
  }

  std::string PathOf(const std::string& name) const { return installation_.folder() + "/" + name; }

  HRESULT Configure(const std::string& rules) const {
    // The temporary stream is destroyed at the end of this statement, which writes out and closes
    // the file before Load reads it.
    std::ofstream(PathOf("scrub.xml")) << "<?xml version='1.0'?><config1>" << rules << "</config1>";
    return Load("scrub.xml", sys::kRegistryKeyFile);
  }
  HRESULT Load(const std::string& file, const std::string& ini_file) const {
    return scrubber_->Config(com::Variant(text::FromUtf8(PathOf(file))),
                             com::Variant(text::FromUtf8(PathOf(ini_file))));
  }

  // Of the last failure.
  static std::string Description() {
    com::Ptr<IErrorInfo> info;
    com::Bstr description;
    // GetErrorInfo hands over the thread's error object and clears it, so a second call without a
    // new failure gives an empty text.
    if (GetErrorInfo(0, info.Out()) == S_OK) info->GetDescription(description.Out());
    return text::ToUtf8(description.view());
  }

  std::string ScrubText(std::string_view html, HRESULT expected = S_OK) const {
    com::Variant clean, cleaned;
    // The text is returned after a failure too, so tests can check how far scrubbing came.
    EXPECT_EQ(scrubber_->Scrub(com::Variant(text::FromUtf8(html)), &clean, com::Variant(u""), &cleaned), expected);
    // For text the scrubber must leave this empty instead of false.
    EXPECT_EQ(cleaned.vt, VT_EMPTY);
    return text::ToUtf8(clean.Text());
  }

  // In its place.
  HRESULT ScrubStream(IStream* stream, std::u16string_view banner = {}, bool* is_cleaned = nullptr) const {
    com::Variant holder(stream), cleaned;
    // The empty first argument selects scrubbing in place; `holder` is the input and the output.
    const HRESULT result = scrubber_->Scrub(com::Variant(), &holder, com::Variant(banner), &cleaned);
    if (is_cleaned) *is_cleaned = cleaned.boolVal != VARIANT_FALSE;
    return result;
  }
  std::string ScrubContent(std::string_view html, std::u16string_view banner = {}, bool* is_cleaned = nullptr) const {
    const com::Ptr<IStream> stream = com::NewMemoryStream(html);
    EXPECT_EQ(ScrubStream(stream.get(), banner, is_cleaned), S_OK);
    return ContentOf(stream.get());
  }
  static std::string ContentOf(IStream* stream) {
    std::string content;
    EXPECT_EQ(com::ReadAll(stream, &content), S_OK);
    return content;
  }

  // Declared before the scrubber, so the installation exists when NewScrubber looks up the class,
  // and it outlives the object.
  testing_support::TestInstallation installation_;
  com::Ptr<IHtmlclean> scrubber_;
};

}  // namespace htmlclean
