#include "platform/smtp/service/server.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <boost/asio.hpp>
#include <map>

#include "platform/com/error.h"
#include "platform/smtp/service/connection.h"
#include "platform/smtp/service/networks.h"
#include "platform/smtp/service/refusal_lines.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/limits.h"
#include "platform/system/local_socket.h"
#include "platform/system/path.h"
#include "platform/system/threads.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using asio::local::stream_protocol;
using ErrorCode = boost::system::error_code;

// Milliseconds that a client may take for a whole command, and for a mail when all places are taken: a thousand endless
// texts would otherwise keep all others out for the price of a single good line.
constexpr DWORD kPatience = 5 * 60 * 1000;
constexpr DWORD kPatienceWhenFull = 10 * 1000;
constexpr std::chrono::milliseconds kTick{200};
constexpr char kSubmitSocket[] = "submit.sock";
constexpr size_t kSubmitConnections = 100;  // whatever goes on in the network

constexpr ULONGLONG kMemoryOfMail = 1024 * 1024;  // its handlers included

size_t MostConnections(DWORD wanted) {
  const ULONGLONG possible = std::min(sys::MostFiles() / Schedule::kFilesOfMail, sys::MostMemory() / kMemoryOfMail);
  return std::clamp<ULONGLONG>(possible, 1, wanted);
}

// A number of places, of which each connection that they are meant for takes one.
struct Quota {
  static constexpr size_t kUnlimited = SIZE_MAX;

  std::string name;
  size_t places;
};

// Where clients come in. Whatever fails with one of them, such as for want of memory or files, keeps out no others: the
// next tick finds that nobody is on guard, and the door gets a new one.
template <class Acceptor>
struct Door {
  Acceptor acceptor;
  std::weak_ptr<void> guard = {};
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

struct Server::State final : Reception {
  State(const ServiceSettings& settings, const SessionRules& rules);
  void ListenAt(const tcp::endpoint& endpoint);
  void ListenOnSubmitSocket();
  template <class Acceptor>
  void Watch(Door<Acceptor>* door);
  void Welcome(tcp::socket peer);
  void Welcome(stream_protocol::socket peer);
  void Admit(Connection::Socket socket, const Client& client, std::vector<Quota> quotas);
  void TurnAway(Connection& connection, const std::string& reason);
  const Quota* FullQuotaOf(const std::shared_ptr<Connection>& connection);
  bool MakeRoomIn(const std::string& quota, const std::shared_ptr<Connection>& newcomer);
  void Remove(const std::shared_ptr<Connection>& connection) override;
  std::vector<std::shared_ptr<Connection>> IdleConnections() const;
  void EndSlowConnections();
  void Close();

  const Networks relay_networks;
  const size_t most_connections;
  const size_t most_of_client;
  RefusalLines refusals{"connections were refused or ended", rules.callbacks.journal};

  // One thread serves all connections and is the only one to use what follows.
  Door<tcp::acceptor> network{tcp::acceptor(*context)};
  Door<stream_protocol::acceptor> submit_socket{stream_protocol::acceptor(*context)};
  std::map<std::shared_ptr<Connection>, std::vector<Quota>> connections;
  std::map<std::string, size_t> taken_places;  // by the name of their quota
  std::optional<asio::executor_work_guard<asio::io_context::executor_type>> keeps_running{context->get_executor()};

