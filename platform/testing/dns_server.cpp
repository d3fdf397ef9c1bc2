/*
 * Answers DNS questions over UDP and TCP on the loopback address with replies that a test has set.
 * One thread does all the network work: it reads a question, looks up the reply, builds the packet
 * and puts it into a queue ordered by time, from which it is sent when due. The test's calls
 * change the replies and delays from other threads under a lock, and a change counts for questions
 * read after it.
 */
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
  // Nothing is used up here; the later recvfrom or accept takes what has arrived.
  bool Take() override { return true; }

 private:
  const int descriptor_;
};

// Highest byte first, as DNS wants its numbers: Number(3600, 2) gives the bytes 0x0E and 0x10.
std::string Number(size_t number, int size) {
  std::string bytes;
  for (int i = size - 1; i >= 0; --i) bytes += char(number >> 8 * i);
  return bytes;
}

// Each label has its length in front, and a zero ends the name: "a.test" becomes 1, "a", 4,
// "test", 0. An empty name gives just the zero, which is the root, and a dot at the end adds
// nothing.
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
  // A mistyped address in a test's record throws instead of being sent as zeros.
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
      // A string in a TXT record has one byte for its length, so a longer text is split: 300
      // characters become strings of 255 and 45.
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
  // Points into the packet that was read, and is valid no longer than that.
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
  // Here `at` is the zero that ends the name, and type and class take two bytes each after it. For
  // "a.test" it is 19, and the question is the 12 bytes from 12 to 23.
  question.bytes = packet.substr(kHeaderSize, at + 5 - kHeaderSize);
  return question;
}

std::string RecordBytes(const net::DnsRecord& record, const std::string& data) {
  // The 1 is the class for the Internet. The length is counted from the finished data, which is
  // why the data comes in as bytes.
  return NameBytes(record.name) + Number(size_t(record.type), 2) + Number(1, 2) + Number(record.time_to_live, 4) +
         Number(data.size(), 2) + data;
}

std::string SoaBytes(DWORD negative_time) {
  // The sixteen bytes fill the four numbers before the last one, which limits how long a resolver
  // may remember that there is no record. The record's own time of a day does not shorten it
  // unless it is longer than that.
  const std::string data =
      NameBytes("ns.test") + NameBytes("admin.test") + std::string(16, '\1') + Number(negative_time, 4);
  return RecordBytes({"", net::DnsType(6), 86400, {}}, data);
}

std::string Packet(std::string_view id, int flags, std::string_view question, const DnsReply& reply,
                   DWORD negative_time) {
  // The SOA record goes only with an answer without records, and a time of 0 leaves it out.
  const bool has_soa = reply.records.empty() && negative_time != 0;
  std::string packet(id);
  packet += Number(flags | reply.code, 2) + Number(1, 2) + Number(reply.records.size(), 2) + Number(has_soa, 2);
  packet += Number(0, 2).append(question);
  for (const net::DnsRecord& record : reply.records) packet += RecordBytes(record, DataBytes(record));
  if (has_soa) packet += SoaBytes(negative_time);
  // The counts and lengths stay as they were, so the packet ends one byte before what they
  // promise.
  if (reply.is_broken) packet.pop_back();
  return packet;
}

