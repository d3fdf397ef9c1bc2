/*
 * Loads the bytes of one mail part, settles which code page they are in, and edits them in memory.
 * The constructor moves the body to UTF-8 when its code page does not keep ASCII, so that tags can
 * be searched for and inserted as plain bytes. Insert and SwitchToUtf8 only note in label_ and
 * needs_encoding_ what the part's header will need, and Store writes it all at once. Places are
 * byte offsets into bytes_, so a switch to UTF-8 has to come before a place is looked up.
 */
#include "modules/disclaimer/body.h"

#include "mta/mail_parts.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace disclaimer {
namespace {

using namespace std::string_view_literals;
using text::kUtf8;

constexpr DWORD kUsAscii = 20127;
constexpr DWORD kLatin1 = 28591;
constexpr DWORD kWindows1252 = 1252;
constexpr DWORD kIso2022Jp = 50220;
constexpr DWORD kGb2312 = 936;
constexpr DWORD kUtf16 = 1200;

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
constexpr char kEscape = '\x1B';
constexpr std::string_view kShiftToAscii = "\x1B(B";
constexpr std::string_view kShiftToRoman = "\x1B(J";  // nearly ASCII
constexpr size_t kLongestLine = 998;
constexpr size_t kNowhere = std::string_view::npos;

template <class T>
T Converted(std::optional<T> result) {
  if (!result) throw _com_error(E_FAIL, u"A text could not be converted.");
  return std::move(*result);
}

bool IsUtf8(std::string_view bytes) {
  for (const char *at = bytes.data(), *const end = at + bytes.size(); at != end;) {
    if (text::TakeUtf8(at, end) == text::kInvalid) return false;
  }
  return true;
}

// A code page that gives these characters other bytes, as UTF-16 does with two for each, fails the
// comparison.
bool KeepsAscii(DWORD code_page) {
  return text::Encode(code_page, u"<a+~%>\r\n") == "<a+~%>\r\n";
}

// In all charsets that keep ASCII as it is.
bool IsSameInAll(std::string_view bytes) {
  // ISO-2022-JP writes Japanese in seven-bit bytes too, and only the escape tells it from plain
  // ASCII.
  return text::IsAscii(bytes) && bytes.find(kEscape) == kNowhere;
}

// Jumps to the last line break among the first 999 bytes and goes on behind it. A line of exactly
// 998 bytes passes, because its break at offset 998 is still seen; one byte more and no break is
// found.
bool HasLongLine(std::string_view lines) {
  while (lines.size() > kLongestLine) {
    const size_t end = lines.find_last_of("\r\n", kLongestLine);
    if (end == kNowhere) return true;
    lines.remove_prefix(end + 1);
  }
  return false;
}

}  // namespace

Body::Body(com::Ptr<IMimeEntity> part) : part_(std::move(part)), limits_(LimitsOf(*part_)) {
  com::Check(com::ReadAll(DataOf(part_.get()).get(), &bytes_));
  ChooseCodePage();
  code_page_ = text::WithByteOrder(code_page_, bytes_);
  // Store still writes nothing after this switch unless an insertion follows, since only Insert
  // sets is_changed_.
  if (!KeepsAscii(code_page_)) SwitchToUtf8();
}

// "us-ascii" over other bytes says as little as no label.
void Body::ChooseCodePage() {
  com::Bstr name;
  com::Check(part_->get_Charset(name.Out()));
  const std::optional<text::Charset> named = text::FindCharset(text::ToUtf8(name.view()));
  if (named && (named->encoding != kUsAscii || text::IsAscii(bytes_))) {
    code_page_ = named->encoding;
  } else if (named || name.view().empty()) {
    label_ = Label::kMissing;
    code_page_ = GuessCodePage();
  } else {
    label_ = Label::kUnknown;
    code_page_ = kUsAscii;
  }
}

// As a reader would.
DWORD Body::GuessCodePage() const {
  // These bytes never occur in UTF-8, so without this test such a body would end up as
  // windows-1252.
  if (bytes_.starts_with("\xFF\xFE") || bytes_.starts_with("\xFE\xFF")) return kUtf16;
  const bool is_utf8 = IsUtf8(bytes_);
  // Valid UTF-8 with characters beyond ASCII outweighs what the page says of itself. Pure ASCII
  // proves nothing, so there the page is asked too.
  if (text::EqualNoCaseAscii(ContentTypeOf(part_.get()), u"text/html") && (!is_utf8 || text::IsAscii(bytes_))) {
    if (const std::optional<text::Charset> own = text::CharsetInPage(bytes_)) return own->encoding;
  }
  return is_utf8 ? kUtf8 : kWindows1252;
}

size_t Body::start() const {
  return bytes_.starts_with(kUtf8Mark) ? kUtf8Mark.size() : 0;
}

