#include "platform/smtp/service/server.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <boost/asio.hpp>
#include <map>

#include "platform/com/error.h"
#include "platform/smtp/service/networks.h"
#include "platform/smtp/service/refusals.h"
#include "platform/smtp/service/schedule.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/limits.h"
#include "platform/system/local_socket.h"
#include "platform/system/path.h"
#include "platform/system/threads.h"
#include "platform/system/uptime.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using asio::local::stream_protocol;
using Socket = asio::generic::stream_protocol::socket;
using ErrorCode = boost::system::error_code;

constexpr size_t kInputSize = 32 * 1024;
constexpr size_t kCommandsSize = 1024;  // that a client sends on end, before others have their turn
// A client has this many milliseconds for a whole command. In the text of a mail each byte gives it some of them back,
// so it has to keep a pace of 500 bytes a second.
constexpr DWORD kPatience = 5 * 60 * 1000;
constexpr DWORD kTimeForByte = 2;
// When all places are taken, it has so many for a mail, and has to keep a pace of 100,000 bytes a second: a thousand
// endless texts would otherwise keep all others out for the price of a single good line.
constexpr DWORD kPatienceWhenFull = 10 * 1000;
constexpr DWORD kBytesForTimeWhenFull = 100;
constexpr DWORD kTick = 1000;
// Whoever may be guessing names has one asked for in this time, however many connections he has.
constexpr DWORD kTimeForGuess = 2 * 1000;
constexpr std::chrono::milliseconds kPause{200};
constexpr char kServiceEnds[] = "421 The service ends\r\n";
constexpr char kSubmitSocket[] = "submit.sock";
constexpr size_t kSubmitConnections = 100;  // whatever goes on in the network

// A client waits no longer for his turn to have others asked for a recipient.
constexpr DWORD kLongestQueue = 15 * 1000;
// At a time; many mail servers take no more than 20 connections from one machine.
constexpr DWORD kQuestions = 20;

// What a connection may need at a time, its mail's handlers and a share of all else included.
constexpr ULONGLONG kFilesOfMail = 16;
constexpr ULONGLONG kMemoryOfMail = 1024 * 1024;

size_t MostConnections(DWORD wanted) {
  const ULONGLONG possible = std::min(sys::MostFiles() / kFilesOfMail, sys::MostMemory() / kMemoryOfMail);
  return std::clamp<ULONGLONG>(possible, 1, wanted);
}

// What a client has taken of our time, in milliseconds. What he waits for us doesn't count.
class ClientTime {
 public:
  DWORD taken() const { return stopped_.value_or(sys::TickCount() - since_); }
  void Start(DWORD taken) { since_ = sys::TickCount() - taken, stopped_.reset(); }
  void Stop() { stopped_ = taken(); }
  void GiveBack(DWORD time) { since_ += std::min(time, taken()); }

 private:
  DWORD since_ = sys::TickCount();
  std::optional<DWORD> stopped_;
};

// A number of places, of which each connection that they are meant for takes one.
struct Quota {
  static constexpr size_t kUnlimited = SIZE_MAX;

  std::string name;
  size_t places;
};

// A program that is started meanwhile must not hold the port or a connection open.
template <class Socket>
void KeepFromChildren(Socket& socket) {
  fcntl(socket.native_handle(), F_SETFD, FD_CLOEXEC);
}

// What the administrator can do about it.
const char* AdviceFor(const ErrorCode& error) {
  if (error == asio::error::address_in_use) return ". As root, \"ss -ltnp\" names the program that has it.";
  if (error == asio::error::access_denied) {
    return ". A port below 1024 is only for root and for services with CAP_NET_BIND_SERVICE.";
  }
  return "";
}

}  // namespace

struct Server::State {
  State(const ServiceSettings& settings, const SessionRules& rules);
  void ListenAt(const tcp::endpoint& endpoint);
  void ListenOnSubmitSocket();
  template <class Acceptor>
  void AcceptFrom(Acceptor& acceptor);
  template <class Acceptor>
  void AcceptLater(Acceptor& acceptor);
  void Welcome(tcp::socket peer);
  void Welcome(stream_protocol::socket peer);
  void Admit(Socket socket, const Client& client, std::vector<Quota> quotas);
  const Quota* FullQuotaOf(const std::shared_ptr<Connection>& connection);
  bool MakeRoomIn(const std::string& quota, const std::shared_ptr<Connection>& newcomer);
  bool IsOfCrowd(const std::shared_ptr<Connection>& connection, const std::shared_ptr<Connection>& newcomer);
  void Remove(const std::shared_ptr<Connection>& connection);
  std::vector<std::shared_ptr<Connection>> IdleConnections() const;
  void EndSlowConnections();
  void EndSlow(Connection& connection);
  void Close();

