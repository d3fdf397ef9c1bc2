// Streams in and out of the scrubber.
#include "contentservers/htmlclean/htmlclean_testing.h"

namespace htmlclean {
namespace {

constexpr size_t kLargest = 10485760;

// Gives the bytes of the text in the machine's own order, two for each unit, as they would stand
// in a stream. No byte order mark is added; a case that wants one writes \xFEFF itself.
std::string Utf16(std::u16string_view text) {
  return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
}

// Breaks off while it is read, or is full.
class PoorStream final : public com::StreamBase {
 public:
  // `room` is the greatest size the content may reach, counted from its start, not what may still
  // be added. With `breaks_off`, reading past the content fails instead of reporting the end.
  PoorStream(std::string content, bool breaks_off, size_t room)
      : content_(std::move(content)), breaks_off_(breaks_off), room_(room) {}

  const std::string& content() const { return content_; }

 private:
  HRESULT ReadAt(ULONGLONG position, void* data, ULONG size, ULONG* read) override {
    // The position is clamped because substr throws when it starts behind the end.
    const std::string_view rest = std::string_view(content_).substr(std::min<size_t>(position, content_.size()));
    // The fault comes only once all content has been handed out, so a reader gets every byte first
    // and fails where it expects the end.
    if (rest.empty() && breaks_off_) return STG_E_READFAULT;
    *read = ULONG(rest.copy(static_cast<char*>(data), size));
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG position, const void* data, ULONG size) override {
    const bool fits = position + size <= room_;
    // A write that does not fit still stores the part that does. It has changed the content by the
    // time the error is returned.
    const size_t written = fits ? size : room_ - position;
    // Growing comes first, since replace throws for a position behind the end.
    content_.resize(std::max<size_t>(content_.size(), position + written));
    content_.replace(position, written, static_cast<const char*>(data), written);
    return fits ? S_OK : STG_E_MEDIUMFULL;
  }
  HRESULT Resize(ULONGLONG size) override {
    content_.resize(size);
    return S_OK;
  }
  ULONGLONG Size() override { return content_.size(); }

