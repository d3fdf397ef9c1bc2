#include "platform/smtp/service/server.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <boost/asio.hpp>
#include <boost/lexical_cast.hpp>
#include <map>
#include <ranges>
#include <set>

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
  void Watch(Acceptor& door);
  void Welcome(tcp::socket peer);
  void Welcome(stream_protocol::socket peer);
  void Admit(Connection::Socket socket, const Client& client);
  bool GetsPlace(const std::shared_ptr<Connection>& newcomer, std::string Client::*group, size_t places);
  bool TurnAway(const std::shared_ptr<Connection>& connection, const std::string& reason);
  void EndSlowConnections();
  void Close();

  const Networks relay_networks;
  const size_t most_connections;
  const size_t most_of_client;
  RefusalLines refusals{"connections were refused or ended", rules.callbacks.journal};

  // One thread serves all connections and is the only one to use what follows.
  tcp::acceptor network{*context};
  stream_protocol::acceptor submit_socket{*context};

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
  const auto work_for_a_tick = [this] {
    Watch(network);
    Watch(submit_socket);
    context->run_for(kTick);
    EndSlowConnections();
    return S_OK;
  };
  thread.emplace([=, this] {
    while (!context->stopped()) com::Guard(work_for_a_tick);  // whatever fails ends only what it has failed for
  });
}

void Server::State::ListenAt(const tcp::endpoint& endpoint) {
  try {
    network.open(endpoint.protocol());
    KeepFromChildren(network);
    network.set_option(tcp::acceptor::reuse_address(true));
    network.set_option(tcp::no_delay(true));  // its connections inherit it
    if (endpoint.address().is_v6()) network.set_option(asio::ip::v6_only(false));
    network.bind(endpoint);
    network.listen();
  } catch (const boost::system::system_error& failure) {
    throw std::runtime_error(text::Format("The service cannot listen at %s, port %u: %s%s",
                                          endpoint.address().to_string(), endpoint.port(), failure.code().message(),
                                          AdviceFor(failure.code())));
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

// Begun anew with each tick, so whatever fails with one client, such as for want of memory or files, keeps out no
// others.
template <class Acceptor>
void Server::State::Watch(Acceptor& door) {
  if (!door.is_open()) return;
  door.cancel();
  door.async_accept([this, &door](const ErrorCode& error, auto peer) {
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
  const std::string name = address.to_string();
  Admit(std::move(peer), {.address = name, .may_relay = !error && relay_networks.Contain(name)});
}

void Server::State::Welcome(stream_protocol::socket peer) {
  Admit(std::move(peer), {.may_relay = true});
}

void Server::State::Admit(Connection::Socket socket, const Client& client) {
  KeepFromChildren(socket);
  const auto newcomer = std::make_shared<Connection>(*this, std::move(socket), client);
  connections.insert(newcomer);
  // Its own places come first: whoever has taken them all must not drive others out.
  if (!client.may_relay && !GetsPlace(newcomer, &Client::party, most_of_client)) return;
  if (GetsPlace(newcomer, &Client::side, client.address ? most_connections : kSubmitConnections)) newcomer->Start();
}

// Of those that the group shares. When all are taken, whoever comes last gives way, or is the newcomer himself. First
// of all that is a slow one: a few machines that say next to nothing, or anything else, would otherwise keep all others
// out. Where nobody is slow yet it is the client with the most connections. Own networks may have as many as they like.
bool Server::State::GetsPlace(const std::shared_ptr<Connection>& newcomer, std::string Client::*group, size_t places) {
  const std::string& name = newcomer->client().*group;
  const auto is_member = [&](const auto& each) { return each->client().*group == name; };
  if (size_t(std::ranges::count_if(connections, is_member)) <= places) return true;

  std::map<std::string, size_t> counts;  // of each host
  for (const auto& each : connections) ++counts[each->client().host];
  const DWORD patience = std::max(kPatienceWhenFull, newcomer->time_for_mail());
  const auto rank = [&](const Connection& each) {
    return std::pair(each.time_for_mail() > patience, each.client().may_relay ? 0 : counts[each.client().host]);
  };
  const auto least = rank(*newcomer);
  std::multimap<std::pair<decltype(least), DWORD>, std::shared_ptr<Connection>, std::greater<>> others;
  for (const auto& each : connections | std::views::filter(is_member)) {
    if (rank(*each) > least) others.emplace(std::pair(rank(*each), each->time_for_mail()), each);
  }
  const auto gives_way = [&](const auto& each) { return TurnAway(each, "ended: others come first"); };
  if (std::ranges::any_of(others | std::views::values, gives_way)) return true;
  TurnAway(newcomer, text::Format("refused: there are %lu from %s already", DWORD(places), name));
  return false;
}

// False when something is done for it now: then it stays.
bool Server::State::TurnAway(const std::shared_ptr<Connection>& connection, const std::string& reason) {
  connection->End("421 You are too slow, or others come first: try again later\r\n");
  if (connections.contains(connection)) return false;
  refusals.Tell(text::Format("A connection from %s is %s", connection->client().Name(), reason));
  return true;
}

void Server::State::EndSlowConnections() {
  const bool has_room = sys::HasRoomFor(rules.largest_message, rules.folder);
  for (const auto& connection : std::set(connections)) {
    connection->GiveUpQuestion();
    connection->EndPause();
    // Texts that may never end give way before the disk is full.
    const bool is_in_the_way = !has_room && connection->time_for_text() > kPatienceWhenFull;
    if (is_in_the_way || connection->time_for_answer() > kPatience) TurnAway(connection, "ended: it is too slow");
  }
}

void Server::State::Close() {
  is_closing = true;
  network.close();
  submit_socket.close();
  for (const auto& connection : std::set(connections)) {
    if (!connection->has_brought_text()) connection->End(Connection::kServiceEnds);
  }
  if (connections.empty()) keeps_running.reset();
}

Server::Server(const ServiceSettings& settings, const SessionRules& rules)
    : state_(std::make_unique<State>(settings, rules)) {}

std::string Server::address() const {
  return boost::lexical_cast<std::string>(state_->network.local_endpoint());
}

Server::~Server() {
  asio::post(*state_->context, [this] { state_->Close(); });
  state_->thread.reset();
  state_->questions.Stop();
  state_->texts.Stop();
  unlink(sys::JoinPath(sys::RunFolder(), kSubmitSocket).c_str());
}

}  // namespace smtp