  const SessionRules& rules;
  // Both have to be done before a client gets an answer.
  Schedule questions;
  Schedule texts;
  const Networks relay_networks;
  const size_t most_connections;
  const size_t most_of_client;
  Refusals refusals{"connections were refused or ended", rules.callbacks.journal};

  // Also held by whoever is about to hand something over to it.
  const std::shared_ptr<asio::io_context> context = std::make_shared<asio::io_context>(1);
  // One thread serves all connections and is the only one to use what follows.
  tcp::acceptor network{*context};
  stream_protocol::acceptor submit_socket{*context};
  std::map<std::shared_ptr<Connection>, std::vector<Quota>> connections;
  std::map<std::string, size_t> taken_places;  // by the name of their quota
  std::optional<asio::executor_work_guard<asio::io_context::executor_type>> keeps_running{context->get_executor()};
  bool is_closing = false;

  std::optional<sys::Thread> thread;
  std::optional<sys::TimerQueue> timers;
};

// Reads, lets the session answer, writes, and reads again. The socket is used by the server's thread only; a session
// that has to work does so on another one, and then nothing else happens here.
class Server::Connection : public std::enable_shared_from_this<Connection> {
 public:
  Connection(State& server, Socket socket, const Client& client)
      : server_(server), socket_(std::move(socket)), session_(server.rules, client), claim_(session_.OwnClaim()) {
    for_mail_.Start(DWORD(server.rules.parties.idle_times.Of(client.Party())));
  }

  void Start() {
    output_ = session_.Greeting();
    Write();
  }
  void End(std::string_view farewell);
  const Client& client() const { return session_.client(); }
  Standing standing() const { return claim_.standing; }
  // Nothing is done for it now. It may wait for that.
  bool is_idle() const { return !is_at_work_; }
  bool is_in_text() const { return session_.is_in_text(); }
  bool has_brought_text() const { return ticket_ && queue_ == &server_.texts; }
  void GiveUpQuestion();  // that has waited for too long
  DWORD time_for_answer() const { return for_answer_.taken(); }
  DWORD time_for_mail() const { return for_mail_.taken(); }

 private:
  void Read();
  void Answer();
  void Ask();
  void LineUp(Schedule* queue, DWORD seconds = 0);
  bool LeaveQueue();
  void Work();
  void EndWork(HRESULT result);
  void Write();

  State& server_;
  Socket socket_;
  Session session_;
  std::array<char, kInputSize> buffer_;
  std::string_view input_;
  std::string output_;
  bool is_last_ = false;       // the output ends the conversation
  Schedule* queue_ = nullptr;  // in which it has a ticket
  Claim claim_;
  std::optional<Schedule::Ticket> ticket_;
  DWORD in_queue_since_ = 0;
  std::atomic<bool> is_at_work_ = false;
  ClientTime for_answer_;
  ClientTime for_mail_;  // since its last one, whatever it has said, with that of its earlier connections
};

void Server::Connection::Read() {
  if (server_.is_closing) return End(kServiceEnds);
  const auto space = asio::buffer(buffer_, session_.is_in_text() ? kInputSize : kCommandsSize);
  socket_.async_read_some(space, [self = shared_from_this()](const ErrorCode& error, size_t size) {
    // What was read before the connection was ended could complete a mail, of which its client would never hear.
    if (error || !self->socket_.is_open()) return self->End("");
    if (self->session_.is_in_text()) {
      self->for_answer_.GiveBack(DWORD(size) * kTimeForByte);
      self->for_mail_.GiveBack(DWORD(size) / kBytesForTimeWhenFull);
    }
    self->input_ = {self->buffer_.data(), size};
    self->Answer();
  });
}

void Server::Connection::Answer() {
  Session::Next next = Session::Next::kClose;
  const HRESULT result = com::Guard([&] { return next = session_.Take(&input_, &output_), S_OK; });
  if (FAILED(result)) return End("421 The service has a problem\r\n");
  if (next == Session::Next::kAsk) return Ask();
  if (next == Session::Next::kStore) return LineUp(&server_.texts);
  is_last_ = next == Session::Next::kClose;
  if (output_.empty() && !is_last_) return Read();
  Write();
}

