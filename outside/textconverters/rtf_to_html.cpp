#include "outside/textconverters/rtf_to_html.h"

#include <charconv>
#include <unordered_map>
#include <vector>

#include "outside/textconverters/rtf_reader.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace textconverters {
namespace {

constexpr size_t kMostGroups = 10'000;  // open at a time
constexpr size_t kPiece = 64 * 1024;
constexpr char16_t kDamaged = 0xFFFD;

enum class Action {
  kCharacter,
  kHoldsHtml,
  kRtfOnly,
  kMarkup,
  kFontTable,
  kDrop,
  kFont,
  kCharset,
  kCodePage,
  kDocumentPage,
  kDefaultFont,
  kPlain,
  kUnicode,
  kSubstitutes,
  kSkipBytes,
};
struct Word {
  Action action;
  char16_t character = 0;
};

const std::unordered_map<std::string_view, Word> kWords = {
    {"par", {Action::kCharacter, '\n'}},
    {"line", {Action::kCharacter, '\n'}},
    {"\n", {Action::kCharacter, '\n'}},
    {"\r", {Action::kCharacter, '\n'}},
    {"tab", {Action::kCharacter, '\t'}},
    {"lquote", {Action::kCharacter, 0x2018}},
    {"rquote", {Action::kCharacter, 0x2019}},
    {"ldblquote", {Action::kCharacter, 0x201C}},
    {"rdblquote", {Action::kCharacter, 0x201D}},
    {"bullet", {Action::kCharacter, 0x2022}},
    {"endash", {Action::kCharacter, 0x2013}},
    {"emdash", {Action::kCharacter, 0x2014}},
    {"~", {Action::kCharacter, 0xA0}},
    {"_", {Action::kCharacter, 0xAD}},
    {"fromhtml", {Action::kHoldsHtml}},
    {"htmlrtf", {Action::kRtfOnly}},
    {"htmltag", {Action::kMarkup}},
    {"fonttbl", {Action::kFontTable}},
    {"colortbl", {Action::kDrop}},
    {"stylesheet", {Action::kDrop}},
    {"info", {Action::kDrop}},
    {"pict", {Action::kDrop}},
    {"f", {Action::kFont}},
    {"fcharset", {Action::kCharset}},
    {"cpg", {Action::kCodePage}},
    {"ansicpg", {Action::kDocumentPage}},
    {"deff", {Action::kDefaultFont}},
    {"plain", {Action::kPlain}},
    {"u", {Action::kUnicode}},
    {"uc", {Action::kSubstitutes}},
    {"bin", {Action::kSkipBytes}},
};

// 0 for a charset that leaves the page to the document.
DWORD PageOfCharset(int charset) {
  static const std::unordered_map<int, DWORD> kPages = {{0, 1252},   {2, 1252},   {77, 10000}, {128, 932},  {129, 949},
                                                        {134, 936},  {136, 950},  {161, 1253}, {162, 1254}, {163, 1258},
                                                        {177, 1255}, {178, 1256}, {186, 1257}, {204, 1251}, {222, 874},
                                                        {238, 1250}, {255, 437}};
  const auto page = kPages.find(charset);
  return page == kPages.end() ? 0 : page->second;
}

// What a group begins with from the one around it.
struct Group {
  enum Part : BYTE { kContent, kMarkup, kFonts, kDropped } part = kContent;
  bool is_rtf_only = false;  // between \htmlrtf and \htmlrtf0
  int font = 0;
  int substitutes = 1;  // that follow each \u
};

class HtmlRecovery {
 public:
  HtmlRecovery(IStream* rtf, IStream* html) : reader_(rtf), target_(html) {}

  void Run() {
    for (RtfReader::Token token; token = reader_.Next(), token.kind != RtfReader::kEnd;) Take(token);
    if (!holds_html_) throw _com_error(E_FAIL);
    ConvertBytes();
    Flush();
  }

 private:
  void Take(const RtfReader::Token& token) {
    if (token.kind == RtfReader::kByte) return TakeByte(token.byte);
    ConvertBytes();
    substitutes_left_ = 0;
    if (token.kind == RtfReader::kOpen)
      Open();
    else if (token.kind == RtfReader::kClose)
      Close();
    else
      Act(token);
  }

  void Open() {
    // The announcement stands in front of all groups and all text.
    if (!outer_.empty() && !holds_html_) throw _com_error(E_FAIL);
    if (outer_.size() == kMostGroups) throw _com_error(E_FAIL);
    outer_.push_back(group_);
  }

  void Close() {
    if (outer_.empty()) return;
    group_ = outer_.back();
    outer_.pop_back();
  }

  void Act(const RtfReader::Token& token) {
    // A star marks a group that a reader leaves out unless it knows the word that follows.
    const bool is_starred = std::exchange(after_star_, token.word == "*");
    const auto word = kWords.find(token.word);
    if (is_starred && (word == kWords.end() || word->second.action != Action::kMarkup)) {
      EnterPart(Group::kDropped);
    } else if (word != kWords.end()) {
      Act(word->second, token.parameter);
    }
  }

