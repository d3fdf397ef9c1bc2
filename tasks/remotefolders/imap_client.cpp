/*
 * Turns the events of an IMAP connection into lines of the task's log, and a refused command into
 * an empty answer. Both public questions go through Ask, which sets trail_line_ for the length of
 * one command. The trail event holds the address of that pointer and logs the server's lines only
 * while it is set.
 */
#include "tasks/remotefolders/imap_client.h"

namespace remotefolders {

// Only the address of trail_line_ is handed on here, because the member gets its value after the
// base class is built.
CImapClient::CImapClient(const training::Log& log, const net::Patience& patience)
    : ImapClient(patience, EventsFor(log, &trail_line_)) {}

net::ImapEvents CImapClient::EventsFor(const training::Log& log, const char* const* trail_line) {
  net::ImapEvents events;
  events.error = [&log](const net::ImapError& error) {
    constexpr char kLine[] = "IMAPS::error: [%ld][%s]";
    if (error.code() == net::ImapError::kMailboxExists) return log.Warning(kLine, error.code(), error.what());
    log.Error(kLine, error.code(), error.what());
  };
  events.mailbox = [&log](const std::string& name, const std::string& delimiter, const std::string& flags) {
    log.Info("IMAPS::mailboxes: [%s][%s][%s]", name, delimiter, flags);
  };
  events.trail = [&log, trail_line](bool is_from_server, const std::string& line) {
    if (is_from_server && *trail_line) log.Info(*trail_line, line);
  };
  events.certificate = [&log](const net::CertificateNames& names) {
    log.Info("IMAPS::authenticate: accepting certificate: subject[%s], issuer[%s]", names.subject, names.issuer);
  };
  return events;
}

bool CImapClient::HasCapability(std::string_view name) {
  return Ask("CAPABILITY", "PITrail: CAPABILITY[%s]").find(name) != name.npos;
}

std::string CImapClient::SendCommand(std::string_view command) {
  return Ask(command, "PITrail: RESPONSE[%s]");
}

std::string CImapClient::Ask(std::string_view command, const char* trail_line) {
  std::string answer;
  trail_line_ = trail_line;
  try {
    answer = ImapClient::SendCommand(command);
  } catch (const net::ImapError&) {
    // A refusal on a standing connection falls through with `answer` still empty.
    if (!is_connected()) throw;
  }
  trail_line_ = nullptr;
  return answer;
}

}  // namespace remotefolders
