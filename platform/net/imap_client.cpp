/*
 * Turns each mailbox operation into a tagged command. Execute sends it and ReadAnswers reads up to
 * the answer with its tag, while untagged answers go through ReadUntagged, which notes removals
 * and hands the rest to the request's listener. Callers number messages as they stood at Select;
 * expunged_ holds the removed ones and serves to find the server's present numbers. Trouble with
 * the connection is thrown as a ConnectionError, which OverConnection turns into an ImapError
 * after dropping the connection, while a refusal goes through Fail and keeps it. Connect comes
 * first, and Select before a message is named.
 */
#include "platform/net/imap_client.h"

#include <charconv>
#include <ranges>

#include "platform/net/imap_response.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace net {
namespace {

// No more is asked for: a mail beyond what a response may hold would end the connection, each time that it is fetched.
constexpr DWORD kMostOfFields = 4 << 20;
constexpr DWORD kMostOfSection = 64 << 20;
static_assert(kMostOfSection < ImapResponse::kLongestLiteral);

bool Is(std::string_view word, std::string_view expected) {
  return text::EqualNoCaseAscii(word, expected);
}

bool Holds(std::string_view line, std::string_view small_words) {
  return text::ToLowerAscii(line).find(small_words) != line.npos;
}

// The response's next atom, when it is this one.
bool TakeWord(ImapResponse& response, std::string_view word) {
  const std::string_view rest = response.Rest();
  return Is(rest.substr(0, rest.find(' ')), word) && !response.TakeAtom().empty();
}

std::optional<DWORD> TakeNumber(ImapResponse& response) {
  const std::string_view rest = response.Rest();
  DWORD number = 0;
  if (std::from_chars(rest.data(), rest.data() + rest.size(), number).ec != std::errc()) return std::nullopt;
  response.TakeAtom();
  return number;
}

// False for line breaks, NUL and bytes beyond ASCII, which Execute must send as a literal instead
// of in quotes. An empty value passes and goes as "".
bool IsPrintable(std::string_view value) {
  return std::ranges::all_of(value, [](char c) { return BYTE(c) >= 0x20 && BYTE(c) < 0x7F; });
}

std::string Escaped(std::string_view value) {
  std::string escaped;
  for (const char c : value) {
    if (c == '"' || c == '\\') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

template <class Event, class... T>
void Tell(const Event& event, const T&... values) {
  if (event) event(values...);
}

}  // namespace

void ImapClient::Fail(ImapError::Code code, const std::string& reason) {
  const ImapError error(code, WithoutPassword(reason));
  Tell(events_.error, error);
  throw error;
}

// A server may repeat a command that it has not understood.
std::string ImapClient::WithoutPassword(std::string line) const {
  // An empty form would be found at every position, and the loop below would not end.
  if (password_.empty()) return line;
  constexpr std::string_view kMask = "***";
  for (const std::string& form : {Escaped(password_), password_}) {
    // Goes on behind the mask; a password of * would otherwise be found again inside it, without
    // end.
    for (size_t at = 0; (at = line.find(form, at)) != line.npos; at += kMask.size())
      line.replace(at, form.size(), kMask);
  }
  return line;
}

template <class Talk>
auto ImapClient::OverConnection(Talk talk) {
  try {
    return talk();
  } catch (const ConnectionError& error) {
    // Dropped before Fail, so the error event already sees is_connected() false. An ImapError from
    // talk passes this handler by, and the connection stays.
    server_.reset();
    has_server_hung_up_ = error.kind() == ConnectionError::kClosed;
    Fail(error.kind() == ConnectionError::kStopped ? ImapError::kStopped : ImapError::kConnection, error.what());
  }
}

void ImapClient::Connect(const ImapAccount& account) {
  password_.clear();
  if (!OverConnection([&] { return Greet(account); })) return;
  Tell(events_.step, ImapStep::kLoggingIn);
  // While this is set, Execute shows the command without its strings and ReadAnswers masks the
  // server's lines.
  password_ = account.password;
  Execute({"LOGIN", {account.user, account.password}});
  password_.clear();
}

// Whether the server wants a login.
bool ImapClient::Greet(const ImapAccount& account) {
  Tell(events_.step, ImapStep::kResolving);
  if (account.server.empty()) throw ConnectionError(ConnectionError::kHostNotFound, "no server is named");
  // Checked before the cast to WORD, which would turn 65679 into 143.
  if (account.port < 1 || account.port > 0xFFFF)
    throw ConnectionError(ConnectionError::kRefused, "there is no such port");
  server_.emplace(account.server, WORD(account.port), patience_, [&] { Tell(events_.step, ImapStep::kConnecting); });
  server_->StartCountdown();
  if (account.use_tls) {
    Tell(events_.step, ImapStep::kStartingTls);
    server_->StartTls();
    Tell(events_.certificate, server_->Certificate());
  }
  Tell(events_.step, ImapStep::kGreeting);
  ImapResponse greeting(*server_);
  Tell(events_.trail, true, greeting.line());
  if (greeting.Take('*')) {
    if (TakeWord(greeting, "OK")) return true;
    if (TakeWord(greeting, "PREAUTH")) return false;
  }
  throw ConnectionError(ConnectionError::kClosed, "the server greets with: " + greeting.line());
}

// Nothing depends on the answer, so nobody waits for it.
void ImapClient::Disconnect() {
  if (!server_) return;
  const std::string line = text::Format("q%lu LOGOUT", ++commands_);
  Tell(events_.trail, false, line);
  try {
    server_->Write(line + "\r\n");
  } catch (const ConnectionError& error) {
    Tell(events_.error, ImapError(ImapError::kConnection, error.what()));
  }
  server_.reset();
}

void ImapClient::OutlastStop(std::chrono::milliseconds time) {
  if (server_) server_->OutlastStop(time);
}

// Gives the text of the server's OK.
std::string ImapClient::Execute(const Request& request) {
  if (!server_) Fail(ImapError::kConnection, "there is no connection");
  // A line break here would let the rest pass as a second command. In the strings it is allowed,
  // as they then go as literals.
  if (!IsPrintable(request.command)) Fail(ImapError::kRefused, "a command is one line");
  return OverConnection([&] {
    server_->StartCountdown();
    tag_ = text::Format("q%lu", ++commands_);
    std::string unsent = tag_ + ' ' + std::string(request.command), shown = unsent;
    for (const std::string_view value : request.strings) shown += " \"" + Escaped(value) + '"';
    Tell(events_.trail, false, password_.empty() ? shown : unsent);

    for (const std::string_view value : request.strings) {
      if (IsPrintable(value)) {
        unsent += " \"" + Escaped(value) + '"';
        continue;
      }
      // A value that quotes cannot hold is announced by its byte count. For the user ann and the
      // password pä, three bytes in UTF-8, the line is q1 LOGIN "ann" {3}. The server has to
      // answer + before the bytes go out, and they start the next line to send.
      server_->Write(text::Format("%s {%lu}\r\n", unsent, DWORD(value.size())));
      if (ReadAnswers(request)) throw ConnectionError(ConnectionError::kBroken, "the server accepts half a command");
      unsent = value;
    }
    server_->Write(unsent + "\r\n");
    if (std::optional<std::string> result = ReadAnswers(request)) return *result;
    throw ConnectionError(ConnectionError::kBroken, "the server wants more than the command has");
  });
}

// Up to the command's OK, or to the server's wish for a literal, which gives nothing.
std::optional<std::string> ImapClient::ReadAnswers(const Request& request) {
  while (true) {
    ImapResponse answer(*server_);
    Tell(events_.trail, true, WithoutPassword(answer.line()));
    if (answer.Take('+')) return std::nullopt;
    if (answer.Take('*')) {
      ReadUntagged(answer, request);
      continue;
    }
    if (!TakeWord(answer, tag_)) throw ConnectionError(ConnectionError::kBroken, "this is no IMAP: " + answer.line());
    if (TakeWord(answer, "OK")) return std::string(answer.Rest());
    const std::string reason(answer.Rest());
    const bool exists =
        request.command == "CREATE" && (Holds(reason, "[alreadyexists]") || Holds(reason, "already exist"));
    Fail(exists ? ImapError::kMailboxExists : ImapError::kRefused, reason);
  }
}

void ImapClient::ReadUntagged(ImapResponse& answer, const Request& request) {
  if (TakeWord(answer, "BYE")) throw ConnectionError(ConnectionError::kClosed, "BYE " + std::string(answer.Rest()));
  const std::optional<DWORD> number = TakeNumber(answer);
  if (number && TakeWord(answer, "EXPUNGE")) return NoteExpunge(*number);
  if (request.listen) request.listen(answer, number);
}

void ImapClient::NoteExpunge(DWORD present_number) {
  const auto indices = std::views::iota(size_t(0), expunged_.size());
  // Finds how many earlier removals lie before this message. With 1 already removed, a present
  // number of 2 passes the test for it, as 1 - 0 <= 2, so before is 1 and the message is 3. The
  // differences do not fall along the ascending list, which partition_point needs.
  const auto is_before = [&](size_t i) { return expunged_[i] - i <= present_number; };
  const size_t before = std::ranges::partition_point(indices, is_before) - indices.begin();
  const size_t message = present_number + before;
  // Mails that came after Select lie beyond the count and are not noted. Inserting at before keeps
  // the order that PresentNumber searches by.
  if (present_number > 0 && message <= selected_count_) expunged_.insert(expunged_.begin() + before, DWORD(message));
}

std::optional<DWORD> ImapClient::PresentNumber(DWORD message) const {
  const auto next = std::ranges::lower_bound(expunged_, message);
  if (message > selected_count_ || (next != expunged_.end() && *next == message)) return std::nullopt;
  // With 1 and 3 removed, message 4 has two removals before it and is now 2.
  return message - DWORD(next - expunged_.begin());
}

DWORD ImapClient::NumberFor(DWORD message) {
  const std::optional<DWORD> number = PresentNumber(message);
  if (!number) Fail(ImapError::kNoData, "the message is gone");
  return *number;
}

std::string ImapClient::SendCommand(std::string_view command) {
  std::string collected;
  Execute({command, {}, [&](ImapResponse& answer, std::optional<DWORD>) {
             if (collected.size() < ImapResponse::kLongestLine && TakeWord(answer, command)) collected += answer.Rest();
           }});
  return collected;
}

bool ImapClient::HasCapability(std::string_view name) {
  return SendCommand("CAPABILITY").find(name) != name.npos;
}

void ImapClient::ListMailboxes(std::string_view pattern) {
  Execute({"LIST", {"", pattern}, [&](ImapResponse& answer, std::optional<DWORD>) {
             if (!TakeWord(answer, "LIST")) return;
             // Taken ahead of the call, because the order in which arguments are evaluated is not
             // fixed. TakeValue gives nothing for NIL, so a mailbox of that name gets it back
             // below.
             const std::string flags = answer.TakeValue().value_or(""), delimiter = answer.TakeValue().value_or("");
             Tell(events_.mailbox, answer.TakeValue().value_or("NIL"), delimiter, flags);
           }});
}

void ImapClient::CreateMailbox(std::string_view name) {
  Execute({"CREATE", {name}});
}

DWORD ImapClient::Select(std::string_view mailbox) {
  // Zero until the new EXISTS comes, so a failed SELECT leaves no message to name, and late
  // removals from the old mailbox are ignored.
  selected_count_ = 0;
  const std::string result = Execute({"SELECT", {mailbox}, [&](ImapResponse& answer, std::optional<DWORD> number) {
                                        if (!number || !TakeWord(answer, "EXISTS")) return;
                                        selected_count_ = *number;
                                        expunged_.clear();
                                      }});
  if (Holds(result, "[read-only]")) Fail(ImapError::kRefused, result);
  return selected_count_;
}

ImapClient::Items ImapClient::Fetch(DWORD message, std::string_view what, DWORD most_bytes) {
  Items items;
  const auto listen = [&](ImapResponse& answer, std::optional<DWORD> number) {
    if (!number || number != PresentNumber(message) || !TakeWord(answer, "FETCH") || !answer.Take('(')) return;
    for (std::string name; !(name = text::ToLowerAscii(answer.TakeAtom())).empty();) {
      std::optional<std::string> value = answer.TakeValue();
      // BODY[TEXT]<0> is kept as body. Items not asked for are read as well, to get to the next
      // name, and then dropped. A later FETCH answer with flags alone leaves the body in place.
      if (name == "flags" || name.starts_with("body[")) items[name.substr(0, name.find('['))] = std::move(value);
    }
  };
  // The range applies to the last item in what: BODY.PEEK[TEXT]<0.67108864> asks for the first 64
  // MB.
  Execute({text::Format("FETCH %lu (%s<0.%lu>)", NumberFor(message), what, most_bytes), {}, listen});
  return items;
}

std::string ImapClient::TakeBody(Items& items) {
  // Missing and NIL end here alike, but an empty body is a valid one.
  if (!items["body"]) Fail(ImapError::kNoData, "the server has not sent the message");
  return std::move(*items["body"]);
}

ImapMessageInfo ImapClient::FetchInfo(DWORD message) {
  // PEEK keeps the server from marking the message as seen.
  Items items = Fetch(message, "FLAGS BODY.PEEK[HEADER.FIELDS (From To Cc Subject Content-Type)]", kMostOfFields);
  return {Holds(items["flags"].value_or(""), "\\deleted"), TakeBody(items)};
}

std::string ImapClient::FetchHeader(DWORD message) {
  Items items = Fetch(message, "BODY.PEEK[HEADER]", kMostOfSection);
  return TakeBody(items);
}

std::string ImapClient::FetchText(DWORD message) {
  Items items = Fetch(message, "BODY.PEEK[TEXT]", kMostOfSection);
  return TakeBody(items);
}

void ImapClient::Copy(DWORD message, std::string_view mailbox) {
  Execute({text::Format("COPY %lu", NumberFor(message)), {mailbox}});
}

void ImapClient::MarkAsDeleted(DWORD message) {
  Execute({text::Format("store %lu +flags.silent (\\deleted)", NumberFor(message))});
}

void ImapClient::CloseMailbox() {
  // After this PresentNumber finds no message, until the next Select.
  selected_count_ = 0;
  Execute({"CLOSE"});
}

}  // namespace net