  std::string content_;
  bool breaks_off_;
  size_t room_;
};

TEST_F(HtmlcleanTest, StreamsAreCleanedInTheirOwnEncoding) {
  const struct {
    std::string html;
    std::string clean;
    // A change of case alone does not count: "<p CLASS=a>" comes out in lower case with false,
    // while the same tag with two blanks is reported. A dropped odd byte behind UTF-16 counts too.
    bool is_cleaned;
  } kCases[] = {
      {"", "", false},
      {"a", "a", false},
      {"<B>Gr\xFC\xDF"
       "e</B>",
       "<B>Gr\xFC\xDF"
       "e</B>",
       false},
      {"<b>\xC3\xBC</b><x>", "<b>\xC3\xBC</b>", true},
      {"<p style='\xE4\\20ac'>", "<p style='\xE4\xE2\x82\xAC'>", true},
      {Utf16(u"<b>ü€</b>"), Utf16(u"<b>ü€</b>"), false},
      {Utf16(u"\xFEFF<b>日本語\xD83D\xDE00</b><x>"), Utf16(u"\xFEFF<b>日本語\xD83D\xDE00</b>"), true},
      {Utf16(u"<b>") + "x", Utf16(u"<b>"), true},
      {"<p  CLASS=a>", "<p class=a>", true},
      {"<p CLASS=a>", "<p class=a>", false},
      {"<x>a = <a title=1>", "a = <a title=1>", true},
  };
  for (const auto& [html, clean, is_cleaned] : kCases) {
    // Starts as the opposite of what is expected, so a call that leaves the flag alone is noticed.
    bool reported = !is_cleaned;
    EXPECT_EQ(ScrubContent(html, u"", &reported), clean);
    EXPECT_EQ(reported, is_cleaned) << html;
  }
}

// As long as before, yet not the same.
TEST_F(HtmlcleanTest, AChangeOfTheSameLengthCounts) {
  bool is_cleaned = false;
  EXPECT_EQ(ScrubContent("<p style='&#39;expression'>", u"", &is_cleaned), "<p style='&#39;none'>");
  EXPECT_TRUE(is_cleaned);
  // The blank before ">" goes, as the tag is built anew from its name and attributes. The coded
  // quote must stay coded.
  EXPECT_EQ(ScrubContent("<p style='x&#34;' >", u"", &is_cleaned), "<p style='x&#34;'>");
  // The rule swaps one character for one, so the length of the document cannot give the change
  // away. It is applied to the whole element, in which "a" occurs only as the content.
  ASSERT_EQ(Configure("<ignoredata p='x'/><whitelist p=''/><css p='a' r='b'/>"), S_OK);
  EXPECT_EQ(ScrubContent("<style>a</style>", u"", &is_cleaned), "<style>b</style>");
  EXPECT_TRUE(is_cleaned);
}

TEST_F(HtmlcleanTest, RoomIsLeftForABanner) {
  // Each character of the banner becomes one blank in front of the document, not the character
  // itself. The flag starts as true to show that these blanks do not count as cleaning.
  bool is_cleaned = true;
  EXPECT_EQ(ScrubContent(std::string(100, 'a'), u"abc", &is_cleaned), "   " + std::string(100, 'a'));
  EXPECT_FALSE(is_cleaned);
  // In UTF-16 the blanks are two bytes wide like the rest, or the text behind them would be torn
  // apart.
  EXPECT_EQ(ScrubContent(Utf16(u"<b>ab"), u"abc", &is_cleaned), Utf16(u"   <b>ab"));
  EXPECT_FALSE(is_cleaned);

  const auto position_after = [&](std::string_view html, std::u16string_view banner) {
    const com::Ptr<IStream> stream = com::NewMemoryStream(html);
    EXPECT_EQ(ScrubStream(stream.get(), banner), S_OK);
    ULONGLONG position = 0;
    stream->Seek(0, STREAM_SEEK_CUR, &position);
    return position;
  };
  // A document that was changed and has room for a banner is left at its start. Otherwise the
  // position is behind the text: 2 for "ab", 5 for three blanks and "ab".
  EXPECT_EQ(position_after("<x>ab", u"abc"), 0u);
  EXPECT_EQ(position_after("<x>ab", u""), 2u);
  EXPECT_EQ(position_after("ab", u"abc"), 5u);
}

TEST_F(HtmlcleanTest, OneStreamIsCleanedIntoAnother) {
  const com::Ptr<IStream> from = com::NewMemoryStream("<x>ab"), to = com::NewMemoryStream("12");
  to->Seek(0, STREAM_SEEK_END, nullptr);
  // 7 is neither of the two answers, which are -1 for true and 0 for false.
  LONG cleaned = 7;
  EXPECT_EQ(scrubber_->ScrubSpec(from.get(), to.get(), com::Bstr(u"b").get(), &cleaned), S_OK);
  EXPECT_EQ(cleaned, -1);
  // Writing begins at the target's position, here behind "12", and keeps what stands before it.
  EXPECT_EQ(ContentOf(to.get()), "12 ab");
  EXPECT_EQ(ContentOf(from.get()), "<x>ab");
  // With one stream as both source and target, the result is added behind the content rather than
  // put in its place.
  EXPECT_EQ(scrubber_->ScrubSpec(to.get(), to.get(), nullptr, &cleaned), S_OK);
  EXPECT_EQ(cleaned, 0);
  EXPECT_EQ(ContentOf(to.get()), "12 ab12 ab");

  // `into` goes in holding the target stream; the call writes to that stream and the flag comes
  // back as a boolean variant.
  com::Variant into(to.get()), is_cleaned;
  EXPECT_EQ(scrubber_->Scrub(com::Variant(from.get()), &into, com::Variant(), &is_cleaned), S_OK);
  EXPECT_EQ(is_cleaned.vt, VT_BOOL);
  EXPECT_EQ(ContentOf(to.get()), "12 ab12 abab");
}

TEST_F(HtmlcleanTest, LargeStreamsAreRefusedUnread) {
  const com::Ptr<IStream> stream = com::NewMemoryStream(std::string(kLargest, 'a'));
  EXPECT_EQ(ScrubStream(stream.get()), S_OK);
  // Reading this stream to its end would give STG_E_READFAULT. E_OUTOFMEMORY therefore shows that
  // the size is judged beforehand.
  const com::Ptr<PoorStream> larger = com::Make<PoorStream>(std::string(kLargest + 1, 'a'), true, 0);
  EXPECT_EQ(ScrubStream(larger.get()), E_OUTOFMEMORY);
  EXPECT_EQ(Description(), "Stream passed is too large!");
}

TEST_F(HtmlcleanTest, AFailureLeavesTheDocument) {
  const com::Ptr<PoorStream> broken = com::Make<PoorStream>("<x>ab", true, 100);
  EXPECT_EQ(ScrubStream(broken.get(), u"abc"), STG_E_READFAULT);
  EXPECT_EQ(broken->content(), "<x>ab");
  // The room is just that of the old document. The new one, six blanks and "ab", needs 8 bytes, so
  // the write fails after 5, and the old text must be put back.
  const com::Ptr<PoorStream> full = com::Make<PoorStream>("<x>ab", false, 5);
  EXPECT_EQ(ScrubStream(full.get(), u"banner"), STG_E_MEDIUMFULL);
  EXPECT_EQ(full->content(), "<x>ab");

  // The group is never closed. Configure takes the pattern all the same, and the failure shows
  // only when a document is scrubbed.
  ASSERT_EQ(Configure("<ignoredata p='(a'/><whitelist p=''/>"), S_OK);
  const com::Ptr<IStream> stream = com::NewMemoryStream("<x>ab"), to = com::NewMemoryStream();
  EXPECT_EQ(ScrubStream(stream.get()), E_ABORT);
  EXPECT_EQ(ContentOf(stream.get()), "<x>ab");
  LONG cleaned;
  EXPECT_EQ(scrubber_->ScrubSpec(stream.get(), to.get(), nullptr, &cleaned), E_ABORT);
  // A separate target receives the document unscrubbed, so only the result tells the caller that
  // nothing was cleaned.
  EXPECT_EQ(ContentOf(to.get()), "<x>ab");
}

TEST_F(HtmlcleanTest, WrongArgumentsAreNamed) {
  com::Variant clean, cleaned;
  EXPECT_EQ(scrubber_->Scrub(com::Variant(), &clean, com::Variant(u""), &cleaned), E_INVALIDARG);
  EXPECT_EQ(Description(), "Variant passed is not of type VT_BSTR");
  // The output has become a string variant although the call failed.
  EXPECT_EQ(clean.vt, VT_BSTR);
  com::Variant stream(com::NewMemoryStream().get());
  EXPECT_EQ(scrubber_->Scrub(com::Variant(u"a"), &stream, com::Variant(), &cleaned), E_INVALIDARG);
  EXPECT_EQ(Description(), "Invalid argument passed - either 1|2 streams or 2 bstrs");
  // The scrubber stands in for an object that is no stream.
  com::Variant no_stream(scrubber_.get());
  EXPECT_EQ(scrubber_->Scrub(com::Variant(), &no_stream, com::Variant(), &cleaned), E_POINTER);
  LONG flag = 7;
  EXPECT_EQ(scrubber_->ScrubSpec(nullptr, nullptr, nullptr, &flag), E_POINTER);
  // The flag is cleared even when the streams are refused.
  EXPECT_EQ(flag, 0);
}

}  // namespace
}  // namespace htmlclean
