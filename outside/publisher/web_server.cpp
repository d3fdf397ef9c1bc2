#include "outside/publisher/web_server.h"

#include <microhttpd.h>
#include <netdb.h>
#include <unistd.h>

#include "platform/com/error.h"

namespace publisher {
namespace {

constexpr unsigned kMostConnections = 256;
constexpr size_t kMostSilent = kMostConnections / 2;  // so that no number of strangers shuts the slaves out
constexpr unsigned kSecondsForStrangers = 20;         // of silence
constexpr unsigned kSecondsForSlaves = 180;
constexpr size_t kMemoryPerConnection = 256 << 10;
constexpr size_t kLongestLoggedRequest = 300;
constexpr char kChallenge[] = "Basic realm=\"Quillon\", charset=\"UTF-8\"";

std::string PeerOf(MHD_Connection* connection) {
  const sockaddr* const peer = MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CLIENT_ADDRESS)->client_addr;
  char text[NI_MAXHOST] = "";
  getnameinfo(peer, sizeof(sockaddr_in6), text, sizeof text, nullptr, 0, NI_NUMERICHOST);
  return text;
}

int SocketOf(MHD_Connection* connection) {
  return MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd;
}

std::string ForLog(std::string text) {
  text.resize(std::min(text.size(), kLongestLoggedRequest));
  std::ranges::replace_if(
      text, [](char c) { return c < ' ' || c > '~'; }, '?');
  return text;
}

}  // namespace

// One request. The library calls for its head, then for each piece of its body, then once more; an answer can be given
// only at the first and the last of these calls.
class WebServer::Exchange {
 public:
  Exchange(WebServer& server, MHD_Connection* connection, const std::string& method, const std::string& path)
      : server_(server),
        connection_(connection),
        method_(method),
        name_(path.starts_with('/') ? path.substr(1) : ""),
        title_(ForLog(PeerOf(connection) + " " + method + " " + path)) {}
  ~Exchange() {
    if (upload_ && !is_answered_) server_.log_.Error("%s: cut off after %I64u bytes", title_, upload_->size());
  }

  MHD_Result OnHead();
  void OnPiece(std::string_view piece) {
    if (upload_) upload_->Append(piece);
  }
  MHD_Result OnEnd() { return upload_ ? FinishUpload() : SendFile(); }

 private:
  std::optional<Refusal> CheckAccount() const;
  MHD_Result FinishUpload();
  MHD_Result SendFile();
  MHD_Result Refuse(const Refusal& refusal);
  MHD_Result Answer(unsigned status, MHD_Response* response = nullptr);

  WebServer& server_;
  MHD_Connection* const connection_;
  const std::string method_;
  const std::string name_;  // decoded, and not tidied
  const std::string title_;
  std::optional<Upload> upload_;
  bool is_answered_ = false;
};

MHD_Result WebServer::Exchange::OnHead() {
  if (const std::optional<Refusal> refusal = CheckAccount()) return Refuse(*refusal);
  MHD_set_connection_option(connection_, MHD_CONNECTION_OPTION_TIMEOUT, kSecondsForSlaves);
  if (method_ == MHD_HTTP_METHOD_GET) return MHD_YES;
  if (method_ != MHD_HTTP_METHOD_PUT) return Refuse({MHD_HTTP_METHOD_NOT_ALLOWED, "only GET and PUT are served"});
  const char* const size = MHD_lookup_connection_value(connection_, MHD_HEADER_KIND, MHD_HTTP_HEADER_CONTENT_LENGTH);
  upload_.emplace(server_.shelf_, name_, size ? strtoull(size, nullptr, 10) : 0);
  return upload_->refusal() ? Refuse(*upload_->refusal()) : MHD_YES;
}

std::optional<Refusal> WebServer::Exchange::CheckAccount() const {
  using Text = std::unique_ptr<char, void (*)(void*)>;
  char* given = nullptr;
  const Text user(MHD_basic_auth_get_username_password(connection_, &given), MHD_free);
  const Text password(given, MHD_free);
  if (!user || !password) return Refusal{MHD_HTTP_UNAUTHORIZED, "the client is asked for the account"};
  if (server_.account_.Admits(user.get(), password.get())) return std::nullopt;
  return Refusal{MHD_HTTP_UNAUTHORIZED, "the user name or password is wrong"};
}

MHD_Result WebServer::Exchange::FinishUpload() {
  upload_->Finish();
  if (upload_->refusal()) return Refuse(*upload_->refusal());
  server_.log_.Info("%s: received, %I64u bytes", title_, upload_->size());
  return Answer(MHD_HTTP_CREATED);
}

