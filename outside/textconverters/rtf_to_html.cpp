/*
 * Recovers the HTML that an RTF document carries. Run pulls tokens from the reader; Take collects
 * bytes until they can be decoded and sends all else to the group stack, the word table or Put.
 * The current group decides whether something is content, markup or dropped. Put is the way to the
 * output, which leaves in pieces as plain ASCII. The word \fromhtml1 has to come before any shown
 * character, so a refusal happens before the first write.
 */
#include "outside/textconverters/rtf_to_html.h"

#include <charconv>
#include <unordered_map>
#include <vector>

#include "outside/rtfreader/rtf_reader.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"

namespace textconverters {
namespace {

constexpr size_t kPiece = 64 * 1024;

enum class Action { kCharacter, kHoldsHtml, kRtfOnly, kMarkup, kDrop };
struct Word {
  Action action;
  char16_t character = 0;
};

// A word that is not listed has no effect, unless it is starred and so drops its group. A
// backslash before a line end arrives here as the word "\n" or "\r" and counts as \par.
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
    {"colortbl", {Action::kDrop}},
    {"stylesheet", {Action::kDrop}},
    {"info", {Action::kDrop}},
    {"pict", {Action::kDrop}},
};

// What a group begins with from the one around it.
struct Group {
  enum Part : BYTE { kContent, kMarkup, kDropped } part = kContent;
  bool is_rtf_only = false;  // between \htmlrtf and \htmlrtf0
};

class HtmlRecovery {
 public:
  HtmlRecovery(IStream* rtf, IStream* html)
      : reader_([rtf](char* data, size_t size) {
          ULONG read = 0;
          com::Check(rtf->Read(data, ULONG(size), &read));
          return size_t(read);
        }),
        target_(html) {}

  void Run() {
    for (rtf::Token token; token = reader_.Next(), token.kind != rtf::Token::kEnd;) Take(token);
    // Catches documents without any shown text, such as an empty one. Others without the
    // announcement have already failed in Put or Open.
    if (!holds_html_) throw _com_error(E_FAIL);
    ConvertBytes();
    Flush();
  }

 private:
  // Anything but a byte ends the run of bytes. The run is converted before the token takes effect,
  // because Put judges it by the group it stood in.
  void Take(const rtf::Token& token) {
    if (token.kind == rtf::Token::kByte) return TakeByte(token.byte);
    ConvertBytes();
    if (token.kind == rtf::Token::kOpen)
      Open();
    else if (token.kind == rtf::Token::kClose)
      Close();
    else if (token.kind == rtf::Token::kCharacter)
      Put(token.character);
    else
      Act(token);
  }

  void Open() {
    // The announcement stands in front of all groups and all text.
    if (!outer_.empty() && !holds_html_) throw _com_error(E_FAIL);
    // The new group goes on with the state of the one around it, and Close brings the old state
    // back.
    outer_.push_back(group_);
  }

  void Close() {
    // A surplus closing brace is ignored.
    if (outer_.empty()) return;
    group_ = outer_.back();
    outer_.pop_back();
  }

  void Act(const rtf::Token& token) {
    const auto word = kWords.find(token.word);
    const bool is_known = word != kWords.end();
    // A starred word marks a group that may be skipped when it is not understood. So
    // {\*\mhtmltag84 ...} and {\*\generator ...} vanish whole, while {\*\htmltag84 ...} is kept.
    if (token.is_starred && !(is_known && word->second.action == Action::kMarkup)) return EnterPart(Group::kDropped);
    if (!is_known) return;
    switch (word->second.action) {
      case Action::kCharacter:
        return Put(word->second.character);
      case Action::kHoldsHtml:
        // Once set it stays set, whatever a later \fromhtml says.
        holds_html_ = holds_html_ || token.parameter == 1;
        return;
      case Action::kRtfOnly:
        // A missing parameter is not equal to 0, so plain \htmlrtf begins the hidden part and
        // \htmlrtf0 ends it.
        group_.is_rtf_only = token.parameter != 0;
        return;
      case Action::kMarkup:
        return EnterPart(Group::kMarkup);
      case Action::kDrop:
        return EnterPart(Group::kDropped);
    }
  }

  // Dropped is final within a group: an \htmltag inside a dropped one must not bring its content
  // back.
  void EnterPart(Group::Part part) {
    if (group_.part != Group::kDropped) group_.part = part;
  }

  bool IsShown() const { return group_.part != Group::kDropped && !group_.is_rtf_only; }

  void TakeByte(char byte) {
    if (!IsShown()) return;
    // The second byte of a character may look like ASCII; a blank never is one.
    if (BYTE(byte) < 0x80 && (bytes_.empty() || byte == ' ')) {
      ConvertBytes();
      Put(char16_t(byte));
    } else {
      // Once a run has begun, ASCII joins it too. For \'83\'5c the 83 opens the run and the 5C, a
      // backslash by itself, is added, so both are decoded as one character.
      bytes_ += byte;
      bytes_page_ = reader_.font().code_page;
      if (bytes_.size() == kPiece) ConvertBytes();
    }
  }

  void ConvertBytes() {
    if (bytes_.empty()) return;
    // UTF-8 goes first, then the code page of the font, and the document's page where the font has
    // none (0).
    const DWORD page = reader_.IsUtf8(bytes_) ? text::kUtf8 : bytes_page_ ? bytes_page_ : reader_.document_page();
    std::optional<std::u16string> characters = text::Decode(page, bytes_);
    // A run that its own page cannot decode is read as Windows-1252 rather than lost.
    if (!characters) characters = text::Decode(1252, bytes_);
    bytes_.clear();
    const char16_t* at = characters->data();
    for (const char16_t* const end = at + characters->size(); at < end;) Put(text::TakeUtf16(at, end));
  }

  void Put(char32_t c) {
    // Comes before the check for the announcement, so text in a dropped group is no reason to
    // refuse a document.
    if (!IsShown()) return;
    if (!holds_html_) throw _com_error(E_FAIL);
    // In markup, <, > and & are the tags themselves and pass unchanged. In content they are text:
    // "1 < 2" becomes "1 &#60; 2".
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
    // The highest code point, 1114111, has seven digits, so eight places are enough.
    char digits[8];
    html_ += "&#";
    html_.append(digits, std::to_chars(digits, std::end(digits), std::uint32_t(c)).ptr);
    html_ += ';';
  }

  void Flush() {
    com::Check(com::WriteAll(target_, html_));
    html_.clear();
  }

  rtf::Reader reader_;
  IStream* const target_;

  bool holds_html_ = false;
  std::vector<Group> outer_;
  Group group_;
  std::string bytes_;  // of characters outside ASCII, not decoded yet
  DWORD bytes_page_ = 0;
  std::string html_;
};

}  // namespace

void RtfToHtml(IStream* rtf, IStream* html) {
  HtmlRecovery(rtf, html).Run();
}

}  // namespace textconverters
