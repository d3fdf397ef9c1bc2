#include "platform/testing/dns_server.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <system_error>

#include "platform/system/threads.h"
#include "platform/text/compare.h"

namespace testing_support {
namespace {

constexpr size_t kHeaderSize = 12;
constexpr size_t kLongestDatagram = 512;
constexpr size_t kLongestString = 255;

// A socket that can be waited for.
class Socket final : public sys::Waitable {
 public:
  explicit Socket(int descriptor) : descriptor_(descriptor) {
    if (descriptor < 0) throw std::system_error(errno, std::generic_category(), "name server");
  }
  ~Socket() override { close(descriptor_); }
  int descriptor() const override { return descriptor_; }
  bool Take() override { return true; }

 private:
  const int descriptor_;
};

std::string Number(size_t number, int size) {
  std::string bytes;
  for (int i = size - 1; i >= 0; --i) bytes += char(number >> 8 * i);
  return bytes;
}

std::string NameBytes(std::string_view name) {
  std::string bytes;
  while (!name.empty()) {
    const size_t size = std::min(name.find('.'), name.size());
    bytes.append(1, char(size)).append(name.substr(0, size));
    name.remove_prefix(std::min(size + 1, name.size()));
  }
  return bytes + '\0';
}

std::string AddressBytes(int family, const std::string& text) {
  std::string bytes(family == AF_INET ? 4 : 16, '\0');
  if (inet_pton(family, text.c_str(), bytes.data()) != 1) throw std::invalid_argument(text);
  return bytes;
}

std::string DataBytes(const net::DnsRecord& record) {
  std::string bytes;
  switch (record.type) {
    case net::DnsType::kA:
      return AddressBytes(AF_INET, record.fields.at(0));
    case net::DnsType::kAaaa:
      return AddressBytes(AF_INET6, record.fields.at(0));
    case net::DnsType::kMx:
      return Number(std::stoul(record.fields.at(0)), 2) + NameBytes(record.fields.at(1));
    case net::DnsType::kTxt:
      for (std::string_view rest = record.fields.at(0); !rest.empty();) {
        const size_t size = std::min(rest.size(), kLongestString);
        bytes.append(1, char(size)).append(rest.substr(0, size));
        rest.remove_prefix(size);
      }
      return bytes;
    default:
      return record.fields.empty() ? "" : NameBytes(record.fields[0]);
  }
}

struct Question {
  std::string_view bytes;
  std::string name;
  net::DnsType type;
};

Question ReadQuestion(std::string_view packet) {
  Question question;
  size_t at = kHeaderSize;
  while (const size_t size = BYTE(packet.at(at))) {
    if (!question.name.empty()) question.name += '.';
    question.name += packet.substr(at + 1, size);
    at += size + 1;
  }
  question.type = net::DnsType(BYTE(packet.at(at + 1)) << 8 | BYTE(packet.at(at + 2)));
  question.bytes = packet.substr(kHeaderSize, at + 5 - kHeaderSize);
  return question;
}

std::string Packet(std::string_view id, int flags, std::string_view question, const DnsReply& reply) {
  std::string packet(id);
  packet += Number(flags | reply.code, 2) + Number(1, 2) + Number(reply.records.size(), 2) + Number(0, 4);
  packet += question;
  for (const net::DnsRecord& record : reply.records) {
    const std::string data = DataBytes(record);
    packet += NameBytes(record.name) + Number(size_t(record.type), 2) + Number(1, 2) + Number(record.time_to_live, 4);
    packet += Number(data.size(), 2) + data;
  }
  if (reply.is_broken) packet.pop_back();
  return packet;
}

sockaddr_in LocalAddress(in_port_t port) {
  return {.sin_family = AF_INET, .sin_port = port, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
}

bool Bind(const Socket& socket, in_port_t port) {
  const sockaddr_in address = LocalAddress(port);
  return bind(socket.descriptor(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

in_port_t PortOf(const Socket& socket) {
  sockaddr_in address;
  socklen_t size = sizeof address;
  getsockname(socket.descriptor(), reinterpret_cast<sockaddr*>(&address), &size);
  return address.sin_port;
}

}  // namespace

struct DnsServer::State {
  State();
  void Run();
  void AnswerDatagram();
  void AnswerConnection();
  std::string Answer(std::string_view packet, size_t longest);

  std::unique_ptr<Socket> datagrams;
  std::unique_ptr<Socket> connections;  // at the same port
  std::mutex lock;
  std::map<std::pair<std::string, net::DnsType>, DnsReply> replies;
  int questions = 0;
  sys::Event ends{true};
  std::optional<sys::Thread> thread;
};

DnsServer::State::State() {
  do {
    datagrams = std::make_unique<Socket>(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    connections = std::make_unique<Socket>(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  } while (!Bind(*datagrams, 0) || !Bind(*connections, PortOf(*datagrams)));
  listen(connections->descriptor(), SOMAXCONN);
  thread.emplace([this] { Run(); });
}

void DnsServer::State::Run() {
  while (const auto ready = sys::WaitForAny({&ends, datagrams.get(), connections.get()})) {
    if (ready == 0) return;
    if (ready == 1) AnswerDatagram();
    if (ready == 2) AnswerConnection();
  }
}

void DnsServer::State::AnswerDatagram() {
  char packet[kLongestDatagram];
  sockaddr_in client;
  socklen_t client_size = sizeof client;
  auto* const address = reinterpret_cast<sockaddr*>(&client);
  const ssize_t size = recvfrom(datagrams->descriptor(), packet, sizeof packet, 0, address, &client_size);
  if (size < 0) return;
  const std::string answer = Answer({packet, size_t(size)}, kLongestDatagram);
  if (!answer.empty()) sendto(datagrams->descriptor(), answer.data(), answer.size(), 0, address, client_size);
}

// The packets of a connection have their size in front.
void DnsServer::State::AnswerConnection() {
  const Socket client(accept(connections->descriptor(), nullptr, nullptr));
  BYTE size[2];
  if (recv(client.descriptor(), size, sizeof size, MSG_WAITALL) != sizeof size) return;
  std::string packet(size[0] << 8 | size[1], '\0');
  if (recv(client.descriptor(), packet.data(), packet.size(), MSG_WAITALL) != ssize_t(packet.size())) return;
  const std::string answer = Answer(packet, 0xFFFF);
  const std::string sent = Number(answer.size(), 2) + answer;
  if (!answer.empty()) send(client.descriptor(), sent.data(), sent.size(), MSG_NOSIGNAL);
}

std::string DnsServer::State::Answer(std::string_view packet, size_t longest) {
  const Question question = ReadQuestion(packet);
  const std::lock_guard hold(lock);
  ++questions;
  const std::string name = text::ToLowerAscii(question.name);
  const auto row = replies.find({name, question.type});
  const auto same_name = replies.lower_bound({name, {}});
  DnsReply reply;
  if (row != replies.end()) {
    reply = row->second;
  } else if (same_name == replies.end() || same_name->first.first != name) {
    reply.code = 3;
  }
  if (reply.is_silent) return {};

  constexpr int kAnswer = 0x8180, kTruncated = 0x0200;
  const std::string_view id = packet.substr(0, 2);
  const std::string answer = Packet(id, kAnswer, question.bytes, reply);
  return answer.size() <= longest ? answer : Packet(id, kAnswer | kTruncated, question.bytes, {});
}

DnsServer::DnsServer() : state_(std::make_unique<State>()) {}

DnsServer::~DnsServer() {
  state_->ends.Set();
  state_->thread->Join();
}

std::string DnsServer::address() const {
  return "127.0.0.1:" + std::to_string(ntohs(PortOf(*state_->datagrams)));
}

void DnsServer::Set(const std::string& name, net::DnsType type, DnsReply reply) {
  const std::lock_guard hold(state_->lock);
  state_->replies[{text::ToLowerAscii(name), type}] = std::move(reply);
}

int DnsServer::questions() const {
  const std::lock_guard hold(state_->lock);
  return state_->questions;
}

}  // namespace testing_support
