#include "platform/text/mail_address.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "platform/text/atom.h"
#include "platform/text/compare.h"

namespace text {
namespace {

struct Token {
  enum Kind { kCharacter, kComment, kQuoted } kind;
  std::u16string_view text;  // of a quoted text without its quotes
};

// Cuts a text into comments, quoted texts and single characters.
class Tokens {
 public:
  explicit Tokens(std::u16string_view text) : rest_(text) {}
  bool empty() const { return rest_.empty(); }

  // What nothing closes belongs to a name, which may have come as an encoded word.
  Token Next() {
    if (rest_[0] == u'"' && has_quotes_) {
      if (const size_t size = EnclosedSize(u'"')) return {Token::kQuoted, Cut(size).substr(1, size - 2)};
      has_quotes_ = false;
    } else if (rest_[0] == u'(' && has_comments_) {
      if (const size_t size = EnclosedSize(u')')) return {Token::kComment, Cut(size)};
      has_comments_ = false;
    }
    return {Token::kCharacter, Cut(1)};
  }

 private:
  // Of what the first character opens; 0 when nothing closes it.
  size_t EnclosedSize(char16_t closing) const {
    for (size_t i = 1, depth = 1; i < rest_.size(); ++i) {
      if (rest_[i] == u'\\') {
        ++i;
      } else if (rest_[i] == closing) {
        if (--depth == 0) return i + 1;
      } else if (rest_[i] == rest_[0]) {
        ++depth;
      }
    }
    return 0;
  }

  std::u16string_view Cut(size_t size) { return std::exchange(rest_, rest_.substr(size)).substr(0, size); }

  std::u16string_view rest_;
  bool has_quotes_ = true;
  bool has_comments_ = true;
};

// Reads one entry of a list, token by token. What stands in front of an opening bracket was a name, and may be
// anything.
class Entry {
 public:
  void Take(const Token& token) {
    if (is_over_) return;
    if (token.kind == Token::kCharacter) {
      TakeCharacter(token.text[0]);
    } else if (token.kind == Token::kQuoted) {
      TakeQuoted(token.text);
    } else {
      follows_gap_ = true;
    }
  }

  bool is_in_brackets() const { return is_in_brackets_; }

  // Whether the character ends the entry: a comma, the semicolon behind a group, or the colon behind its name. Within
  // brackets none does.
  bool EndsWith(const Token& token) const {
    if (token.kind != Token::kCharacter || (is_in_brackets_ && !is_over_)) return false;
    const char16_t c = token.text[0];
    return c == u',' || c == u';' || (c == u':' && at_ == text_.npos);
  }

  // What was taken until now: nobody's when it is no address.
  Address TheAddress() const {
    const bool is_whole = !is_spoilt_ && !is_in_literal_ && at_ != text_.npos && at_ > 0 && at_ + 1 < text_.size();
    if (!is_whole) return {};
    const std::u16string_view text = text_;
    return has_quotes_ ? Address(text.substr(0, at_), text.substr(at_ + 1)) : Address(text);
  }

 private:
  void TakeCharacter(char16_t c) {
    if (c == u'<' && !is_in_brackets_) {
      *this = Entry();
      is_in_brackets_ = true;
    } else if (c == u'>' && is_in_brackets_) {
      is_over_ = true;
    } else if (IsSpace(c)) {
      follows_gap_ = true;
    } else if (c == u'@' || c == u'.') {
      TakeSeparator(c);
    } else {
      TakeWordCharacter(c);
    }
  }

  void TakeSeparator(char16_t c) {
    is_spoilt_ |= c == u'.' && follows_dot_ && is_in_brackets_;
    if (c == u'@') at_ = std::min(at_, text_.size());
    text_ += c;
    follows_dot_ |= c == u'.';
    is_in_word_ = false;
  }

  // Of the address, or of a domain such as [192.0.2.1].
  void TakeWordCharacter(char16_t c) {
    const bool opens = c == u'[' && text_.ends_with(u'@'), closes = c == u']' && is_in_literal_;
    const bool fits = opens || closes || IsAtomCharacter(c) || (c == u':' && is_in_literal_);
    is_spoilt_ |= !fits || (follows_gap_ && is_in_word_);
    is_in_literal_ = opens || (is_in_literal_ && !closes);
    text_ += c;
    is_in_word_ = true;
    follows_gap_ = closes;
    follows_dot_ = false;
  }

  void TakeQuoted(std::u16string_view quoted) {
    is_spoilt_ |= is_in_word_ || at_ != text_.npos;
    for (size_t i = 0; i < quoted.size(); ++i) {
      if (quoted[i] == u'\\' && i + 1 < quoted.size()) ++i;
      is_spoilt_ |= quoted[i] != u' ' && !IsVisible(quoted[i]);
      text_ += quoted[i];
    }
    has_quotes_ = is_in_word_ = follows_gap_ = true;
    follows_dot_ = false;
  }

  std::u16string text_;               // since the opening bracket, without comments and quotes
  size_t at_ = std::u16string::npos;  // where the local part ends
  bool is_in_brackets_ = false;
  bool is_over_ = false;    // what follows counts no more
  bool is_spoilt_ = false;  // `text_` is no address
  bool has_quotes_ = false;
  bool is_in_word_ = false;  // no dot and no at sign came since the last word
  // A blank, a comment, or what closes a quoted text or a literal: the same word cannot go on.
  bool follows_gap_ = false;
  bool follows_dot_ = false;
  bool is_in_literal_ = false;
};

template <class Use>
void ForEachEntry(std::u16string_view list, Use use) {
  Entry entry;
  const auto end_entry = [&] {
    use(entry);
    entry = {};
  };
  for (Tokens tokens(list); !tokens.empty();) {
    const Token token = tokens.Next();
    entry.EndsWith(token) ? end_entry() : entry.Take(token);
  }
  end_entry();
}

struct Sender {
  Address address;
  bool is_alone = false;  // in brackets, or in a text without other entries
};

Sender FindSender(std::u16string_view from) {
  std::optional<Sender> in_brackets;
  std::vector<Sender> others;
  size_t entries = 0;
  ForEachEntry(from, [&](const Entry& entry) {
    Sender sender = {entry.TheAddress(), entry.is_in_brackets()};
    ++entries;
    if (entry.is_in_brackets() && !in_brackets)
      in_brackets = std::move(sender);
    else if (!sender.address.empty())
      others.push_back(std::move(sender));
  });
  if (in_brackets) return *in_brackets;
  if (others.size() != 1) return {};
  others[0].is_alone = entries == 1;
  return others[0];
}

}  // namespace

Address SenderIn(std::u16string_view from) {
  return FindSender(from).address;
}

Address OnlyAddressIn(std::u16string_view text) {
  const Sender sender = FindSender(text);
  return sender.is_alone ? sender.address : Address();
}

std::vector<Address> AddressesIn(std::u16string_view list) {
  std::vector<Address> addresses;
  ForEachEntry(list, [&](const Entry& entry) {
    if (Address address = entry.TheAddress(); !address.empty()) addresses.push_back(std::move(address));
  });
  return addresses;
}

}  // namespace text
