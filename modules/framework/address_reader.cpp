#include "modules/framework/address_reader.h"

#include <algorithm>

#include "modules/framework/text.h"
#include "platform/text/compare.h"

namespace framework {
namespace {

bool IsAtomCharacter(char16_t c) {
  constexpr std::u16string_view kSpecial = u"!#$%&'*+-/=?^_`{|}~";
  return text::IsLetter(c) || text::IsDigit(c) || kSpecial.find(c) != kSpecial.npos;
}

// A local part in its shortest form.
std::u16string QuotedIfNeeded(std::u16string_view local) {
  const bool are_dots_inside = !local.starts_with(u'.') && !local.ends_with(u'.') && local.find(u"..") == local.npos;
  const auto is_plain = [](char16_t c) { return c == u'.' || IsAtomCharacter(c); };
  if (!local.empty() && are_dots_inside && std::ranges::all_of(local, is_plain)) return std::u16string(local);
  std::u16string quoted = u"\"";
  for (const char16_t c : local) {
    if (c == u'"' || c == u'\\') quoted += u'\\';
    quoted += c;
  }
  return quoted + u'"';
}

struct Token {
  enum Kind { kCharacter, kComment, kQuoted, kUnclosedQuote } kind;
  std::u16string_view text;  // of a quoted text without its quotes

  bool Is(char16_t character) const { return kind == kCharacter && text[0] == character; }
};

// Cuts a text into comments, quoted texts and single characters.
class Tokens {
 public:
  explicit Tokens(std::u16string_view text) : rest_(text) {}
  bool empty() const { return rest_.empty(); }

  Token Next() {
    if (rest_[0] == u'"') {
      const size_t size = EnclosedSize(u'"');
      return size ? Token{Token::kQuoted, Cut(size).substr(1, size - 2)}
                  : Token{Token::kUnclosedQuote, Cut(rest_.size())};
    }
    if (rest_[0] == u'(' && has_comments_) {
      if (const size_t size = EnclosedSize(u')')) return {Token::kComment, Cut(size)};
      has_comments_ = false;  // it belongs to a name, which may have come as an encoded word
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
  bool has_comments_ = true;
};

// Reads one address, token by token. What stands in front of an opening bracket was a name, and may be anything.
class AddressReader {
 public:
  void Take(const Token& token) {
    if (is_over_) return;
    switch (token.kind) {
      case Token::kCharacter:
        return TakeCharacter(token.text[0]);
      case Token::kComment:
        follows_gap_ = true;
        return;
      case Token::kQuoted:
        return TakeQuoted(token.text);
      case Token::kUnclosedQuote:
        return Refuse();
    }
  }

  // The address in what was taken until now, or "" when that holds none.
  std::u16string Address() const {
    if (is_spoilt_ || at_ == text_.npos) return {};
    return has_quotes_ ? QuotedIfNeeded(text_.substr(0, at_)) + text_.substr(at_) : text_;
  }

 private:
  void TakeCharacter(char16_t c) {
    if (c == u'<' && !is_in_brackets_) {
      *this = AddressReader();
      is_in_brackets_ = true;
    } else if (c == u'>' && is_in_brackets_) {
      is_spoilt_ |= follows_blank_;
      is_over_ = true;
    } else if (c == u'<' || c == u'>') {
      Refuse();
    } else if (c == u' ' || c == u'\t') {
      follows_blank_ = is_in_brackets_ || !text_.empty();
    } else if (c == u'@' || c == u'.') {
      TakeSeparator(c);
    } else {
      is_spoilt_ |= !IsAtomCharacter(c) || follows_blank_ || (follows_gap_ && is_in_word_);
      text_ += c;
      is_in_word_ = true;
      follows_gap_ = follows_dot_ = false;
    }
  }

  void TakeSeparator(char16_t c) {
    is_spoilt_ |= follows_blank_ || (c == u'.' && follows_dot_ && is_in_brackets_);
    if (c == u'@') at_ = std::min(at_, text_.size());
    text_ += c;
    follows_dot_ |= c == u'.';
    is_in_word_ = false;
  }

  void TakeQuoted(std::u16string_view quoted) {
    is_spoilt_ |= follows_blank_ || is_in_word_ || at_ != text_.npos;
    for (size_t i = 0; i < quoted.size(); ++i) {
      if (quoted[i] == u'\\') ++i;
      is_spoilt_ |= quoted[i] < u' ' || quoted[i] > u'~';
      text_ += quoted[i];
    }
    has_quotes_ = is_in_word_ = follows_gap_ = true;
    follows_dot_ = false;
  }

  void Refuse() { is_spoilt_ = is_over_ = true; }

  std::u16string text_;               // since the opening bracket, without comments and quotes
  size_t at_ = std::u16string::npos;  // where the local part ends
  bool is_in_brackets_ = false;
  bool is_over_ = false;    // what follows counts no more
  bool is_spoilt_ = false;  // `text_` is no address
  bool has_quotes_ = false;
  bool is_in_word_ = false;   // no dot and no at sign came since the last word
  bool follows_gap_ = false;  // a comment or a closing quote, behind which the same word cannot go on
  bool follows_blank_ = false;
  bool follows_dot_ = false;
};

}  // namespace

std::u16string ExtractInfoFunction(std::u16string_view text) {
  AddressReader reader;
  for (Tokens tokens(text); !tokens.empty();) reader.Take(tokens.Next());
  const std::u16string address = reader.Address();
  DebugPrint(u"ExtractInfoFunction: %s", address);
  return address;
}

void AddAddresses(std::u16string_view field, std::set<std::u16string>* addresses) {
  AddressReader reader;
  const auto end_piece = [&] {
    std::u16string address = reader.Address();
    if (address.empty()) return;
    addresses->insert(std::move(address));
    reader = {};
  };
  for (Tokens tokens(field); !tokens.empty();) {
    const Token token = tokens.Next();
    if (token.Is(u',')) {
      end_piece();
    } else {
      reader.Take(token);
    }
  }
  end_piece();
}

}  // namespace framework