  void Act(Word word, std::optional<int> parameter) {
    const int number = parameter.value_or(0);
    switch (word.action) {
      case Action::kCharacter:
        return Put(word.character);
      case Action::kHoldsHtml:
        holds_html_ = holds_html_ || number == 1;
        return;
      case Action::kRtfOnly:
        group_.is_rtf_only = parameter != 0;
        return;
      case Action::kMarkup:
        return EnterPart(Group::kMarkup);
      case Action::kFontTable:
        return EnterPart(Group::kFonts);
      case Action::kDrop:
        return EnterPart(Group::kDropped);
      case Action::kFont:
        group_.font = number;
        return;
      case Action::kCharset:
        if (group_.part == Group::kFonts) pages_[group_.font] = PageOfCharset(number);
        return;
      case Action::kCodePage:
        if (group_.part == Group::kFonts) pages_[group_.font] = DWORD(number);
        return;
      case Action::kDocumentPage:
        document_page_ = DWORD(number);
        return;
      case Action::kDefaultFont:
        group_.font = default_font_ = number;
        return;
      case Action::kPlain:
        group_.font = default_font_;
        return;
      case Action::kUnicode:
        Put(char16_t(number));
        substitutes_left_ = group_.substitutes;
        return;
      case Action::kSubstitutes:
        group_.substitutes = number;
        return;
      case Action::kSkipBytes:
        return reader_.Skip(number);
    }
  }

  void EnterPart(Group::Part part) {
    if (group_.part != Group::kDropped) group_.part = part;
  }

  bool IsShown() const { return group_.part <= Group::kMarkup && !group_.is_rtf_only; }

  void TakeByte(char byte) {
    if (substitutes_left_ > 0) {
      --substitutes_left_;
    } else if (IsShown()) {
      // The second byte of a character may look like ASCII; a blank never is one.
      if (BYTE(byte) < 0x80 && (bytes_.empty() || byte == ' ')) {
        ConvertBytes();
        Put(char16_t(byte));
      } else {
        bytes_ += byte;
        if (bytes_.size() == kPiece) ConvertBytes();
      }
    }
  }

  DWORD CurrentPage() const {
    const auto page = pages_.find(group_.font);
    return page == pages_.end() || page->second == 0 ? document_page_ : page->second;
  }

  void ConvertBytes() {
    if (bytes_.empty()) return;
    std::optional<std::u16string> characters;
    if (document_page_ == text::kUtf8) characters = text::FromUtf8(bytes_);
    // A document may declare UTF-8 and still keep to the code pages of its fonts.
    if (!characters || characters->find(kDamaged) != characters->npos) characters = text::Decode(CurrentPage(), bytes_);
    if (!characters) characters = text::Decode(1252, bytes_);
    bytes_.clear();
    for (const char16_t unit : characters.value_or(u"")) Put(unit);
  }

  void Put(char16_t unit) {
    if (!IsShown()) return;
    if (!holds_html_) throw _com_error(E_FAIL);
    const char16_t high = std::exchange(high_, u'\0');
    if ((unit & 0xFC00) == 0xD800) {
      high_ = unit;  // half a character
    } else if ((unit & 0xFC00) != 0xDC00) {
      PutCharacter(unit);
    } else if (high) {
      PutCharacter(0x10000 + ((high & 0x3FFu) << 10 | (unit & 0x3FFu)));
    }
  }

  void PutCharacter(char32_t c) {
    const bool is_content = group_.part == Group::kContent;
    if (c == '\n')
      html_ += "\r\n";
    else if (c < ' ' && c != '\t')
      return;
    else if (c >= 0x7F || (is_content && (c == '<' || c == '>' || c == '&')))
      PutReference(c);
    else
      html_ += char(c);
    if (html_.size() >= kPiece) Flush();
  }

  void PutReference(char32_t c) {
    char digits[8];
    html_ += "&#";
    html_.append(digits, std::to_chars(digits, std::end(digits), std::uint32_t(c)).ptr);
    html_ += ';';
  }

  void Flush() {
    com::Check(com::WriteAll(target_, html_));
    html_.clear();
  }

  RtfReader reader_;
  IStream* const target_;

  bool holds_html_ = false;
  std::vector<Group> outer_;
  Group group_;
  bool after_star_ = false;
  std::unordered_map<int, DWORD> pages_;  // of the fonts
  DWORD document_page_ = 1252;
  int default_font_ = 0;

  int substitutes_left_ = 0;
  std::string bytes_;  // of characters outside ASCII, not decoded yet
  char16_t high_ = 0;
  std::string html_;
};

}  // namespace

void RtfToHtml(IStream* rtf, IStream* html) {
  HtmlRecovery(rtf, html).Run();
}

}  // namespace textconverters
