/*
 * Serves POP3 from mailboxes in memory, with one thread that accepts and a further one for each
 * client. A command is recorded, shown to the script, and goes to Answer only if the script leaves
 * it to the usual behaviour. Mailboxes and recorded commands are shared under `lock_`, while a
 * Visit belongs to one connection.
 */
#include "platform/testing/scripted_pop_server.h"

#include <arpa/inet.h>

#include <algorithm>
#include <list>
#include <set>

#include "platform/testing/loopback.h"
#include "platform/text/format.h"

namespace testing_support {
namespace {

int ListenAt(WORD port) {
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  // Needed because `port_` still holds this port bound while the server listens on it.
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  ListenOnLoopback(listener, port);
  return listener;
}

// Doubles a dot at the start of a line, so that no line of the mail looks like the closing one:
// ".a\r\n" becomes "..a\r\n.\r\n". The mail has to end with CR LF or be empty, or the closing dot
// would not stand alone.
std::string Stuffed(std::string_view mail) {
  std::string text;
  for (const char c : mail) {
    if (c == '.' && (text.empty() || text.ends_with("\r\n"))) text += '.';
    text += c;
  }
  return text + ".\r\n";
}

}  // namespace

struct ScriptedPopServer::Visit {
  std::string user;
  std::vector<Mail> mails;  // as they were at the login, whatever other visits do
  std::set<size_t> deleted;
};

ScriptedPopServer::ScriptedPopServer(Script script)
    : script_(std::move(script)), listener_(ListenAt(port())), thread_([this] { Serve(); }) {}

void ScriptedPopServer::Put(const std::string& user, std::string mail) {
  const std::lock_guard guard(lock_);
  mailboxes_[user].push_back({++last_id_, std::move(mail)});
}

std::vector<std::string> ScriptedPopServer::Mails(const std::string& user) const {
  const std::lock_guard guard(lock_);
  std::vector<std::string> texts;
  const auto mailbox = mailboxes_.find(user);
  if (mailbox == mailboxes_.end()) return texts;
  for (const Mail& mail : mailbox->second) texts.push_back(mail.text);
  return texts;
}

std::vector<std::string> ScriptedPopServer::Commands() const {
  const std::lock_guard guard(lock_);
  return commands_;
}

void ScriptedPopServer::Serve() {
  std::list<sys::Thread> talks;
  while (sys::WaitForAny({&ends_, &listener_}) != 0) {
    talks.emplace_back([this, socket = accept4(listener_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC)] {
      LineSocket client(socket);
      Talk(client);
    });
  }
}

void ScriptedPopServer::Talk(LineSocket& client) {
  Visit visit;
  // Starts with an empty command, so that the greeting takes the same way through the script as an
  // answer.
  for (std::optional<std::string> command = ""; command; command = client.ReadLine(&ends_)) {
    if (!command->empty()) {
      // The lock ends with this block, since Answer takes it again and a std::mutex cannot be
      // locked twice by one thread.
      const std::lock_guard guard(lock_);
      commands_.push_back(*command);
    }
    const Next next = script_ ? script_(*command, client) : kAnswerAsUsual;
    if (next == kAnswerAsUsual) client.Write(Answer(*command, &visit));
    if (next == kHangUp || (next == kAnswerAsUsual && command == "QUIT")) return;
  }
}

std::string ScriptedPopServer::Answer(const std::string& command, Visit* visit) {
  const std::lock_guard guard(lock_);
  const std::string verb = command.substr(0, 4), argument = command.substr(std::min<size_t>(5, command.size()));
  const std::vector<Mail>& mails = visit->mails;
  // Clients count from 1. Without a number, 0 - 1 wraps to the largest size_t, so LIST and RETR
  // refuse it as out of range.
  const size_t index = std::atoi(argument.c_str()) - 1;
  if (verb == "STAT") return text::Format("+OK %d 0\r\n", int(mails.size()));
  if ((verb == "LIST" || verb == "RETR") && index >= mails.size()) return "-ERR no such message\r\n";
  if (verb == "LIST") return text::Format("+OK %s %d\r\n", argument, int(mails.at(index).text.size()));
  if (verb == "RETR") return "+OK\r\n" + Stuffed(mails.at(index).text);
  if (verb == "UIDL") {
    std::string list = "+OK\r\n";
    for (size_t i = 0; i < mails.size(); ++i) list += text::Format("%d id%d\r\n", int(i + 1), mails[i].id);
    return list + ".\r\n";
  }
  // Copies the mailbox, and makes an empty one for an unknown user. Numbers thus keep their
  // meaning during the visit, even when another client deletes mails.
  if (verb == "USER") *visit = {argument, mailboxes_[argument], {}};
  if (verb == "DELE") visit->deleted.insert(index);
  if (verb == "QUIT") {
    for (const size_t deleted : visit->deleted) {
      // Deletes by id, because positions in the shared mailbox may have moved since the login.
      // Without a QUIT nothing is deleted.
      std::erase_if(mailboxes_[visit->user], [&](const Mail& mail) { return mail.id == mails.at(deleted).id; });
    }
  }
  return verb == "CAPA" || verb == "STLS" ? "-ERR unknown command\r\n" : "+OK\r\n";
}

}  // namespace testing_support