MHD_Result WebServer::Exchange::SendFile() {
  const std::optional<Shelf::OpenFile> file = server_.shelf_.Open(name_);
  if (!file) return Refuse({MHD_HTTP_NOT_FOUND, "there is no such file"});
  MHD_Response* const response = MHD_create_response_from_fd64(file->size, file->descriptor);
  if (response) return Answer(MHD_HTTP_OK, response);
  close(file->descriptor);
  return MHD_NO;
}

MHD_Result WebServer::Exchange::Refuse(const Refusal& refusal) {
  constexpr char kLine[] = "%s: refused with %u: %s";
  const logging::ComponentLog& log = server_.log_;
  refusal.status >= MHD_HTTP_INTERNAL_SERVER_ERROR ? log.Error(kLine, title_, refusal.status, refusal.reason)
                                                   : log.Warning(kLine, title_, refusal.status, refusal.reason);
  return Answer(refusal.status);
}

MHD_Result WebServer::Exchange::Answer(unsigned status, MHD_Response* response) {
  is_answered_ = true;
  if (!response) response = MHD_create_response_from_buffer(0, nullptr, MHD_RESPMEM_PERSISTENT);
  if (!response) return MHD_NO;
  if (status == MHD_HTTP_UNAUTHORIZED) {
    MHD_add_response_header(response, MHD_HTTP_HEADER_WWW_AUTHENTICATE, kChallenge);
    MHD_add_response_header(response, MHD_HTTP_HEADER_CONNECTION, "close");
  }
  if (status == MHD_HTTP_METHOD_NOT_ALLOWED) MHD_add_response_header(response, MHD_HTTP_HEADER_ALLOW, "GET, PUT");
  const MHD_Result result = MHD_queue_response(connection_, status, response);
  MHD_destroy_response(response);
  return result;
}

WebServer::WebServer(int listener, Account& account, const Shelf& shelf, const logging::ComponentLog& log)
    : account_(account), shelf_(shelf), log_(log), daemon_(nullptr, MHD_stop_daemon) {
  const MHD_AccessHandlerCallback on_call = [](void* server, MHD_Connection* connection, const char* path,
                                               const char* method, const char*, const char* piece, size_t* size,
                                               void** state) {
    auto& self = *static_cast<WebServer*>(server);
    auto* exchange = static_cast<Exchange*>(*state);
    const HRESULT result = com::Guard([&]() -> HRESULT {
      if (!exchange) {
        self.Forget(SocketOf(connection));
        *state = exchange = new Exchange(self, connection, method, path);
        return exchange->OnHead();
      }
      if (*size == 0) return exchange->OnEnd();
      exchange->OnPiece({piece, std::exchange(*size, 0)});
      return MHD_YES;
    });
    if (FAILED(result)) self.log_.Error("A request has failed: %S", sys::ErrorText(result));
    return result == MHD_YES ? MHD_YES : MHD_NO;
  };
  // Only this call tells of an upload that was cut off.
  const MHD_RequestCompletedCallback on_completed = [](void*, MHD_Connection*, void** state,
                                                       MHD_RequestTerminationCode) {
    delete static_cast<Exchange*>(std::exchange(*state, nullptr));
  };
  const MHD_NotifyConnectionCallback on_connection = [](void* server, MHD_Connection* connection, void**,
                                                        MHD_ConnectionNotificationCode code) {
    auto& self = *static_cast<WebServer*>(server);
    code == MHD_CONNECTION_NOTIFY_STARTED ? self.Greet(SocketOf(connection)) : self.Forget(SocketOf(connection));
  };
  // clang-format off
  daemon_.reset(MHD_start_daemon(
      MHD_USE_POLL_INTERNAL_THREAD | MHD_USE_THREAD_PER_CONNECTION | MHD_USE_ITC, 0, nullptr, nullptr, on_call, this,
      MHD_OPTION_LISTEN_SOCKET, listener,
      MHD_OPTION_CONNECTION_LIMIT, kMostConnections,
      MHD_OPTION_CONNECTION_TIMEOUT, kSecondsForStrangers,
      MHD_OPTION_CONNECTION_MEMORY_LIMIT, kMemoryPerConnection,
      MHD_OPTION_NOTIFY_COMPLETED, on_completed, nullptr,
      MHD_OPTION_NOTIFY_CONNECTION, on_connection, this,
      MHD_OPTION_END));
  // clang-format on
}

// Slaves send their request at once, so whoever has been silent for longest gives way.
void WebServer::Greet(int client) {
  const std::lock_guard hold(silent_lock_);
  silent_.push_back(client);
  if (silent_.size() <= kMostSilent) return;
  shutdown(silent_.front(), SHUT_RDWR);
  silent_.pop_front();
}

void WebServer::Forget(int client) {
  const std::lock_guard hold(silent_lock_);
  silent_.remove(client);
}

}  // namespace publisher
