#include "outside/scoring/places.h"

#include <set>

#include "mta/mail_parts.h"
#include "mta/shown_texts.h"
#include "outside/htmlreader/followed_address.h"
#include "outside/htmlreader/html_reader.h"
#include "outside/scoring/borrowed_name.h"
#include "outside/scoring/words.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/text/charset.h"
#include "platform/text/convert.h"

namespace scoring {
namespace {

constexpr char kWrittenLink[] = R"((?i)\b(?:(?:https?|ftp)://|www\.)[^\s<>"]*[^\s<>"'.,;:!?)\]])";
constexpr char16_t kNoBreakSpace = 0xA0;

// A mail may begin with so many header fields or files that its text stands far behind. Where the beginning has less
// text than the first figure, the whole mail's is read up to the second.
constexpr size_t kLittleText = 10'000;
constexpr size_t kMostText = 20'000;
// What people see of a header, and what speaks for a mail: it is read wherever it stands.
constexpr const char* kTellingFields[] = {"From",          "Reply-To",    "To",         "Cc",      "Subject",
                                          "Date",          "In-Reply-To", "References", "List-Id", "List-Unsubscribe",
                                          "DKIM-Signature"};

struct Text {
  std::u16string source;
  bool is_page;                // HTML
  bool is_other_form = false;  // of one that people see in its place
};

void AddLine(std::string_view line, std::string* lines) {
  if (line.empty()) return;
  if (!lines->empty()) *lines += '\n';
  *lines += line;
}

// Each run of white space becomes one blank: a phrase is found wherever its writer broke the line.
std::string Flowing(std::u16string_view text) {
  std::u16string line(text.size(), ' ');
  auto end = line.begin();
  bool was_blank = true;
  for (const char16_t unit : text) {  // without branches, of which a processor would guess every other wrong
    const bool is_blank = (unit <= ' ') | (unit == kNoBreakSpace);
    *end = is_blank ? u' ' : unit;
    end += !(is_blank & was_blank);
    was_blank = is_blank;
  }
  return text::ToUtf8(text::Trim(std::u16string_view(line.begin(), end)));
}

// A decoded field may hold line breaks, which would make it look like several.
void AppendOneLine(std::u16string_view text, std::u16string* lines) {
  const size_t start = lines->size();
  *lines += text::Trim(text);
  std::replace_if(
      lines->begin() + ptrdiff_t(start), lines->end(), [](char16_t c) { return c == '\r' || c == '\n'; }, u' ');
}

// Of `whole`, unless it is null, the telling fields that the mail lacks are taken too.
void ReadHeader(IMimeEntity* mail, IMimeEntity* whole, Places* places) {
  std::u16string header;
  const auto add = [&](std::u16string_view name, std::u16string_view value) {
    if (!header.empty()) header += '\n';
    AppendOneLine(name, &header);
    header += u": ";
    const size_t start = header.size();
    AppendOneLine(value, &header);
    if (text::EqualNoCaseAscii(name, u"subject")) {
      AddLine(text::ToUtf8(std::u16string_view(header).substr(start)), &(*places)[kSubject]);
    }
  };
  com::Ptr<IHeaderCollection> fields;
  com::Check(mail->GetHeaders(fields.Out()));
  LONG count = 0;
  com::Check(fields->get_Length(&count));
  for (LONG i = 0; i < count; ++i) {
    com::Ptr<IHeaderField> field;
    com::Bstr name, value;
    com::Check(fields->get_Item(i, field.Out()));
    com::Check(field->get_Name(name.Out()));
    com::Check(field->get_Value(value.Out()));
    add(name.view(), value.view());
  }
  for (const char* name : kTellingFields) {
    if (!whole || FirstHeader(mail, name)) continue;
    if (const auto value = FirstHeader(whole, name)) add(text::FromUtf8(name), *value);
  }
  (*places)[kHeader] = text::ToUtf8(header);
}

// The decoded body, or the beginning for which there is room.
std::string BytesOf(IMimeEntity* part, size_t room) {
  const com::Ptr<IStream> data = DataOf(part);
  if (!data) return "";
  ULONGLONG size = 0;
  com::Check(com::SizeOf(data.get(), &size));
  std::string bytes(std::min<ULONGLONG>(size, room), '\0');
  com::Check(com::ReadExactly(data.get(), bytes.data(), ULONG(bytes.size())));
  return bytes;
}

std::u16string Decode(IMimeEntity* part, const std::string& bytes, bool is_page) {
  com::Bstr name;
  com::Check(part->get_Charset(name.Out()));
  const std::optional<DWORD> encoding = text::EncodingOfText(text::ToUtf8(name.view()), is_page, bytes);
  return encoding ? text::Decode(*encoding, bytes).value() : text::FromAnsi(bytes);
}

Text ReadText(IMimeEntity* part, bool is_page, size_t room = std::string::npos) {
  return {Decode(part, BytesOf(part, room), is_page), is_page};
}

// True when a part may hold further ones: a mail within the mail, or a signed text.
bool FindTexts(IMimeEntity* part, std::vector<Text>* texts) {
  const auto children = Children(part);
  bool holds_more = false;
  for (const auto& child : children) holds_more |= FindTexts(child.get(), texts);
  if (!children.empty()) return holds_more;
  const std::u16string type = text::ToLowerAscii(ContentTypeOf(part));
  if (type.starts_with(u"message/") || type.ends_with(u"pkcs7-mime")) return true;
  if (type.starts_with(u"text/") || type.starts_with(u"multipart/"))  // one whose parts were not found
    texts->push_back(ReadText(part, type.starts_with(u"text/html")));
  return false;
}

// What people read first of the mail, and as much of the other forms.
std::vector<Text> FirstShown(const std::vector<ShownText>& all) {
  std::vector<Text> texts;
  size_t room = kMostText, room_for_others = kMostText;
  for (const ShownText& shown : all) {
    size_t& left = shown.is_other_form ? room_for_others : room;
    if (left == 0) continue;
    texts.push_back(ReadText(shown.part.get(), shown.is_page, left));
    texts.back().is_other_form = shown.is_other_form;
    left -= std::min(texts.back().source.size(), left);
  }
  return texts;
}

// How much of what people see a mail's beginning has. It may have other texts: files, other forms, and what stands in
// front of a multipart's parts.
size_t SizeSeen(const std::vector<Text>& beginning, const std::vector<Text>& shown) {
  constexpr size_t kEnoughToTell = 100;  // the beginning's last text may be cut off
  std::set<std::u16string_view> seen;
  for (const Text& text : shown) {
    if (!text.is_other_form) seen.insert(text.source);
  }
  size_t size = 0;
  for (const Text& text : beginning) {
    const std::u16string_view start = std::u16string_view(text.source).substr(0, kEnoughToTell);
    const auto same = seen.lower_bound(start);
    if (same != seen.end() && same->starts_with(start)) size += text.source.size();
  }
  return size;
}

void AddMissing(std::vector<Text> shown, std::vector<Text>* texts) {
  std::set<std::u16string_view> known;
  for (const Text& text : *texts) known.insert(text.source);
  std::erase_if(shown, [&](const Text& text) { return known.contains(text.source); });
  std::ranges::move(shown, std::back_inserter(*texts));
}

}  // namespace

PlaceReader::PlaceReader() : written_link_(kWrittenLink) {
  com::Check(InitW(text::FromUtf8(sys::TempFolder()).c_str(), &mime_library_));
}

PlaceReader::~PlaceReader() {
  Uninit(mime_library_);
}

Places PlaceReader::Read(std::string_view mail, std::string_view envelope, const WholeMail& whole) const {
  com::Ptr<IMimeMessage> message;
  com::Check(CreateMimeMessage(mime_library_, message.Out()));
  com::Check(message->Load(com::NewMemoryStream(mail).get()));
  return Read(message.As<IMimeEntity>().get(), envelope, whole);
}

Places PlaceReader::Read(IMimeEntity* mail, std::string_view envelope, const WholeMail& whole) const {
  std::vector<Text> texts;
  const bool holds_more = FindTexts(mail, &texts);
  std::vector<Text> shown;
  if (whole.mail || holds_more) shown = FirstShown(whole.mail ? whole.texts : ShownTexts(mail));
  const size_t size = SizeSeen(texts, shown);

  Places places;
  ReadHeader(mail, size == 0 ? whole.mail.get() : nullptr, &places);
  if (!whole.mail || size < kLittleText) AddMissing(std::move(shown), &texts);
  for (const Text& text : texts) text.is_page ? AddPage(text.source, &places) : AddText(text.source, &places);
  for (const std::string_view line : Split(envelope, "\n")) AddLine(line, &places[kEnvelope]);
  places[kName] = BorrowedName(places);
  return places;
}

void PlaceReader::AddPage(std::u16string_view source, Places* places) const {
  const html::Content page = html::Read(source);
  AddLine(Flowing(source), &(*places)[kHtml]);
  const std::u16string base = html::AsFollowed(page.base);
  std::string& links = (*places)[kLinks];
  for (const std::u16string& link : page.links) {
    // A long base could stand in front of very many.
    const bool is_completed = !base.empty() && links.size() < kMostText;
    std::u16string line;
    AppendOneLine(is_completed ? html::Completed(link, base) : link, &line);
    AddLine(text::ToUtf8(line), &links);
  }
  AddText(page.text + u"\r\n" + page.hidden, places);
}

void PlaceReader::AddText(std::u16string_view text, Places* places) const {
  const std::string line = Flowing(text);
  AddLine(line, &(*places)[kText]);
  re2::StringPiece link;
  for (size_t at = 0; written_link_.Match(line, at, line.size(), RE2::UNANCHORED, &link, 1);) {
    AddLine({link.data(), link.size()}, &(*places)[kLinks]);
    at = size_t(link.data() - line.data()) + link.size();
  }
}

}  // namespace scoring
