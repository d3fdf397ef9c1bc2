/*
 * Turns a compressed RTF body into the text that a reader sees, in the caller's code page. Read
 * hands out text_ and has ReadPiece refill it. ReadPiece takes tokens from the RTF reader, which
 * fetches its input from the decoder through ReadRtf. Visible characters gather in run_, one code
 * page at a time, and ConvertRun moves them to text_. A failure ends the document, but Read
 * reports it after the text that came before it.
 */
#include "contentservers/tnefsplit/rtf_text.h"

#include "contentservers/tnefsplit/rtf_symbols.h"
#include "platform/com/error.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace tnefsplit {

using rtf::FontKind;

namespace {

constexpr size_t kPiece = 16 * 1024;

// kNothing keeps a known starred word from hiding its group, as an unknown one would.
enum class Action { kCharacter, kField, kHide, kNothing };
struct Word {
  Action action;
  char character = 0;
};

// A '\r' stands for any line break here; Show writes it as "\r\n".
const std::unordered_map<std::string_view, Word> kWords = {
    {"par", {Action::kCharacter, '\r'}},
    {"row", {Action::kCharacter, '\r'}},
    {"line", {Action::kCharacter, '\r'}},
    {"tab", {Action::kCharacter, '\t'}},
    {"cell", {Action::kCharacter, '\t'}},
    {"bullet", {Action::kCharacter, '*'}},
    {"emdash", {Action::kCharacter, '-'}},
    {"endash", {Action::kCharacter, '-'}},
    {"lquote", {Action::kCharacter, '\''}},
    {"rquote", {Action::kCharacter, '\''}},
    {"ldblquote", {Action::kCharacter, '"'}},
    {"rdblquote", {Action::kCharacter, '"'}},
    {"~", {Action::kCharacter, ' '}},
    {"fldinst", {Action::kField}},
    {"info", {Action::kHide}},
    {"pict", {Action::kHide}},
    {"stylesheet", {Action::kHide}},
    {"colortbl", {Action::kHide}},
    {"header", {Action::kHide}},
    {"headerf", {Action::kHide}},
    {"footer", {Action::kHide}},
    {"footerf", {Action::kHide}},
    {"bkmkstart", {Action::kHide}},
    {"bkmkend", {Action::kHide}},
    {"pntxta", {Action::kHide}},
    {"pntxtb", {Action::kHide}},
    {"objattph", {Action::kNothing}},
};

bool IsUnicode(DWORD code_page) {
  constexpr DWORD kPages[] = {1200, 1201, 12000, 12001, 65000, 65001};
  return std::ranges::find(kPages, code_page) != std::end(kPages);
}

}  // namespace

HRESULT CRtfTextStream::Open(IStream* compressed, IStream** text, DWORD code_page) {
  if (!compressed || !text) return E_INVALIDARG;
  *text = nullptr;
  com::Ptr<CRtfTextStream> stream;
  const HRESULT result = Open(compressed, &stream, code_page);
  return FAILED(result) ? result : com::Give(stream.get(), text);
}

// Gives the object itself, so that a caller can ask lacks_characters() afterwards.
HRESULT CRtfTextStream::Open(IStream* compressed, com::Ptr<CRtfTextStream>* text, DWORD code_page) {
  return com::Guard([&] {
    *text = com::Make<CRtfTextStream>(code_page ? code_page : text::AnsiCodePage());
    return (*text)->decoder_.Open(compressed);
  });
}

// Bytes without a known page are taken to be in the output page already. A Unicode page cannot
// serve for that, so 1252 does: 0xE9 then becomes C3 A9 in UTF-8.
CRtfTextStream::CRtfTextStream(DWORD code_page)
    : reader_([this](char* data, size_t size) { return ReadRtf(data, size); }),
      code_page_(code_page),
      unknown_page_(IsUnicode(code_page) ? 1252 : code_page) {}

HRESULT CRtfTextStream::Read(void* data, ULONG size, ULONG* read) {
  if (!read || (!data && size > 0)) return STG_E_INVALIDPOINTER;
  *read = 0;
  return com::Guard([&] {
    while (*read < size) {
      if (text_position_ == text_.size()) {
        // Reached with nothing copied or after a part; the count in *read holds either way.
        if (ended_) return status_;
        ReadPiece();
      }
      const size_t count = text_.copy(static_cast<char*>(data) + *read, size - *read, text_position_);
      text_position_ += count;
      *read += ULONG(count);
    }
    return SUCCEEDED(status_) ? status_ : S_OK;  // a failure stands behind the last text
  });
}

