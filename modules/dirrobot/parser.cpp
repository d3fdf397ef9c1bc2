/*
 * Reads the text of a command mail from left to right with one cursor, at_, and gathers what it
 * asks for in commands_. Parse loops over the commands, ParseCommand picks the reader for each
 * argument, and the small readers at the bottom move the cursor. A false result runs up through
 * the callers and ends the parse, with error_ saying what was wrong and where. commands_ may be
 * partly filled by then, so it is to be used only after Parse has returned true.
 */
#include "modules/dirrobot/parser.h"

#include "modules/dirrobot/characters.h"
#include "modules/dirrobot/extract_email.h"
#include "modules/keywordcheck/stored_list.h"
#include "platform/text/compare.h"

namespace dirrobot {
namespace {

// ParseCommand compares with these words one by one, so a new command belongs in both places.
// BeginsWithCommand, by which the password mask finds the end of a value, knows only this list.
constexpr std::u16string_view kCommands[] = {kAddBlist,  kAddWlist,      kAddBody, kAddSubject,
                                             kAddAsSpam, kAddAsGoodMail, kPassword};

constexpr std::u16string_view kLink = u"<mailto:";

bool IsInCommandWord(char16_t c) {
  return IsNameCharacter(c) || c == u'@' || c == u'<' || c == u'>';
}

bool IsInValue(char16_t c) {
  return !IsSpace(c) && !IsQuote(c) && c != u',' && c != u';' && c != u':';
}

}  // namespace

bool BeginsWithCommand(std::u16string_view text) {
  return std::ranges::any_of(kCommands, [&](std::u16string_view command) { return text.starts_with(command); });
}

bool CCmdParser::Parse(std::u16string_view text) {
  *this = {};
  // Only a view is kept, so the caller's text must outlive the parse and any use of the word in
  // error().
  text_ = text.substr(0, text.find(u'\0'));
  for (SkipSpaces(); Current(); SkipSpaces()) {
    if (!ParseCommand()) return false;
    // What follows a training command is free text: no semicolon is asked for, and nothing behind
    // it can be a syntax error.
    if (commands_.training != Training::kNone) return true;
    SkipSpaces();
    if (Current() && !Take(u';')) return Fail(u"ids_expectedeol");
  }
  return true;
}

bool CCmdParser::ParseCommand() {
  const std::u16string_view word = ReadWhile(IsInCommandWord);
  SkipSpaces();
  if (word.empty()) return Fail(u"ids_commandsyntax");
  if (word == kAddBlist) return ParseColon() && ParseAddress(&commands_.blocked);
  if (word == kAddWlist) return ParseColon() && ParseAddress(&commands_.allowed);
  if (word == kAddBody) return ParseColon() && ParseKeywords(&commands_.body_words);
  if (word == kAddSubject) return ParseColon() && ParseKeywords(&commands_.subject_words);
  if (word == kPassword) return ParseColon() && ParseValue(&commands_.password);
  if (word != kAddAsSpam && word != kAddAsGoodMail) return FailInLineOfWord(u"ids_unknowncommand", word);
  commands_.training = word == kAddAsSpam ? Training::kSpam : Training::kGoodMail;
  return true;
}

bool CCmdParser::ParseColon() {
  if (!Take(u':')) return Fail(u"ids_expectedcolon");
  SkipSpaces();
  return true;
}

bool CCmdParser::ParseAddress(std::vector<std::u16string>* addresses) {
  // An invalid address is pushed too, as an empty string. The error set here replaces the one that
  // ParseValue may have left on the way.
  addresses->push_back(ParseEmail());
  return !addresses->back().empty() || FailInLineOfWord(u"ids_invalidemail");
}

// French has a space within its quotes.
bool CCmdParser::ParseKeywords(std::vector<std::u16string>* words) {
  do {
    SkipSpaces();
    std::u16string word;
    if (!ParseValue(&word)) return false;
    while (!word.empty() && IsSpace(word.back())) word.pop_back();
    word.erase(0, size_t(std::ranges::find_if_not(word, IsSpace) - word.begin()));
    if (std::ssize(word) < keywords::kShortestWord) return FailInLineOfWord(u"ids_shortkeyword");
    words->push_back(std::move(word));
    SkipSpaces();
  } while (Take(u','));
  return true;
}

bool CCmdParser::ParseValue(std::u16string* value) {
  if (IsQuote(Current())) {
    ++at_;
    *value = ReadWhile([](char16_t c) { return !IsQuote(c); });
    if (!Current()) return Fail(u"ids_expectedquote");
    ++at_;
  } else {
    *value = ReadWhile(IsInValue);
    SkipSpaces();
  }
  return !value->empty() || Fail(u"");
}

std::u16string CCmdParser::ParseEmail() {
  if (Take(u'<')) return ParseEmailInAngles();
  const size_t start = at_;
  const bool is_quoted = IsQuote(Current());
  std::u16string value;
  if (!ParseValue(&value)) return {};
  const size_t link = is_quoted ? value.npos : value.find(kLink.substr(0, kLink.size() - 1));
  if (link != value.npos) {  // the value has ended in the middle of it
    value.resize(link);
    at_ = start + link;
  }
  if (!SkipLink()) return {};
  const std::vector<std::u16string> addresses = extractemail(value);
  return addresses.size() == 1 ? addresses.front() : u"";
}

// Text that was made of HTML may repeat an address as a link: eve@example.net<mailto:eve@example.net>
bool CCmdParser::SkipLink() {
  SkipSpaces();
  if (!text_.substr(at_).starts_with(kLink)) return true;
  ReadWhile([](char16_t c) { return c != u'>'; });
  return Take(u'>');
}

std::u16string CCmdParser::ParseEmailInAngles() {
  std::u16string_view local_part = ReadLocalPart();
  if (text::EqualNoCaseAscii(local_part, u"mailto")) {
    SkipSpaces();
    if (!Take(u':')) return {};
    local_part = ReadLocalPart();
  }
  if (local_part.empty() || !Take(u'@')) return {};
  const std::u16string_view domain = ReadDomainWord();
  if (domain.empty() || !SkipLink() || !Take(u'>')) return {};
  return std::u16string(local_part).append(u"@").append(domain);
}

std::u16string_view CCmdParser::ReadLocalPart() {
  SkipSpaces();
  return Take(u'*') ? u"*" : ReadDomainWord();
}

std::u16string_view CCmdParser::ReadDomainWord() {
  return Current() == u'.' ? u"" : ReadWhile(IsNameCharacter);
}

std::u16string_view CCmdParser::ReadWhile(bool (*belongs)(char16_t)) {
  const size_t start = at_;
  while (at_ < text_.size() && belongs(text_[at_])) ++at_;
  return text_.substr(start, at_ - start);
}

void CCmdParser::SkipSpaces() {
  ReadWhile(IsSpace);
}

bool CCmdParser::Take(char16_t c) {
  if (Current() != c) return false;
  ++at_;
  return true;
}

// The spaces behind the last word have been skipped, which may have led to a later line.
bool CCmdParser::FailInLineOfWord(const char16_t* key, std::u16string_view word) {
  size_t word_end = at_;
  while (word_end > 0 && IsSpace(text_[word_end - 1])) --word_end;
  at_ = std::min(at_, text_.find_first_of(u"\r\n", word_end));
  return Fail(key, word);
}

bool CCmdParser::Fail(const char16_t* key, std::u16string_view word) {
  const std::u16string_view read = text_.substr(0, at_);
  // Without a line feed rfind gives npos, and adding 1 wraps it to 0, the start of the text.
  const size_t line_start = read.rfind(u'\n') + 1;
  error_ = {key, word, 1 + int(std::ranges::count(read, u'\n')), 1 + int(at_ - line_start)};
  return false;
}

}  // namespace dirrobot