// Readers show iso-8859-1 as windows-1252, whose quotes and dashes many a sender means.
std::u16string Body::Text() const {
  const bool is_western = code_page_ == kLatin1 || is_charset_unknown();
  return Converted(text::Decode(is_western ? kWindows1252 : code_page_, bytes_));
}

std::string_view Body::Searchable(std::string* room) const {
  if (code_page_ != kIso2022Jp) return bytes_;
  *room = bytes_;
  // Blanks each stretch that an escape opens, unless it shifts to ASCII or Roman: the two bytes of
  // a Japanese character may look like '<' or '>'. The length stays the same, so a place found in
  // the copy is valid in bytes_. Behind the last escape `next` is kNowhere, and substr stops at
  // the end.
  for (size_t shift = bytes_.find(kEscape), next; shift != kNowhere; shift = next) {
    next = bytes_.find(kEscape, shift + 1);
    const std::string_view stretch = std::string_view(bytes_).substr(shift, next - shift);
    if (stretch.starts_with(kShiftToAscii) || stretch.starts_with(kShiftToRoman)) continue;
    std::fill_n(room->data() + shift, stretch.size(), ' ');
  }
  return *room;
}

std::string Body::charset() const {
  return Converted(text::CharsetOfCodePage(code_page_));
}

text::Encoded Body::Encode(std::u16string_view text, text::Lacking lacking) const {
  text::Encoded encoded = Converted(text::EncodeExactly(code_page_, text, lacking));
  // The code page has a euro sign, but many readers of gb2312 have none.
  if (code_page_ == kGb2312 && text.find(u'€') != kNowhere) encoded.is_exact = false;
  return encoded;
}

bool Body::is_charset_signed() const {
  return bytes_.find("-----BEGIN PGP SIGNED MESSAGE-----") != kNowhere && !IsSameInAll(bytes_);
}

void Body::SwitchToUtf8() {
  if (code_page_ == kUtf8) return;
  // Text() decodes by the old bytes_ and code_page_, so it must run before either changes.
  const std::u16string whole = Text();
  std::string().swap(bytes_);  // a large body is not held a third time
  bytes_ = text::ToUtf8(whole);
  code_page_ = kUtf8;
  label_ = Label::kDue;
  // All bytes may be new, so the whole body counts as added; lines can also have grown, as one
  // byte may have become two or three.
  needs_encoding_ |= BreaksLimits(bytes_, bytes_);
}

void Body::Insert(size_t place, std::string_view encoded) {
  std::string added(encoded);
  // The last escape before the place tells the state of the text there; without one it is ASCII.
  // After ESC ( J the addition becomes ESC ( B, the text, ESC ( J, so that what follows is read as
  // before.
  const size_t shift = code_page_ == kIso2022Jp ? std::string_view(bytes_).substr(0, place).rfind(kEscape) : kNowhere;
  if (shift != kNowhere && bytes_.compare(shift, kShiftToAscii.size(), kShiftToAscii) != 0) {
    added.insert(0, kShiftToAscii);
    if (place < bytes_.size()) added += kShiftToRoman;  // the only other state in which a tag is found
  }
  bytes_.insert(place, added);
  is_changed_ = true;
  if (label_ == Label::kMissing && !IsSameInAll(added)) label_ = Label::kDue;

  // Widens the addition to whole lines, since it may lengthen the line it lands in. Without a line
  // feed before it, rfind gives npos, and adding 1 wraps to 0, the start of the body.
  const size_t begin = place == 0 ? 0 : bytes_.rfind('\n', place - 1) + 1;
  const size_t end = bytes_.find('\n', place + added.size());
  needs_encoding_ |= BreaksLimits(added, std::string_view(bytes_).substr(begin, end - begin));
}

// `lines` are those that the added bytes lie in.
bool Body::BreaksLimits(std::string_view added, std::string_view lines) const {
  return (limits_.has_seven_bits && !text::IsAscii(added)) || (limits_.has_short_lines && HasLongLine(lines));
}

void Body::Store(IMimeMessage& mail) const {
  if (!is_changed_) return;
  const com::Ptr<IStream> data = DataOf(part_.get());
  com::Check(com::WriteAll(data.get(), bytes_));
  // Cuts off the rest of longer old data, as when UTF-16 has shrunk to UTF-8.
  com::Check(data->SetSize(bytes_.size()));
  if (label_ == Label::kDue) SetCharset(*part_, charset());
  if (needs_encoding_) SetQuotedPrintable(*part_);
  // A charset label and quoted-printable mean something only in a MIME message, so a mail in
  // another format becomes one.
  if (label_ != Label::kDue && !needs_encoding_) return;
  VARIANT_BOOL is_mime = VARIANT_FALSE;
  com::Check(mail.get_MimeFormatted(&is_mime));
  if (!is_mime) com::Check(mail.put_MimeFormatted(VARIANT_TRUE));
}

}  // namespace disclaimer
