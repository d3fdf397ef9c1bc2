// What a mail server says to a command, and what that means for the mail.
#pragma once

#include <string>
#include <string_view>

namespace smtp {

struct Answer {
  enum Kind {
    kTaken,
    kRefused,
    kLater,
    kNone,     // it has said nothing more, or that it hangs up
    kAway,     // it can't be reached, or has not let us begin
    kStopped,  // by Stop, which says nothing about the mail
  };
  Kind kind;
  std::string text;               // what the server said, or why it said nothing; on one line
  bool is_for_recipient = false;  // it was said to his name, and not to the mail
  bool is_for_sender = false;     // it was said to his name, before anything else was known of the mail
  bool may_have_text = false;     // it has got the whole mail, and said nothing to that
};

// A reply of any number of lines, as one: "550-No such user" and "550 here" are "550 No such user here". A line behind
// a whole reply begins the next one.
class Reply {
 public:
  void Read(std::string_view piece);
  bool is_whole() const { return !text_.empty() && !goes_on_; }
  const std::string& text() const { return text_; }

 private:
  void AddLine(std::string_view line);

  std::string line_;  // that is not complete
  std::string text_;
  bool goes_on_ = false;
};

bool IsRefusal(std::string_view reply);  // for now, or for ever

// Whether it may take the same mail when it has fewer: it says 421 or 432, or lets nobody begin.
bool HasEnough(const Answer& answer);

// By the reply to MAIL, RCPT, DATA or a mail's text.
Answer AnswerIn(const std::string& reply);

// The "5.1.1" in "550 5.1.1 No such user"; empty without one.
std::string_view StatusIn(std::string_view reply);

// Whether nobody has the recipient's address. Other refusals may concern the sender, or this moment.
bool IsAboutName(const Answer& refusal);

}  // namespace smtp
