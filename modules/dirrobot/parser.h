// The language of command mail: commands with semicolons between them, read in one pass.
//
//   PASSWORD: secret; ADDBLIST: <*@example.net>; ADDSUBJECT: casino, "cheap pills"; ADDASSPAM any text
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace dirrobot {

constexpr char16_t kAddBlist[] = u"ADDBLIST";
constexpr char16_t kAddWlist[] = u"ADDWLIST";
constexpr char16_t kAddBody[] = u"ADDBODY";
constexpr char16_t kAddSubject[] = u"ADDSUBJECT";
constexpr char16_t kAddAsSpam[] = u"ADDASSPAM";
constexpr char16_t kAddAsGoodMail[] = u"ADDASGOODMAIL";
constexpr char16_t kPassword[] = u"PASSWORD";

bool BeginsWithCommand(std::u16string_view text);

enum class Training { kNone, kSpam, kGoodMail };

struct Commands {
  std::vector<std::u16string> blocked;  // an address for each ADDBLIST
  std::vector<std::u16string> allowed;
  std::vector<std::u16string> body_words;
  std::vector<std::u16string> subject_words;
  std::u16string password;
  Training training = Training::kNone;
};

struct SyntaxError {
  const char16_t* key;       // of its text in the string table; "" for a missing value, which has none
  std::u16string_view word;  // an unknown command, where it stands in the text
  int line;                  // where reading stopped, from 1
  int column;
};

class CCmdParser {
 public:
  // The text ends at its first zero, or behind a command for training.
  bool Parse(std::u16string_view text);

  const Commands& commands() const { return commands_; }
  const SyntaxError& error() const { return error_; }  // after a failure

 private:
  bool ParseCommand();
  bool ParseColon();
  bool ParseAddress(std::vector<std::u16string>* addresses);
  bool ParseKeywords(std::vector<std::u16string>* words);
  bool ParseValue(std::u16string* value);
  std::u16string ParseEmail();  // empty for an invalid one
  std::u16string ParseEmailInAngles();
  bool SkipLink();
  std::u16string_view ReadLocalPart();
  std::u16string_view ReadDomainWord();

  std::u16string_view ReadWhile(bool (*belongs)(char16_t));
  void SkipSpaces();
  bool Take(char16_t c);
  char16_t Current() const { return at_ < text_.size() ? text_[at_] : u'\0'; }
  bool Fail(const char16_t* key, std::u16string_view word = {});
  bool FailInLineOfWord(const char16_t* key, std::u16string_view word = {});

  std::u16string_view text_;
  size_t at_ = 0;
  Commands commands_;
  SyntaxError error_ = {};
};

}  // namespace dirrobot