size_t CRtfTextStream::ReadRtf(char* data, size_t size) {
  ULONG read = 0;
  const HRESULT result = decoder_.Read(data, ULONG(size), &read);
  // Bytes that come with a failure are used first. The failure stays in the decoder, so the next
  // call, which gets none, throws it.
  if (read == 0) com::Check(result);
  return read;
}

// Pieces end by the text alone, so their borders do not depend on how much a caller reads at a time.
void CRtfTextStream::ReadPiece() {
  text_.clear();
  text_position_ = 0;
  // Caught here so that text gathered before a failure is still converted below. A piece does not
  // end within a character, since ConvertRun decodes a run as a whole: 0x83 at its end would lose
  // its partner 0x65.
  const HRESULT result = com::Guard([this] {
    while (!ended_ && (run_.size() + text_.size() < kPiece || after_lead_byte_ || utf8_bytes_left_ > 0)) ReadToken();
    return S_OK;
  });
  if (FAILED(result)) Fail(result);
  ConvertRun();
}

void CRtfTextStream::ReadToken() {
  const rtf::Token token = reader_.Next();
  if (token.kind == rtf::Token::kByte) return TakeByte(token.byte);
  // A field's instruction consists of bytes alone, so any other token drops it, before Act may
  // begin a new one.
  instruction_.reset();
  if (token.kind == rtf::Token::kEnd)
    FinishDocument();
  else if (token.kind == rtf::Token::kOpen)
    ++depth_;
  else if (token.kind == rtf::Token::kClose)
    CloseGroup();
  else if (token.kind == rtf::Token::kWord)
    Act(token);
  else
    ShowCharacter(token.character);
}

void CRtfTextStream::Act(const rtf::Token& token) {
  const auto word = kWords.find(token.word);
  if (word == kWords.end()) {
    if (token.word == "*") return Fail(MAPI_E_CORRUPT_DATA);
    // The star marks a group to be skipped by readers that do not know its word. Unknown words
    // without it are ignored, and their text shows.
    if (token.is_starred) return HideGroup();
    return text::IsLetter(token.word[0]) ? void() : TakeByte(token.word[0]);
  }
  switch (word->second.action) {
    case Action::kCharacter:
      return TakeByte(word->second.character);
    case Action::kField:
      // Has to be asked before HideGroup, after which nothing in this group is shown. TakeByte
      // still feeds the instruction, as it looks at that first.
      if (IsShown()) instruction_.emplace();
      return HideGroup();
    case Action::kHide:
      return HideGroup();
    case Action::kNothing:
      return;
  }
}

void CRtfTextStream::CloseGroup() {
  if (--depth_ <= 0) return FinishDocument();
  // For {\rtf1{\info x}y}, \info stands at depth 2 and sets hidden_above_ to 1. The closing brace
  // brings the depth back to 1, and "y" shows.
  if (hidden_above_ == depth_) hidden_above_.reset();
}

void CRtfTextStream::HideGroup() {
  // The outermost hidden group counts; a nested one must not end the hiding early.
  if (!hidden_above_) hidden_above_ = depth_ - 1;
}

// The checksum counts what lies behind the outermost group, too.
void CRtfTextStream::FinishDocument() {
  std::array<char, 4096> rest;
  // Reads on for the decoder's check alone. A mismatch throws from ReadRtf and becomes the status
  // in ReadPiece.
  while (ReadRtf(rest.data(), rest.size()) > 0) {
  }
  if (decoder_.is_stored() && decoder_.checksum() != 0) Fail(MAPI_E_CORRUPT_DATA);
  ended_ = true;
}

void CRtfTextStream::Fail(HRESULT error) {
  // The first failure stays, but it replaces S_FALSE.
  if (SUCCEEDED(status_)) status_ = error == E_ABORT ? MAPI_E_CORRUPT_DATA : error;
  ended_ = true;
}