void Server::Connection::Ask() {
  ULONGLONG delay = 0;
  if (session_.may_guess_names()) {
    const std::string party = client().Party();
    Counts& guesses = server_.rules.parties.next_guesses;
    const LONGLONG now = LONGLONG(sys::Uptime()), next = std::max(now, guesses.Of(party));
    delay = ULONGLONG(next - now);
    if (delay < kLongestQueue) {
      guesses.Set(party, next + kTimeForGuess);
    } else {
      delay = 2 * kLongestQueue;  // he gives up before
    }
  }
  LineUp(&server_.questions, DWORD(delay / 1000));
}

void Server::Connection::LineUp(Schedule* queue, DWORD seconds) {
  for_answer_.Stop();
  for_mail_.Stop();
  queue_ = queue;
  claim_ = session_.OwnClaim();
  in_queue_since_ = sys::TickCount();
  ticket_ = queue->Add(
      claim_, [self = shared_from_this()] { self->Work(); }, seconds);
}

// False when the work has begun.
bool Server::Connection::LeaveQueue() {
  is_at_work_ = ticket_ && !queue_->TakeBack(claim_, *ticket_);
  if (!is_at_work_) ticket_.reset();
  return !is_at_work_;
}

// On a thread of its own.
void Server::Connection::Work() {
  is_at_work_ = true;
  const HRESULT result = com::Guard([&] { return session_.Work(&output_), S_OK; });
  const std::shared_ptr<asio::io_context> context = server_.context;
  asio::post(*context, [self = shared_from_this(), result] { self->EndWork(result); });
}

void Server::Connection::EndWork(HRESULT result) {
  is_at_work_ = false;
  ticket_.reset();
  if (!socket_.is_open()) return;
  for_answer_.Start(session_.is_in_text() ? for_answer_.taken() : 0);
  for_mail_.Start(session_.is_between_mails() ? 0 : for_mail_.taken());
  if (session_.is_between_mails()) server_.rules.parties.idle_times.Set(client().Party(), 0);
  if (FAILED(result)) return End("421 The service has a problem\r\n");
  Answer();
}

void Server::Connection::GiveUpQuestion() {
  if (!ticket_ || queue_ != &server_.questions || sys::TickCount() - in_queue_since_ < kLongestQueue) return;
  if (!LeaveQueue()) return;
  session_.GiveUp(&output_);
  EndWork(S_OK);
}

void Server::Connection::Write() {
  if (server_.is_closing) return End(std::exchange(output_, {}) + (is_last_ ? "" : kServiceEnds));
  asio::async_write(socket_, asio::buffer(output_), [self = shared_from_this()](const ErrorCode& error, size_t) {
    if (error || self->is_last_ || !self->socket_.is_open()) return self->End("");
    self->for_answer_.Start(0);
    self->output_.clear();
    self->input_.empty() ? self->Read() : self->Answer();
  });
}

void Server::Connection::End(std::string_view farewell) {
  if (!LeaveQueue()) return;
  ErrorCode ignored;  // whoever has gone needs no answer
  if (output_.empty() && !farewell.empty()) {
    socket_.non_blocking(true, ignored);
    socket_.write_some(asio::buffer(farewell), ignored);
  }
  socket_.close(ignored);
  server_.Remove(shared_from_this());
}

Server::State::State(const ServiceSettings& settings, const SessionRules& session_rules)
    : rules(session_rules),
      relay_networks(settings.relay_networks),
      most_connections(MostConnections(settings.connections)),
      most_of_client(settings.connections_per_client) {
  ListenAt(ParseEndpoint(settings.listen));
  ListenOnSubmitSocket();
  AcceptFrom(network);
  AcceptFrom(submit_socket);
  questions.Start(kQuestions / 2, 0, kQuestions / 2);
  texts.Start(settings.queue_workers, Schedule::MostWaiting());
  timers.emplace().Add([this] { asio::post(*context, [this] { EndSlowConnections(); }); }, kTick, kTick);
  // Whatever fails ends only what it has failed for, as where memory is short for a moment.
  const auto run = [this] { return context->run(), S_OK; };
  thread.emplace([run] {
    while (FAILED(com::Guard(run))) continue;
  });
}

