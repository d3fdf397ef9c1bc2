#include "contentservers/tnefsplit/rtf_text.h"

#include "platform/com/error.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace tnefsplit {

namespace {

constexpr int kMostGroups = 10'000;  // open at a time
constexpr size_t kLongestWord = 33;
constexpr size_t kLongestNumber = 15;
constexpr size_t kPiece = 16 * 1024;

enum class Action {
  kCharacter,
  kSelectFont,
  kCharset,
  kDefaultFont,
  kPlain,
  kFontTable,
  kField,
  kDocumentPage,
  kUnicode,
  kSubstitutes,
  kSkipBytes,
  kHide,
  kNothing,
};
struct Word {
  Action action;
  char character = 0;
};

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
    {"f", {Action::kSelectFont}},
    {"fcharset", {Action::kCharset}},
    {"deff", {Action::kDefaultFont}},
    {"plain", {Action::kPlain}},
    {"fonttbl", {Action::kFontTable}},
    {"fldinst", {Action::kField}},
    {"ansicpg", {Action::kDocumentPage}},
    {"u", {Action::kUnicode}},
    {"uc", {Action::kSubstitutes}},
    {"bin", {Action::kSkipBytes}},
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

// Letters behind F count on.
std::optional<int> DigitOf(int c) {
  if (text::IsDigit(c)) return c - '0';
  if (text::IsLetter(c)) return text::ToLowerAscii(c) - 'a' + 10;
  return std::nullopt;
}

}  // namespace

HRESULT CRtfTextStream::Open(IStream* compressed, IStream** text, DWORD code_page) {
  if (!compressed || !text) return E_INVALIDARG;
  *text = nullptr;
  com::Ptr<CRtfTextStream> stream;
  const HRESULT result = Open(compressed, &stream, code_page);
  return FAILED(result) ? result : com::Give(stream.get(), text);
}

HRESULT CRtfTextStream::Open(IStream* compressed, com::Ptr<CRtfTextStream>* text, DWORD code_page) {
  return com::Guard([&] {
    *text = com::Make<CRtfTextStream>(code_page ? code_page : text::AnsiCodePage());
    return (*text)->decoder_.Open(compressed);
  });
}

CRtfTextStream::CRtfTextStream(DWORD code_page)
    : code_page_(code_page), unknown_page_(IsUnicode(code_page) ? 1252 : code_page), fonts_(code_page) {}

