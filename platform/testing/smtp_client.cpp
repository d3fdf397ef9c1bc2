/*
 * Speaks SMTP over TCP or a local socket, one command and one answer at a time. The constructor
 * connects and reads the greeting, so the first Ask gets the answer to its own command. SendMail
 * builds a whole delivery on Ask and stops at the first answer it does not expect. Failures to
 * connect throw, whereas a connection lost later shows as an empty answer.
 */
#include "platform/testing/smtp_client.h"

#include <netdb.h>
#include <netinet/in.h>

#include <cstring>
#include <system_error>

#include "platform/system/local_socket.h"

namespace testing_support {
namespace {

[[noreturn]] void Raise(const std::string& what) {
  throw std::system_error(errno, std::generic_category(), what);
}

struct Address {
  Address(std::string host, const std::string& port) {
    if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
    addrinfo numeric = {};
    // Nothing is looked up: a name such as "localhost" throws std::invalid_argument.
    numeric.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), port.c_str(), &numeric, &found) != 0) throw std::invalid_argument(host);
    memcpy(&bytes, found->ai_addr, size = found->ai_addrlen);
    freeaddrinfo(found);
  }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&bytes); }

  sockaddr_storage bytes = {};
  socklen_t size;
};

int ConnectToPort(const std::string& server, const std::string& own_address) {
  // The last colon, because an IPv6 address has its own: "[::1]:25" splits into "[::1]" and "25".
  const size_t colon = server.rfind(':');
  const Address address(server.substr(0, colon), server.substr(colon + 1));
  const int descriptor = socket(address.bytes.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (!own_address.empty()) {
    const Address own(own_address, "0");
    const int on = 1;  // a route is enough: the address need not be one of an interface
    setsockopt(descriptor, SOL_IP, IP_FREEBIND, &on, sizeof on);
    if (bind(descriptor, own.get(), own.size) != 0) Raise(own_address);
  }
  if (connect(descriptor, address.get(), address.size) != 0) Raise(server);
  return descriptor;
}

int ConnectToSocket(const std::string& path) {
  const sys::Socket socket = sys::NewLocalSocket(SOCK_STREAM);
  if (!sys::ConnectTo(socket, path)) Raise(path);
  // Hands out a descriptor of its own, as `socket` ends with this function.
  return dup(socket.descriptor());
}

}  // namespace

SmtpClient::SmtpClient(const std::string& server, const std::string& own_address)
    : socket_(server.starts_with('/') ? ConnectToSocket(server) : ConnectToPort(server, own_address)),
      greeting_(ReadAnswer()) {}

std::string SmtpClient::Ask(std::string_view command) {
  socket_.Write(std::string(command) + "\r\n");
  return ReadAnswer();
}

std::string SmtpClient::ReadAnswer() {
  std::string answer;
  while (const auto line = socket_.ReadLine()) {
    answer.append(answer.empty() ? "" : "\n").append(*line);
    // A hyphen after the code announces a further line: "250-SIZE" goes on, "250 OK" ends the
    // answer. If the connection closes in between, the lines so far are dropped.
    if (line->size() < 4 || (*line)[3] != '-') return answer;
  }
  return "";
}

std::string SmtpClient::SendMail(const std::string& sender, const std::vector<std::string>& recipients,
                                 std::string_view text) {
  std::vector<std::string> commands = {"MAIL FROM:<" + sender + ">"};
  // EHLO goes out before the first mail of a connection only; the flag stays set even if it is
  // refused.
  if (!std::exchange(has_said_hello_, true)) commands.insert(commands.begin(), "EHLO client.example");
  for (const std::string& recipient : recipients) commands.push_back("RCPT TO:<" + recipient + ">");
  for (const std::string& command : commands) {
    if (const std::string answer = Ask(command); !answer.starts_with("250")) return answer;
  }
  if (const std::string answer = Ask("DATA"); !answer.starts_with("354")) return answer;
  std::string stuffed;
  while (!text.empty()) {
    // Cuts off one line with its CR LF, or the rest if there is none. For ".a\r\nb", `size` is 3
    // and `end` 4, so ".a\r\n" goes out as "..a\r\n"; then "b" follows with an `end` of 1.
    const size_t size = std::min(text.find("\r\n"), text.size() - 1) + 1;
    const size_t end = std::min(size + 1, text.size());
    if (text.starts_with('.')) stuffed += '.';
    stuffed += text.substr(0, end);
    text.remove_prefix(end);
  }
  // The closing dot needs a line of its own, also behind a text that is empty or lacks its last
  // line end.
  if (!stuffed.ends_with("\r\n")) stuffed += "\r\n";
  return socket_.Write(stuffed + ".\r\n") ? ReadAnswer() : "";
}

}  // namespace testing_support