  std::optional<sys::Thread> thread;
};

Server::State::State(const ServiceSettings& settings, const SessionRules& session_rules)
    : Reception(session_rules),
      relay_networks(settings.relay_networks),
      most_connections(MostConnections(settings.connections)),
      most_of_client(settings.connections_per_client) {
  ListenAt(ParseEndpoint(settings.listen));
  ListenOnSubmitSocket();
  questions.Start(Schedule::kMostConnections, 0, std::chrono::milliseconds(500));
  texts.Start(settings.queue_workers, Schedule::MostWaiting());
  Watch(&network);
  Watch(&submit_socket);
  const auto work_for_a_tick = [this] {
    context->run_for(kTick);
    Watch(&network);
    Watch(&submit_socket);
    EndSlowConnections();
    return S_OK;
  };
  thread.emplace([=, this] {
    while (!context->stopped()) com::Guard(work_for_a_tick);  // whatever fails ends only what it has failed for
  });
}

void Server::State::ListenAt(const tcp::endpoint& endpoint) {
  ErrorCode error;
  tcp::acceptor& acceptor = network.acceptor;
  acceptor.open(endpoint.protocol(), error);
  KeepFromChildren(acceptor);
  if (!error) acceptor.set_option(tcp::acceptor::reuse_address(true), error);
  if (!error) acceptor.set_option(tcp::no_delay(true), error);  // its connections inherit it
  if (!error && endpoint.address().is_v6()) acceptor.set_option(asio::ip::v6_only(false), error);
  if (!error) acceptor.bind(endpoint, error);
  if (!error) acceptor.listen(asio::socket_base::max_listen_connections, error);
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
  submit_socket.acceptor.assign(stream_protocol(), dup(socket.descriptor()));
  KeepFromChildren(submit_socket.acceptor);
}

template <class Acceptor>
void Server::State::Watch(Door<Acceptor>* door) {
  if (!door->guard.expired() || !door->acceptor.is_open()) return;
  auto guard = std::make_shared<char>();
  door->guard = guard;
  door->acceptor.async_accept([this, door, guard = std::move(guard)](const ErrorCode& error, auto peer) mutable {
    guard.reset();
    if (error) return;  // asking again at once would only take the processor, too
    Watch(door);
    Welcome(std::move(peer));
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
  const size_t most = client.may_relay ? Quota::kUnlimited : most_of_client;
  std::vector<Quota> quotas = {{client.Party(), most}, {"the network", most_connections}};
  if (const std::string host = HostOf(*client.address); host != client.Party())
    quotas.insert(quotas.begin(), {host, most});
  Admit(std::move(peer), client, std::move(quotas));
}

void Server::State::Welcome(stream_protocol::socket peer) {
  Admit(std::move(peer), {.address = {}, .may_relay = true}, {{kSubmitSocket, kSubmitConnections}});
}

void Server::State::Admit(Connection::Socket socket, const Client& client, std::vector<Quota> quotas) {
  KeepFromChildren(socket);
  const auto connection = std::make_shared<Connection>(*this, std::move(socket), client);
  for (const Quota& quota : connections[connection] = std::move(quotas)) ++taken_places[quota.name];
  const Quota* full = FullQuotaOf(connection);
  // Whoever is to give way may turn out to be at work by now.
  while (full && MakeRoomIn(full->name, connection)) full = FullQuotaOf(connection);
  if (!full) return connection->Start();
  TurnAway(*connection, text::Format("refused: there are %lu from %s already", DWORD(full->places), full->name));
}

void Server::State::TurnAway(Connection& connection, const std::string& reason) {
  refusals.Tell(text::Format("A connection from %s is %s", connection.client().Name(), reason));
  connection.End("421 You are too slow, or others come first: try again later\r\n");
}

// Null when there is a place for the connection, which has taken it already.
const Quota* Server::State::FullQuotaOf(const std::shared_ptr<Connection>& connection) {
  const std::vector<Quota>& quotas = connections.at(connection);
  const auto is_full = [this](const Quota& quota) { return taken_places[quota.name] > quota.places; };
  const auto full = std::ranges::find_if(quotas, is_full);
  return full == quotas.end() ? nullptr : &*full;
}

// Whoever comes last gives way, or is the newcomer himself. First of all that is a slow one: a few machines that say
// next to nothing, or anything else, would otherwise keep all others out. Where nobody is slow yet it is the client
// with the most places. Own networks may take as many as they like.
bool Server::State::MakeRoomIn(const std::string& quota, const std::shared_ptr<Connection>& newcomer) {
  const DWORD patience = std::max(kPatienceWhenFull, newcomer->time_for_mail());
  const auto rank = [&](const std::shared_ptr<Connection>& each) {
    const size_t places = each->client().may_relay ? 0 : taken_places[connections.at(each).front().name];
    return std::pair(each->time_for_mail() > patience, places);
  };
  const auto least = rank(newcomer);
  std::shared_ptr<Connection> last;
  for (const auto& each : IdleConnections()) {
    if (each == newcomer || rank(each) <= least) continue;
    if (std::ranges::count(connections.at(each), quota, &Quota::name) == 0) continue;
    const auto with_time = [&](const auto& one) { return std::pair(rank(one), one->time_for_mail()); };
    if (!last || with_time(each) > with_time(last)) last = each;
  }
  if (last) TurnAway(*last, "ended: others come first");
  return last != nullptr;
}

void Server::State::Remove(const std::shared_ptr<Connection>& connection) {
  if (const auto entry = connections.extract(connection)) {
    for (const Quota& quota : entry.mapped()) {
      if (--taken_places[quota.name] == 0) taken_places.erase(quota.name);
    }
  }
  if (is_closing && connections.empty()) keeps_running.reset();
}

// Those for which nothing is at work; ending one does not change the list.
std::vector<std::shared_ptr<Connection>> Server::State::IdleConnections() const {
  std::vector<std::shared_ptr<Connection>> idle;
  for (const auto& [connection, quotas] : connections) {
    if (connection->is_idle()) idle.push_back(connection);
  }
  return idle;
}

void Server::State::EndSlowConnections() {
  const bool has_room = sys::HasRoomFor(rules.largest_message, rules.folder);
  for (const auto& connection : IdleConnections()) {
    connection->GiveUpQuestion();
    // Texts that may never end give way before the disk is full.
    const bool is_in_the_way = !has_room && connection->time_for_text() > kPatienceWhenFull;
    if (is_in_the_way || connection->time_for_answer() > kPatience) TurnAway(*connection, "ended: it is too slow");
  }
}

void Server::State::Close() {
  is_closing = true;
  network.acceptor.close();
  submit_socket.acceptor.close();
  for (const auto& connection : IdleConnections()) {
    if (!connection->has_brought_text()) connection->End(Connection::kServiceEnds);
  }
  if (connections.empty()) keeps_running.reset();
}

Server::Server(const ServiceSettings& settings, const SessionRules& rules)
    : state_(std::make_unique<State>(settings, rules)) {}

Server::~Server() {
  Stop();
}

std::string Server::address() const {
  const tcp::endpoint endpoint = state_->network.acceptor.local_endpoint();
  const std::string host = endpoint.address().to_string();
  return (endpoint.address().is_v6() ? "[" + host + "]" : host) + ":" + std::to_string(endpoint.port());
}

void Server::Stop() {
  if (!state_->thread) return;
  asio::post(*state_->context, [this] { state_->Close(); });
  state_->thread.reset();
  state_->questions.Stop();
  state_->texts.Stop();
  unlink(sys::JoinPath(sys::RunFolder(), kSubmitSocket).c_str());
}

}  // namespace smtp