HRESULT CRtfTextStream::Read(void* data, ULONG size, ULONG* read) {
  if (!read || (!data && size > 0)) return STG_E_INVALIDPOINTER;
  *read = 0;
  return com::Guard([&] {
    while (*read < size) {
      if (text_position_ == text_.size()) {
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

// Pieces end by the text alone, so their borders do not depend on how much a caller reads at a time.
void CRtfTextStream::ReadPiece() {
  text_.clear();
  text_position_ = 0;
  while (!ended_ && (run_.size() + text_.size() < kPiece || after_lead_byte_ || utf8_bytes_left_ > 0)) ReadToken();
  ConvertRun();
}

int CRtfTextStream::Peek() {
  if (rtf_position_ == rtf_size_) {
    ULONG read = 0;
    const HRESULT result = decoder_.Read(rtf_.data(), ULONG(rtf_.size()), &read);
    rtf_position_ = 0;
    rtf_size_ = read;
    if (read == 0) {
      if (FAILED(result)) Fail(result);
      return kEnd;
    }
  }
  return BYTE(rtf_[rtf_position_]);
}

int CRtfTextStream::Take() {
  const int c = Peek();
  if (c != kEnd) ++rtf_position_;
  return c;
}

void CRtfTextStream::ReadToken() {
  const int c = Take();
  if (c == kEnd)
    FinishDocument();
  else if (c == '{')
    OpenGroup();
  else if (c == '}')
    CloseGroup();
  else if (c == '\\')
    ReadEscape();
  else if (c != '\r' && c != '\n')
    TakeCharacter(char(c));
}

void CRtfTextStream::ReadEscape() {
  if (text::IsLetter(Peek())) return ReadControlWord(false);
  const int c = Take();
  if (c == '\'') return ReadHexadecimal();
  if (c == '~') return TakeCharacter(' ');
  if (c != '*') return c == kEnd ? void() : TakeCharacter(char(c));
  if (Take() != '\\' || !text::IsLetter(Peek())) return Fail(MAPI_E_CORRUPT_DATA);
  ReadControlWord(true);
}

void CRtfTextStream::ReadHexadecimal() {
  const std::optional<int> high = DigitOf(Take());
  const std::optional<int> low = high ? DigitOf(Take()) : std::nullopt;
  if (low) TakeCharacter(char(*high * 16 + *low));
}

void CRtfTextStream::ReadControlWord(bool is_starred) {
  char word[kLongestWord];
  size_t length = 0;
  while (length < kLongestWord && text::IsLetter(Peek())) word[length++] = char(Take());
  const bool has_dash = Peek() == '-';
  if (has_dash) Take();
  const bool is_negative = has_dash && text::IsDigit(Peek());
  const LONGLONG parameter = ReadParameter();
  const bool is_text = has_dash && !is_negative;
  if (!is_text && Peek() == ' ') Take();
  Act({word, length}, is_negative ? -parameter : parameter, is_starred);
  if (is_text) TakeCharacter('-');
}

LONGLONG CRtfTextStream::ReadParameter() {
  LONGLONG number = 0;
  for (size_t digits = 0; text::IsDigit(Peek()); ++digits) {
    const int digit = Take() - '0';
    if (digits < kLongestNumber) number = number * 10 + digit;
  }
  return number;
}

void CRtfTextStream::Act(std::string_view name, LONGLONG parameter, bool is_starred) {
  instruction_.reset();
  substitutes_left_ = 0;
  const auto found = kWords.find(name);
  const Word word = found != kWords.end() ? found->second : Word{is_starred ? Action::kHide : Action::kNothing};
  switch (word.action) {
    case Action::kCharacter:
      return TakeCharacter(word.character);
    case Action::kSelectFont:
      if (in_font_table_)
        fonts_.StartEntry(parameter);
      else
        group_.font = fonts_.Find(parameter);
      return;
    case Action::kCharset:
      if (in_font_table_) fonts_.SetCharset(parameter);
      return;
    case Action::kDefaultFont:
      default_font_ = parameter;
      return;
    case Action::kPlain:
      group_.font = fonts_.Find(default_font_);
      return;
    case Action::kFontTable:
      in_font_table_ = true;
      return HideGroup();
    case Action::kField:
      if (!IsHidden()) instruction_.emplace();
      return HideGroup();
    case Action::kDocumentPage:
      is_utf8_ = parameter == text::kUtf8;
      return;
    case Action::kUnicode:
      TakeUnicode(char16_t(parameter));
      substitutes_left_ = group_.substitutes;
      return;
    case Action::kSubstitutes:
      group_.substitutes = parameter;
      return;
    case Action::kSkipBytes:
      while (parameter-- > 0 && Take() != kEnd) {
      }
      return;
    case Action::kHide:
      return HideGroup();
    case Action::kNothing:
      return;
  }
}

void CRtfTextStream::OpenGroup() {
  instruction_.reset();
  substitutes_left_ = 0;
  if (!IsHidden()) outer_groups_.push_back(group_);
  if (++depth_ > kMostGroups) Fail(MAPI_E_CORRUPT_DATA);
}

void CRtfTextStream::CloseGroup() {
  instruction_.reset();
  substitutes_left_ = 0;
  if (--depth_ <= 0) return FinishDocument();
  if (IsHidden()) {
    if (depth_ != *hidden_above_) return;
    hidden_above_.reset();
    if (in_font_table_) fonts_.FinishEntry();
    in_font_table_ = false;
  }
  group_ = outer_groups_.back();
  outer_groups_.pop_back();
}

void CRtfTextStream::HideGroup() {
  if (!IsHidden()) hidden_above_ = depth_ - 1;
}

// The checksum counts what lies behind the outermost group, too.
void CRtfTextStream::FinishDocument() {
  while (Peek() != kEnd) rtf_position_ = rtf_size_;
  if (decoder_.is_stored() && decoder_.checksum() != 0) Fail(MAPI_E_CORRUPT_DATA);
  ended_ = true;
}

void CRtfTextStream::Fail(HRESULT error) {
  if (SUCCEEDED(status_)) status_ = error == E_ABORT ? MAPI_E_CORRUPT_DATA : error;
  ended_ = true;
}

void CRtfTextStream::TakeCharacter(char c) {
  if (substitutes_left_ > 0)
    --substitutes_left_;
  else if (instruction_)
    TakeInstruction(c);
  else if (in_font_table_)
    fonts_.AddToName(c);
  else if (depth_ > 0 && !IsHidden())
    Show(c);
}

void CRtfTextStream::TakeUnicode(char16_t unit) {
  const char16_t high = std::exchange(high_, u'\0');
  if (depth_ == 0 || IsHidden()) return;
  if ((unit & 0xFC00) == 0xD800) {
    high_ = unit;
  } else if ((unit & 0xFC00) != 0xDC00) {
    Append(text::kUtf8, text::ToUtf8({&unit, 1}));
  } else if (high) {
    const char16_t character[] = {high, unit};
    Append(text::kUtf8, text::ToUtf8({character, 2}));
  }
}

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
    if (word.size() > 3 || !std::ranges::all_of(word, text::IsDigit<char>)) return instruction_.reset();
    field.character = BYTE(std::stoi(word));
  }
  if (place == 3) {
    Append(unknown_page_, Replacement({0, KindOfFontName(word)}, field.character));
    instruction_.reset();
  }
}

void CRtfTextStream::Show(char c) {
  Font font = group_.font;
  if (font.code_page == 0) font.code_page = unknown_page_;
  const std::string_view itself(&c, 1);
  if (std::exchange(after_lead_byte_, false)) return Append(font.code_page, itself);
  if (c == '\r') return Append(font.code_page, "\r\n");
  const bool has_letters = font.kind == FontKind::kOrdinary || font.kind == FontKind::kDoubleByte;
  utf8_bytes_left_ = is_utf8_ && BYTE(c) >= 0xC0 ? text::Utf8More(BYTE(c)) : std::max(utf8_bytes_left_ - 1, 0);
  if (is_utf8_ && has_letters && BYTE(c) >= 0x80) return Append(font.code_page, itself);
  const std::string_view replacement = Replacement(font, BYTE(c));
  if (!replacement.empty()) return Append(font.code_page, replacement);
  after_lead_byte_ = font.kind == FontKind::kDoubleByte && IsLeadByte(font.code_page, BYTE(c));
  Append(font.code_page, itself);
}

void CRtfTextStream::Append(DWORD code_page, std::string_view text) {
  if (code_page != run_page_) ConvertRun();
  run_page_ = code_page;
  run_ += text;
}

void CRtfTextStream::ConvertRun() {
  constexpr char16_t kDamaged = 0xFFFD;
  // A document may declare UTF-8 and still keep to the code pages of its fonts.
  if (is_utf8_ && text::FromUtf8(run_).find(kDamaged) == std::u16string::npos) run_page_ = text::kUtf8;
  const DWORD family = FamilyOf(code_page_);
  if (run_page_ == code_page_ || (family != 0 && FamilyOf(run_page_) == family)) {
    text_ += run_;
  } else if (!run_.empty()) {
    const std::u16string characters = text::Decode(run_page_, run_).value_or(u"");
    const std::optional<std::string> converted = text::Encode(code_page_, characters);
    if (!converted && SUCCEEDED(status_)) status_ = S_FALSE;
    if (converted && text::Decode(code_page_, *converted) != characters) lacks_characters_ = true;
    text_ += converted ? *converted : text::ToAnsi(characters);
  }
  run_.clear();
}

}  // namespace tnefsplit
