#include "outside/scoring/places.h"

#include "mta/mail_parts.h"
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

void ReadHeader(IMimeEntity* mail, Places* places) {
  com::Ptr<IHeaderCollection> fields;
  com::Check(mail->GetHeaders(fields.Out()));
  LONG count = 0;
  com::Check(fields->get_Length(&count));
  std::u16string header;
  for (LONG i = 0; i < count; ++i) {
    com::Ptr<IHeaderField> field;
    com::Bstr name, value;
    com::Check(fields->get_Item(i, field.Out()));
    com::Check(field->get_Name(name.Out()));
    com::Check(field->get_Value(value.Out()));
    if (i > 0) header += '\n';
    AppendOneLine(name.str(), &header);
    header += u": ";
    const size_t start = header.size();
    AppendOneLine(value.str(), &header);
    if (text::EqualNoCaseAscii(name.str(), u"subject")) {
      AddLine(text::ToUtf8(std::u16string_view(header).substr(start)), &(*places)[kSubject]);
    }
  }
  (*places)[kHeader] = text::ToUtf8(header);
}

std::u16string TextOf(IMimeEntity* part, bool is_page = false) {
  std::string bytes;
  if (const com::Ptr<IStream> data = DataOf(part)) com::Check(com::ReadAll(data.get(), &bytes));

  com::Bstr name;
  com::Check(part->get_Charset(name.Out()));
  std::optional<text::Charset> charset = text::FindCharset(text::ToUtf8(name.str()));
  if (is_page && !text::TellsEncoding(charset)) charset = text::CharsetInPage(bytes);
  std::optional<std::u16string> decoded =
      text::TellsEncoding(charset) ? text::Decode(charset->encoding, bytes) : std::nullopt;
  return decoded ? std::move(*decoded) : text::FromAnsi(bytes);
}

}  // namespace

PlaceReader::PlaceReader() : written_link_(kWrittenLink) {
  com::Check(InitW(text::FromUtf8(sys::TempFolder()).c_str(), &mime_library_));
}

PlaceReader::~PlaceReader() {
  Uninit(mime_library_);
}

Places PlaceReader::Read(std::string_view mail, std::string_view envelope) const {
  com::Ptr<IMimeMessage> message;
  com::Check(CreateMimeMessage(mime_library_, message.Out()));
  com::Check(message->Load(com::NewMemoryStream(mail).get()));
  const auto root = message.As<IMimeEntity>();

  Places places;
  ReadHeader(root.get(), &places);
  ReadBodies(root.get(), &places);
  for (const std::string_view line : Split(envelope, "\n")) AddLine(line, &places[kEnvelope]);
  places[kName] = BorrowedName(places);
  return places;
}

void PlaceReader::ReadBodies(IMimeEntity* part, Places* places) const {
  const auto children = Children(part);
  for (const auto& child : children) ReadBodies(child.get(), places);
  if (!children.empty()) return;

  const std::u16string type = text::ToLowerAscii(ContentTypeOf(part));
  if (type.starts_with(u"text/html")) {
    const std::u16string source = TextOf(part, true);
    const html::Content page = html::Read(source);
    AddLine(Flowing(source), &(*places)[kHtml]);
    for (const std::u16string& link : page.links) {
      std::u16string line;
      AppendOneLine(link, &line);
      AddLine(text::ToUtf8(line), &(*places)[kLinks]);
    }
    AddText(page.text, places);
  } else if (type.starts_with(u"text/") || type.starts_with(u"multipart/")) {  // one whose parts were not found
    AddText(TextOf(part), places);
  }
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