void Server::State::ListenAt(const tcp::endpoint& endpoint) {
  ErrorCode error;
  network.open(endpoint.protocol(), error);
  KeepFromChildren(network);
  if (!error) network.set_option(tcp::acceptor::reuse_address(true), error);
  if (!error) network.set_option(tcp::no_delay(true), error);  // its connections inherit it
  if (!error && endpoint.address().is_v6()) network.set_option(asio::ip::v6_only(false), error);
  if (!error) network.bind(endpoint, error);
  if (!error) network.listen(asio::socket_base::max_listen_connections, error);
  if (error) {
    throw std::runtime_error(text::Format("The service cannot listen at %s, port %u: %s%s",
                                          endpoint.address().to_string(), endpoint.port(), error.message(),
                                          AdviceFor(error)));
  }
}

void Server::State::ListenOnSubmitSocket() {
  const std::string folder = sys::RunFolder();
  mkdir(folder.c_str(), 0770);
  const std::string path = sys::JoinPath(folder, kSubmitSocket);
  const sys::Socket socket = sys::NewLocalSocket(SOCK_STREAM);
  // Whoever may write to the file may connect, whatever the process's own mask for new files says.
  if (!sys::ListenAt(socket, path) || chmod(path.c_str(), sys::kGroupFile) != 0) {
    sys::FailWithErrno(path);
    throw std::runtime_error(
        text::Format("The service cannot listen on %s: %S", path, sys::ErrorText(sys::LastError())));
  }
  submit_socket.assign(stream_protocol(), dup(socket.descriptor()));
  KeepFromChildren(submit_socket);
}

template <class Acceptor>
void Server::State::AcceptFrom(Acceptor& acceptor) {
  acceptor.async_accept([this, &acceptor](const ErrorCode& error, auto peer) {
    if (!acceptor.is_open()) return;
    if (error) return AcceptLater(acceptor);
    Welcome(std::move(peer));
    AcceptFrom(acceptor);
  });
}

// The system is short of something, and asking again at once would only take the processor too.
template <class Acceptor>
void Server::State::AcceptLater(Acceptor& acceptor) {
  const auto pause = std::make_shared<asio::steady_timer>(*context, kPause);
  pause->async_wait([this, &acceptor, pause](const ErrorCode&) {
    if (acceptor.is_open()) AcceptFrom(acceptor);
  });
}

// An IPv4 client of a socket for both kinds has its plain address.
void Server::State::Welcome(tcp::socket peer) {
  ErrorCode error;
  asio::ip::address address = peer.remote_endpoint(error).address();
  if (address.is_v6() && address.to_v6().is_v4_mapped()) {
    address = asio::ip::make_address_v4(asio::ip::v4_mapped, address.to_v6());
  }
  const Client client = {.address = address.to_string(), .may_relay = !error && relay_networks.Contain(address)};
  // Its own places come first: whoever has taken them all must not drive others out.
  Admit(std::move(peer), client,
        {{client.Party(), client.may_relay ? Quota::kUnlimited : most_of_client}, {"the network", most_connections}});
}

void Server::State::Welcome(stream_protocol::socket peer) {
  Admit(std::move(peer), {.address = {}, .may_relay = true}, {{kSubmitSocket, kSubmitConnections}});
}

void Server::State::Admit(Socket socket, const Client& client, std::vector<Quota> quotas) {
  KeepFromChildren(socket);
  const auto connection = std::make_shared<Connection>(*this, std::move(socket), client);
  for (const Quota& quota : connections[connection] = std::move(quotas)) ++taken_places[quota.name];
  const Quota* full = FullQuotaOf(connection);
  // Whoever is to give way may turn out to be at work by now.
  while (full && MakeRoomIn(full->name, connection)) full = FullQuotaOf(connection);
  if (!full) return connection->Start();
  refusals.Tell(text::Format("A connection from %s is refused: there are %lu from %s already", client.Name(),
                             DWORD(full->places), full->name));
  connection->End("421 Too many connections, try again later\r\n");
}

// Null when there is a place for the connection, which has taken it already.
const Quota* Server::State::FullQuotaOf(const std::shared_ptr<Connection>& connection) {
  const std::vector<Quota>& quotas = connections.at(connection);
  const auto is_full = [this](const Quota& quota) { return taken_places[quota.name] > quota.places; };
  const auto full = std::ranges::find_if(quotas, is_full);
  return full == quotas.end() ? nullptr : &*full;
}