sockaddr_in LocalAddress(in_port_t port) {
  // The port is in network order, as PortOf returns it, so the one can be handed to the other
  // unconverted.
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

// The lock guards the replies, the delays and the names, which the test and the thread share. The
// queue needs none, since only the thread touches it. The sockets are set before the thread starts
// and not replaced afterwards.
struct DnsServer::State {
  State();
  void Run();
  void AnswerDatagram();
  void AnswerConnection();
  using Send = std::function<void(const std::string& answer)>;
  void Answer(std::string_view packet, size_t longest, Send send);
  DnsReply FindReply(const Question& question) const;
  DWORD SendWhatIsDue();

  std::unique_ptr<Socket> datagrams;
  std::unique_ptr<Socket> connections;  // at the same port
  std::mutex lock;
  std::map<std::pair<std::string, net::DnsType>, DnsReply> replies;
  std::map<std::string, DnsReply> replies_below;  // by the end of a name
  DWORD delay = 0;
  DWORD negative_time = 0;
  std::vector<std::string> names;
  std::multimap<std::chrono::steady_clock::time_point, std::function<void()>> due;  // the thread's own
  sys::Event ends{true};
  std::optional<sys::Thread> thread;
};

DnsServer::State::State() {
  // Port 0 lets the system choose one for UDP. The same number may be taken for TCP, and then both
  // sockets are made anew until a port is free for both.
  do {
    datagrams = std::make_unique<Socket>(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    connections = std::make_unique<Socket>(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  } while (!Bind(*datagrams, 0) || !Bind(*connections, PortOf(*datagrams)));
  listen(connections->descriptor(), SOMAXCONN);
  thread.emplace([this] { Run(); });
}

void DnsServer::State::Run() {
  while (true) {
    // Due answers are sent before each wait, and the wait lasts at most until the next one. When
    // it runs out, none of the cases below fits and the loop sends again.
    const auto ready = sys::WaitForAny({&ends, datagrams.get(), connections.get()}, SendWhatIsDue());
    if (ready == 0) return;
    if (ready == 1) AnswerDatagram();
    if (ready == 2) AnswerConnection();
  }
}

// The result is the time until the next answer is due.
DWORD DnsServer::State::SendWhatIsDue() {
  for (; !due.empty(); due.erase(due.begin())) {
    // Rounded up, so that a remaining part of a millisecond gives 1 and not a wait of 0 over and
    // over.
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(due.begin()->first - std::chrono::steady_clock::now());
    if (left.count() > 0) return DWORD(left.count());
    due.begin()->second();
  }
  return sys::kInfinite;
}

void DnsServer::State::AnswerDatagram() {
  char packet[kLongestDatagram];
  sockaddr_in client;
  socklen_t client_size = sizeof client;
  auto* const address = reinterpret_cast<sockaddr*>(&client);
  const ssize_t size = recvfrom(datagrams->descriptor(), packet, sizeof packet, 0, address, &client_size);
  if (size < 0) return;
  // The client's address is copied, because the answer may go out long after this call has
  // returned.
  Answer({packet, size_t(size)}, kLongestDatagram, [this, client](const std::string& answer) {
    sendto(datagrams->descriptor(), answer.data(), answer.size(), 0, reinterpret_cast<const sockaddr*>(&client),
           sizeof client);
  });
}

// The packets of a connection have their size in front.
void DnsServer::State::AnswerConnection() {
  // The function that sends shares the socket, so the connection stays open while an answer waits
  // in the queue, and closes once that is sent. If the reply is silent, it closes when this method
  // returns.
  const auto client = std::make_shared<Socket>(accept(connections->descriptor(), nullptr, nullptr));
  BYTE size[2];
  if (recv(client->descriptor(), size, sizeof size, MSG_WAITALL) != sizeof size) return;
  std::string packet(size[0] << 8 | size[1], '\0');
  if (recv(client->descriptor(), packet.data(), packet.size(), MSG_WAITALL) != ssize_t(packet.size())) return;
  Answer(packet, 0xFFFF, [client](const std::string& answer) {
    const std::string sent = Number(answer.size(), 2) + answer;
    // Without the flag, a client that has already hung up would end the test's process with
    // SIGPIPE.
    send(client->descriptor(), sent.data(), sent.size(), MSG_NOSIGNAL);
  });
}

DnsReply DnsServer::State::FindReply(const Question& question) const {
  const std::string name = text::ToLowerAscii(question.name);
  // Replies for a whole domain go before those for an exact name. The ends begin with a dot, so
  // ".example.test" fits "a.example.test" but not "example.test" itself; the empty end fits every
  // name.
  for (const auto& [end, reply] : replies_below) {
    if (name.ends_with(end)) return reply;
  }
  if (const auto row = replies.find({name, question.type}); row != replies.end()) return row->second;
  // The empty type sorts before the others, so this finds the first row of the name, whatever its
  // type. If there is one, the answer is code 0 without records; otherwise it is 3, no such name.
  const auto same_name = replies.lower_bound({name, {}});
  return {.code = same_name == replies.end() || same_name->first.first != name ? 3 : 0};
}

void DnsServer::State::Answer(std::string_view packet, size_t longest, Send send) {
  const Question question = ReadQuestion(packet);
  const std::lock_guard hold(lock);
  // Noted before the reply is looked up, so questions that get no answer count as well.
  names.push_back(question.name);
  const DnsReply reply = FindReply(question);
  if (reply.is_silent) return;

  constexpr int kAnswer = 0x8180, kTruncated = 0x0200;
  const std::string_view id = packet.substr(0, 2);
  std::string answer = Packet(id, kAnswer, question.bytes, reply, negative_time);
  // An answer that is too long is replaced by an empty one with the truncation flag, on which a
  // resolver asks again over TCP. There the limit is 65535 bytes instead of 512.
  if (answer.size() > longest) answer = Packet(id, kAnswer | kTruncated, question.bytes, {}, 0);
  // Both delays add up: 100 ms for the server and 50 ms for the reply make 150. The thread does
  // not sleep for them, so a slow reply does not hold up the others.
  due.emplace(std::chrono::steady_clock::now() + std::chrono::milliseconds(delay + reply.delay),
              std::bind_front(std::move(send), std::move(answer)));
}

DnsServer::DnsServer() : state_(std::make_unique<State>()) {}

DnsServer::~DnsServer() {
  // The thread uses the state, so it must have ended before the state is destroyed. Answers still
  // in the queue are not sent.
  state_->ends.Set();
  state_->thread->Join();
}

std::string DnsServer::address() const {
  return "127.0.0.1:" + std::to_string(ntohs(PortOf(*state_->datagrams)));
}

void DnsServer::Set(const std::string& name, net::DnsType type, DnsReply reply) {
  const std::lock_guard hold(state_->lock);
  // Replaces whatever the name and type had, including records from Add. Keys are in lower case
  // because FindReply lowers the question's name.
  state_->replies[{text::ToLowerAscii(name), type}] = std::move(reply);
}

void DnsServer::Add(const std::string& name, net::DnsType type, std::vector<std::string> fields) {
  const std::lock_guard hold(state_->lock);
  // A missing row is created with a default reply; an existing one keeps its code and delay and
  // gains a record.
  state_->replies[{text::ToLowerAscii(name), type}].records.push_back({name, type, 3600, std::move(fields)});
}

void DnsServer::SetBelow(const std::string& domain, std::optional<DnsReply> reply) {
  const std::lock_guard hold(state_->lock);
  const std::string end = domain.empty() ? "" : "." + text::ToLowerAscii(domain);
  // emplace leaves an existing entry alone, so the old one has to go first. Without a reply, that
  // removal is all that happens.
  state_->replies_below.erase(end);
  if (reply) state_->replies_below.emplace(end, std::move(*reply));
}

void DnsServer::SetDelay(DWORD milliseconds) {
  const std::lock_guard hold(state_->lock);
  state_->delay = milliseconds;
}

void DnsServer::SetNegativeTime(DWORD seconds) {
  const std::lock_guard hold(state_->lock);
  state_->negative_time = seconds;
}

int DnsServer::questions() const {
  const std::lock_guard hold(state_->lock);
  return int(state_->names.size());
}

std::vector<std::string> DnsServer::names() const {
  const std::lock_guard hold(state_->lock);
  return state_->names;
}

}  // namespace testing_support