void CRtfTextStream::TakeByte(char c) {
  if (instruction_)
    TakeInstruction(c);
  else if (IsShown())
    Show(c);
}

// Collects parts divided by spaces: SYMBOL is part 0, 74 part 1, \f part 2 and Wingdings part 3,
// which is complete once a space follows.
void CRtfTextStream::TakeInstruction(char c) {
  constexpr size_t kLongestPart = 9;
  Instruction& field = *instruction_;
  if (c == '"') return;
  if (c != ' ') {
    if (field.word.size() < kLongestPart) field.word += c;
    return;
  }
  if (field.word.empty()) return;
  const std::string word = std::exchange(field.word, {});
  const int place = field.words++;
  if (place == 0 && word != "SYMBOL") return instruction_.reset();
  if (place == 1) {
    // One to three digits, so std::stoi can neither fail nor overflow.
    if (word.size() > 3 || !std::ranges::all_of(word, text::IsDigit<char>)) return instruction_.reset();
    field.character = BYTE(std::stoi(word));
  }
  if (place == 3) {
    // Gives nothing for 74 in Arial, which has no replacement.
    Append(unknown_page_, Replacement({0, rtf::KindOfFontName(word)}, field.character));
    instruction_.reset();
  }
}

void CRtfTextStream::Show(char c) {
  rtf::Font font = reader_.font();
  if (font.code_page == 0) font.code_page = unknown_page_;
  const std::string_view itself(&c, 1);
  // The second byte of a pair is taken as it is. In 0x83 0x5C it looks like a backslash, and
  // others look like lead bytes.
  if (std::exchange(after_lead_byte_, false)) return Append(font.code_page, itself);
  if (c == '\r') return Append(font.code_page, "\r\n");
  const bool is_utf8 = reader_.document_page() == text::kUtf8;
  const bool has_letters = font.kind == FontKind::kOrdinary || font.kind == FontKind::kDoubleByte;
  // Counts down for ReadPiece: after 0xE2, which begins a three-byte character, two bytes are
  // still to come.
  utf8_bytes_left_ = is_utf8 && BYTE(c) >= 0xC0 ? text::Utf8More(BYTE(c)) : std::max(utf8_bytes_left_ - 1, 0);
  // Comes before the replacements, or 0x99 in E2 80 99, an apostrophe, would become "(tm)".
  if (is_utf8 && has_letters && BYTE(c) >= 0x80) return Append(font.code_page, itself);
  const std::string_view replacement = Replacement(font, BYTE(c));
  if (!replacement.empty()) return Append(font.code_page, replacement);
  after_lead_byte_ = font.kind == FontKind::kDoubleByte && IsLeadByte(font.code_page, BYTE(c));
  Append(font.code_page, itself);
}

void CRtfTextStream::ShowCharacter(char32_t character) {
  char utf8[4];
  if (IsShown()) Append(text::kUtf8, {utf8, text::PutUtf8(character, utf8)});
}

void CRtfTextStream::Append(DWORD code_page, std::string_view text) {
  // The old run must be converted while run_page_ still names its page.
  if (code_page != run_page_) ConvertRun();
  run_page_ = code_page;
  run_ += text;
}

void CRtfTextStream::ConvertRun() {
  // A font may name another page although the bytes are UTF-8, so the run itself is looked at.
  if (reader_.IsUtf8(run_)) run_page_ = text::kUtf8;
  const DWORD family = FamilyOf(code_page_);
  // Family 0 is left out, as two pages without a family are not related.
  if (run_page_ == code_page_ || (family != 0 && FamilyOf(run_page_) == family)) {
    text_ += run_;
  } else if (!run_.empty()) {
    const std::u16string characters = text::Decode(run_page_, run_).value_or(u"");
    const std::optional<std::string> converted = text::Encode(code_page_, characters);
    // ReadPiece may have recorded a failure just before, and S_FALSE must not hide it.
    if (!converted && SUCCEEDED(status_)) status_ = S_FALSE;
    // Converting back reveals losses: a Cyrillic letter becomes "?" in 1252 and does not return as
    // itself.
    if (converted && text::Decode(code_page_, *converted) != characters) lacks_characters_ = true;
    text_ += converted ? *converted : text::ToAnsi(characters);
  }
  run_.clear();
}

}  // namespace tnefsplit