// Whoever has brought no mail for longest gives way, or is the newcomer himself: a few machines that say next to
// nothing, or anything else, would otherwise keep all others out. Where nobody is slow yet, a crowd has to give way.
bool Server::State::MakeRoomIn(const std::string& quota, const std::shared_ptr<Connection>& newcomer) {
  std::shared_ptr<Connection> slowest, slowest_of_crowds;
  for (const auto& connection : IdleConnections()) {
    const auto choose = [&](std::shared_ptr<Connection>* chosen) {
      if (!*chosen || connection->time_for_mail() > (*chosen)->time_for_mail()) *chosen = connection;
    };
    if (connection == newcomer || std::ranges::count(connections.at(connection), quota, &Quota::name) == 0) continue;
    choose(&slowest);
    if (IsOfCrowd(connection, newcomer)) choose(&slowest_of_crowds);
  }
  if (slowest && slowest->time_for_mail() > std::max(kPatienceWhenFull, newcomer->time_for_mail())) {
    EndSlow(*slowest);
  } else if (slowest_of_crowds) {
    refusals.Tell(text::Format("A connection from %s is ended: others come first", slowest_of_crowds->client().Name()));
    slowest_of_crowds->End("421 Too many connections, try again later\r\n");
  } else {
    return false;
  }
  return true;
}

// Whether its client comes after the newcomer's: he has less standing, or more places.
bool Server::State::IsOfCrowd(const std::shared_ptr<Connection>& connection,
                              const std::shared_ptr<Connection>& newcomer) {
  const Standing own = connection->standing(), other = newcomer->standing();
  const auto places = [&](const auto& each) { return taken_places[connections.at(each).front().name]; };
  return own < other || (own == other && own != Standing::kOwn && places(connection) > places(newcomer));
}

void Server::State::Remove(const std::shared_ptr<Connection>& connection) {
  if (const auto entry = connections.extract(connection)) {
    const std::string party = connection->client().Party();
    rules.parties.idle_times.Set(party,
                                 std::max<LONGLONG>(rules.parties.idle_times.Of(party), connection->time_for_mail()));
    for (const Quota& quota : entry.mapped()) {
      if (--taken_places[quota.name] == 0) taken_places.erase(quota.name);
    }
  }
  if (is_closing && connections.empty()) keeps_running.reset();
}

// Those for which nothing is at work; ending one does not change the list.
std::vector<std::shared_ptr<Server::Connection>> Server::State::IdleConnections() const {
  std::vector<std::shared_ptr<Connection>> idle;
  for (const auto& [connection, quotas] : connections) {
    if (connection->is_idle()) idle.push_back(connection);
  }
  return idle;
}

void Server::State::EndSlowConnections() {
  const bool has_room = sys::HasRoomFor(rules.largest_message, rules.folder);
  std::shared_ptr<Connection> slowest_text;
  for (const auto& connection : IdleConnections()) {
    connection->GiveUpQuestion();
    if (connection->time_for_answer() > kPatience) {
      EndSlow(*connection);
    } else if (connection->is_in_text() &&
               (!slowest_text || connection->time_for_mail() > slowest_text->time_for_mail())) {
      slowest_text = connection;
    }
  }
  // Texts that may never end give way before the disk is full.
  if (!has_room && slowest_text && slowest_text->time_for_mail() > kPatienceWhenFull) EndSlow(*slowest_text);
}

void Server::State::EndSlow(Connection& connection) {
  refusals.Tell(text::Format("A connection from %s is ended: it is too slow", connection.client().Name()));
  connection.End("421 You are too slow\r\n");
}

void Server::State::Close() {
  is_closing = true;
  network.close();
  submit_socket.close();
  for (const auto& connection : IdleConnections()) {
    if (!connection->has_brought_text()) connection->End(kServiceEnds);
  }
  if (connections.empty()) keeps_running.reset();
}

Server::Server(const ServiceSettings& settings, const SessionRules& rules)
    : state_(std::make_unique<State>(settings, rules)) {}

Server::~Server() {
  Stop();
}

std::string Server::address() const {
  const tcp::endpoint endpoint = state_->network.local_endpoint();
  const std::string host = endpoint.address().to_string();
  return (endpoint.address().is_v6() ? "[" + host + "]" : host) + ":" + std::to_string(endpoint.port());
}

void Server::Stop() {
  if (!state_->thread) return;
  state_->timers.reset();
  asio::post(*state_->context, [this] { state_->Close(); });
  state_->thread.reset();
  state_->questions.Stop();
  state_->texts.Stop();
  unlink(sys::JoinPath(sys::RunFolder(), kSubmitSocket).c_str());
}

}  // namespace smtp
