/*
 * Turns a mail into the separate texts that rules are matched against, such as its header, words,
 * markup and links. PlaceReader::Read parses the mail unless the caller has done so, reads the
 * header first, because the subject's words and the name check draw on it, and then takes the
 * shown texts in turn while their room lasts. AddPage and AddPlainText use a text kept in the
 * worksheet if there is one, and otherwise read its beginning in blocks. Both end in AddText,
 * which adds the words in several spellings and collects written links.
 */
#include "outside/scoring/places.h"

#include "mta/text_blocks.h"
#include "outside/htmlreader/followed_address.h"
#include "outside/htmlreader/html_reader.h"
#include "outside/scoring/borrowed_name.h"
#include "outside/scoring/words.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"
#include "platform/text/plain_letters.h"

namespace scoring {
namespace {

constexpr char kWrittenLink[] = R"((?i)\b(?:(?:https?|ftp)://|www\.)[^\s<>"]*[^\s<>"'.,;:!?)\]])";
constexpr char16_t kNoBreakSpace = 0xA0;

// How much is read of what people see, of what they don't, and of the other forms: more than most mail programs show.
constexpr size_t kMostText = 200'000;
constexpr size_t kMostCompleted = 20'000;  // of links
constexpr size_t kHardlyAWord = 60;        // letters
// What people see of a header is read wherever it stands; of the other fields, as much as there is room.
constexpr size_t kMostFields = 20'000;
constexpr std::u16string_view kShownFields[] = {u"from", u"reply-to", u"to", u"cc", u"subject", u"date"};

void AddLine(std::string_view line, std::string* lines) {
  if (line.empty()) return;
  if (!lines->empty()) *lines += '\n';
  *lines += line;
}

constexpr bool IsBlank(char16_t unit) {
  return (unit <= ' ') | (unit == kNoBreakSpace);
}

// Each run of white space becomes one blank: a phrase is found wherever its writer broke the line.
void AddFlowing(std::u16string_view text, std::string* line) {
  std::u16string flowing(text.size(), ' ');
  auto end = flowing.begin();
  // Looks at how the line ends, so that a run of blanks across two blocks still becomes one. An
  // empty line counts as ending in a blank, which drops blanks at the start.
  bool was_blank = line->empty() || line->back() == ' ';
  for (const char16_t unit : text) {  // without branches, of which a processor would guess every other wrong
    const bool is_blank = IsBlank(unit);
    *end = is_blank ? u' ' : unit;
    // Stands still after a second blank, which the next character overwrites: of "a", a blank, a
    // line break and "b", "a b" remains.
    end += !(is_blank & was_blank);
    was_blank = is_blank;
  }
  *line += text::ToUtf8(std::u16string_view(flowing.begin(), end));
}

std::string Flowing(std::u16string_view text) {
  std::string line;
  AddFlowing(text, &line);
  if (line.ends_with(' ')) line.pop_back();
  return line;
}

// As it is written, which `line` has, and as people read it where that differs. Accents go; the rules' patterns have
// none either.
void AddWords(std::u16string_view text, const std::string& line, std::string* lines) {
  std::u16string bare, room;
  const auto line_of = [&](std::u16string_view form) { return Flowing(text::WithoutAccents(form, &bare)); };
  // WithoutAccents gives back the text itself if there is nothing to remove, so the pointers tell
  // whether anything changed.
  const bool has_accents = text::WithoutAccents(text, &bare).data() != text.data();
  // Has to be made now, as line_of uses bare again for the other spellings.
  const std::string without = has_accents ? Flowing(bare) : "";
  const std::string& written = has_accents ? without : line;
  AddLine(written, lines);
  const std::u16string_view plain = text::InPlainLetters(text, &room);
  if (plain.data() != text.data()) {
    if (const std::string plain_line = line_of(plain); plain_line != written) AddLine(plain_line, lines);
  }
  const std::u16string joined = text::WithLettersJoined(plain, text::kPhraseAround);
  if (!joined.empty()) AddLine(line_of(joined), lines);
}

// A decoded field may hold line breaks, which would make it look like several.
void AppendOneLine(std::u16string_view text, std::u16string* lines) {
  const size_t start = lines->size();
  *lines += text::Trim(text);
  // Only what was just added is changed; the line breaks before it part the fields.
  std::replace_if(
      lines->begin() + ptrdiff_t(start), lines->end(), [](char16_t c) { return c == '\r' || c == '\n'; }, u' ');
}

void ReadBeginning(const ShownText& text, size_t room, html::Content* page, std::string* markup) {
  html::Reader reader(page, StylesOf(text), html::Reader::Links::kCollect);
  size_t used = 0;
  ReadInBlocks(text, [&](std::u16string_view block) {
    const size_t before = page->text.size();
    reader.Read(block);
    // Counts just what this block added to the shown text. The block is read to its end first, so
    // more than the room may be used.
    used += RoomOf(std::u16string_view(page->text).substr(before));
    AddFlowing(block, markup);
    return used < room;
  });
  reader.Finish();
}

void ReadHeader(IMimeEntity* mail, Places* places) {
  std::u16string header;
  com::Ptr<IHeaderCollection> fields;
  com::Check(mail->GetHeaders(fields.Out()));
  LONG count = 0;
  com::Check(fields->get_Length(&count));
  for (LONG i = 0; i < count; ++i) {
    com::Ptr<IHeaderField> field;
    com::Bstr name, value;
    com::Check(fields->get_Item(i, field.Out()));
    com::Check(field->get_Name(name.Out()));
    const bool is_shown =
        std::ranges::any_of(kShownFields, [&](auto shown) { return text::EqualNoCaseAscii(name.view(), shown); });
    // Decided before the value is fetched. A field that crosses the limit is still taken whole, so
    // the header can grow beyond kMostFields.
    if (!is_shown && header.size() > kMostFields) continue;
    com::Check(field->get_Value(value.Out()));
    if (!header.empty()) header += '\n';
    AppendOneLine(name.view(), &header);
    header += u": ";
    const size_t start = header.size();
    AppendOneLine(value.view(), &header);
    if (text::EqualNoCaseAscii(name.view(), u"subject")) {
      AddLine(text::ToUtf8(std::u16string_view(header).substr(start)), &(*places)[kSubject]);
    }
  }
  (*places)[kHeader] = text::ToUtf8(header);
}

}  // namespace

PlaceReader::PlaceReader() : written_link_(kWrittenLink) {
  com::Check(InitW(text::FromUtf8(sys::TempFolder()).c_str(), &mime_library_));
}

PlaceReader::~PlaceReader() {
  Uninit(mime_library_);
}

Places PlaceReader::Read(std::string_view mail, std::string_view envelope, const WholeMail& parsed) const {
  // A mail that the caller has not parsed is parsed here, and the same method then does the rest
  // with the result.
  if (!parsed.mail) {
    com::Ptr<IMimeMessage> message;
    com::Check(CreateMimeMessage(mime_library_, message.Out()));
    com::Check(message->Load(com::NewMemoryStream(mail).get()));
    const auto root = message.As<IMimeEntity>();
    return Read(mail, envelope, {root, ShownTexts(root.get())});
  }

  Places places;
  ReadHeader(parsed.mail.get(), &places);
  // The subject counts as text too, so that rules for phrases find them in either.
  AddWords(text::FromUtf8(places[kSubject]), places[kSubject], &places[kText]);
  // Two rooms, so that a long other form cannot use up what is meant for the main one.
  size_t room = kMostText, room_for_others = kMostText;
  for (const ShownText& text : parsed.texts) {
    size_t& left = text.is_other_form ? room_for_others : room;
    // A text can use more than was left, and min keeps the unsigned room from wrapping around: 150
    // used of 100 leaves 0.
    if (left > 0)
      left -= std::min(left, text.is_page ? AddPage(text, left, parsed.sheet, &places)
                                          : AddPlainText(text, left, parsed.sheet, &places));
  }
  // What is left of the main room tells how much was seen; the other forms don't count. Below 60,
  // the markup is entered here as well, so that rules can single out mails with hardly any words.
  if (kMostText - room < kHardlyAWord) places[kWordless] = places[kHtml];
  for (const std::string_view line : Split(envelope, "\n")) AddLine(line, &places[kEnvelope]);
  // Comes after the header and the subject, as it reads both.
  places[kName] = BorrowedName(places);
  return places;
}

size_t PlaceReader::AddPage(const ShownText& text, size_t room, Worksheet* sheet, Places* places) const {
  html::Content beginning;
  std::string markup;
  Worksheet::ShortText* const known = KeptText(text, sheet);
  known ? AddFlowing(known->text, &markup) : ReadBeginning(text, room, &beginning, &markup);
  const html::Content& page = known ? PageIn(known) : beginning;
  AddLine(text::Trim(markup), &(*places)[kHtml]);
  const std::u16string base = html::AsFollowed(page.base);
  std::string& links = (*places)[kLinks];
  for (const std::u16string& link : page.links) {
    // A long base could stand in front of very many.
    const bool is_completed = !base.empty() && links.size() < kMostCompleted;
    std::u16string line;
    AppendOneLine(is_completed ? html::Completed(link, base) : link, &line);
    AddLine(text::ToUtf8(line), &links);
  }
  AddText(page.text, places);
  AddText(std::u16string_view(page.hidden).substr(0, kMostText), places);  // mail programs differ in what they hide
  // Hidden text isn't counted, so it takes no room from what is shown.
  return RoomOf(page.text);
}

size_t PlaceReader::AddPlainText(const ShownText& text, size_t room, Worksheet* sheet, Places* places) const {
  if (const Worksheet::ShortText* const known = KeptText(text, sheet)) {
    AddText(known->text, places);
    return RoomOf(known->text);
  }
  std::u16string whole;
  size_t used = 0;
  ReadInBlocks(text, [&](std::u16string_view block) { return (used += AddPiece(block, &whole)) < room; });
  // Added in one go, so that a phrase or link that runs across two blocks is found whole.
  AddText(whole, places);
  return used;
}

void PlaceReader::AddText(std::u16string_view text, Places* places) const {
  const std::string line = Flowing(text);
  AddWords(text, line, &(*places)[kText]);
  re2::StringPiece link;
  for (size_t at = 0; written_link_.Match(line, at, line.size(), RE2::UNANCHORED, &link, 1);) {
    AddLine({link.data(), link.size()}, &(*places)[kLinks]);
    // The match is a view into line, so the pointers give its offset. The pattern matches no empty
    // text, so the search moves on each time.
    at = size_t(link.data() - line.data()) + link.size();
  }
}

}  // namespace scoring
