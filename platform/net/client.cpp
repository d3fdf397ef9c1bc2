/*
 * Sends requests by HTTP and FTP through libcurl, one at a time on the caller's thread. Send turns
 * a request into options of one long-lived handle, and Run drives the transfer until it ends,
 * fails, falls silent or is aborted. Meanwhile libcurl calls back into the session, which passes
 * the body on, tells events and notes in the shared `exchange_` what has happened. Judge reads
 * those notes together with libcurl's code to make the Response. Options set in the constructor
 * hold for the whole session; the others have to be set anew for each request, or the last one's
 * would linger.
 */
#include "platform/net/client.h"

#include <curl/curl.h>
#include <netdb.h>
#include <unistd.h>

#include <set>

#include "platform/net/answer_head.h"
#include "platform/net/url.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"
#include "platform/text/format.h"

namespace net {
namespace {

using Clock = std::chrono::steady_clock;

constexpr long kMostRedirections = 5;
constexpr long kBufferSize = 256 << 10;
// A server that sends a byte now and then is not silent, and would never end. It has ten times as long as a silent one.
constexpr long kSlowestRate = 100, kPatience = 10;
// After an FTP server's very quick answer to EPSV, libcurl has the data connection to open and asks for no wake-up.
constexpr std::chrono::milliseconds kLongestPoll(200);

// Judge comes here when no refusal by status explains the failure. libcurl has one code for a
// connection and for an answer that takes too long, so `has_sent` tells them apart. Codes not
// named here, such as that of a bad certificate, count as broken.
Response::Outcome OutcomeOf(CURLcode code, bool has_sent) {
  switch (code) {
    case CURLE_URL_MALFORMAT:
    case CURLE_UNSUPPORTED_PROTOCOL:
      return Response::kBadAddress;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
      return Response::kUnknownHost;
    case CURLE_COULDNT_CONNECT:
      return Response::kNoConnection;
    case CURLE_OPERATION_TIMEDOUT:
      return has_sent ? Response::kTimedOut : Response::kNoConnection;
    case CURLE_TOO_MANY_REDIRECTS:
    case CURLE_LOGIN_DENIED:
    case CURLE_REMOTE_ACCESS_DENIED:
    case CURLE_REMOTE_FILE_NOT_FOUND:
      return Response::kRefused;
    default:
      return Response::kBroken;
  }
}

// Null sends libcurl back to its default, which for the user agent is to send no such field. The
// pointer is good for as long as `text` is.
const char* NullIfEmpty(const std::string& text) {
  return text.empty() ? nullptr : text.c_str();
}

// libcurl reads a proxy's credentials as parts of a URL.
Login Escaped(const Login& login) {
  // A % would be read as the start of an escape: the password a%41 would arrive as aA if it were
  // not passed as a%2541.
  return {login.scheme, EscapePath(login.user), EscapePath(login.password)};
}

std::string TextOf(const curl_sockaddr& address) {
  char text[NI_MAXHOST] = "";
  // NI_NUMERICHOST keeps this from asking a name server. The text begins empty for the case that
  // the call fails.
  getnameinfo(&address.addr, address.addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
  return text;
}

}  // namespace

// It runs in libcurl's interface for many transfers, as only that one can wait for something else beside them. The
// handle is never reset, for it holds a server's Digest challenge; so each request sets all that another one may have.
class Client::Session {
 public:
  explicit Session(ClientOptions options);
  ~Session();
  Response Send(const Request& request, const Take& take);

 private:
  // What belongs to the request that runs.
  struct Exchange {
    // The references point at the arguments of Send, so an Exchange must not outlive that call.
    const Request& request;
    const Take& take;
    const bool is_ftp = text::ToLowerAscii(request.url).starts_with("ftp:");
    // libcurl keeps a pointer to this list and no copy, so it has to live until the handle has
    // left the loop.
    std::unique_ptr<curl_slist, void (*)(curl_slist*)> fields{nullptr, curl_slist_free_all};
    AnswerHead head = {};
    // The start of the present silence. Resolving and opening sockets do not move it, so together
    // they share one `timeout`; later a piece of file, head or body does.
    Clock::time_point last_heard = Clock::now();
    ULONGLONG received = 0;
    // Set when a socket is opened and cleared when the connection is ready, so a connection that
    // is used again tells no kConnected.
    bool is_new_connection = false;
    bool is_sending = false;
    // Stays set through redirections. Once it is, running out of time means a silent server and no
    // longer a missing connection.
    bool has_sent = false;
    bool left_unread = false;  // the rest of an answer that is no success
    bool declined = false;
  };

  void SetCallbacks();
  void SetRequest();
  void SetMethod();
  void SetLogin(const Login& login, CURLoption scheme, CURLoption user, CURLoption password);
  Response Run();
  Response Judge(CURLcode code) const;

  void Tell(NetworkEvent event, const std::string& subject = {}) const;
  void TellSent();
  int OnResolving();
  curl_socket_t OnOpen(const curl_sockaddr& address);
  int OnClose(curl_socket_t socket);
  int OnReady(const char* address);
  size_t OnFileWanted(char* buffer, size_t size);
  size_t OnHeader(std::string_view line);
  size_t OnBody(std::string_view piece);

  // An exception must not pass through libcurl: it gets `failure`, and Run throws.
  template <class Result, class Call>
  static Result Shielded(void* session, Result failure, Call call) {
    auto& self = *static_cast<Session*>(session);
    try {
      return call(self);
    } catch (...) {
      self.thrown_ = std::current_exception();
      return failure;
    }
  }
  // curl_easy_setopt is variadic and converts nothing, so the value must have the very type that
  // libcurl expects: hence 1L, long(...) and curl_off_t(...) at the calls.
  template <class Value>
  void Set(CURLoption option, Value value) {
    // A handle that curl_easy_init could not make is null, and fails here too.
    if (curl_easy_setopt(handle_.get(), option, value) != CURLE_OK) throw std::bad_alloc();
  }

  const ClientOptions options_;
  std::optional<Exchange> exchange_;
  std::set<curl_socket_t> sockets_;
  std::exception_ptr thrown_;
  char error_[CURL_ERROR_SIZE] = "";
  // Members go in reverse order, so the loop and the handle are cleaned up first. That can still
  // close connections and so call OnClose, which needs `sockets_` and `options_`; they have to
  // stay declared above these two.
  const std::unique_ptr<CURL, void (*)(CURL*)> handle_{curl_easy_init(), curl_easy_cleanup};
  const std::unique_ptr<CURLM, CURLMcode (*)(CURLM*)> loop_{curl_multi_init(), curl_multi_cleanup};
};

Client::Session::Session(ClientOptions options) : options_(std::move(options)) {
  Set(CURLOPT_PROTOCOLS_STR, "http,https,ftp");
  Set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
  Set(CURLOPT_FOLLOWLOCATION, 1L);
  Set(CURLOPT_MAXREDIRS, kMostRedirections);
  // One CWD takes the whole folder path, instead of one for each folder in it.
  Set(CURLOPT_FTP_FILEMETHOD, long(CURLFTPMETHOD_SINGLECWD));
  Set(CURLOPT_USERAGENT, NullIfEmpty(options_.user_agent));
  // The empty text matters here: it turns proxies off, while null would let the environment name
  // one. NOPROXY is set for the same reason.
  Set(CURLOPT_PROXY, options_.proxy.c_str());
  Set(CURLOPT_NOPROXY, "");
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_QUICK_EXIT, 1L);  // else an abort waits for the name servers
  Set(CURLOPT_BUFFERSIZE, kBufferSize);
  Set(CURLOPT_LOW_SPEED_LIMIT, kSlowestRate);  // bytes a second
  // Whole seconds are wanted, and 0 would switch the check off. A timeout of 50 ms gives 500 ms,
  // which is rounded up to 1 second; 30 seconds give 300.
  Set(CURLOPT_LOW_SPEED_TIME, long(std::chrono::ceil<std::chrono::seconds>(kPatience * options_.timeout).count()));
  Set(CURLOPT_ERRORBUFFER, error_);
  // As for every other TLS connection of the suite.
  if (const char* const trusted = getenv("SSL_CERT_FILE")) Set(CURLOPT_CAINFO, trusted);
  SetCallbacks();
}

// libcurl says QUIT to an FTP server, and would wait for its answer.
Client::Session::~Session() {
  // With the reading side shut, a wait for an answer finds the end at once, while QUIT can still
  // be written. Closing is left to libcurl.
  for (const curl_socket_t socket : sockets_) shutdown(socket, SHUT_RD);
}

void Client::Session::SetCallbacks() {
  const auto set = [&](CURLoption function, CURLoption data, auto call) {
    // The plus makes a plain function pointer of the lambda, as a closure cannot go through a
    // variadic call. So the lambdas capture nothing and find the session in their data argument.
    Set(function, +call);
    Set(data, this);
  };
  set(CURLOPT_RESOLVER_START_FUNCTION, CURLOPT_RESOLVER_START_DATA, [](void*, void*, void* session) {
    return Shielded(session, 1, [](Session& self) { return self.OnResolving(); });
  });
  set(CURLOPT_OPENSOCKETFUNCTION, CURLOPT_OPENSOCKETDATA, [](void* session, curlsocktype, curl_sockaddr* address) {
    return Shielded(session, CURL_SOCKET_BAD, [&](Session& self) { return self.OnOpen(*address); });
  });
  set(CURLOPT_CLOSESOCKETFUNCTION, CURLOPT_CLOSESOCKETDATA, [](void* session, curl_socket_t socket) {
    return Shielded(session, 1, [&](Session& self) { return self.OnClose(socket); });
  });
  set(CURLOPT_PREREQFUNCTION, CURLOPT_PREREQDATA, [](void* session, char* address, char*, int, int) {
    return Shielded(session, CURL_PREREQFUNC_ABORT, [&](Session& self) { return self.OnReady(address); });
  });
  set(CURLOPT_READFUNCTION, CURLOPT_READDATA, [](char* buffer, size_t, size_t size, void* session) {
    return Shielded<size_t>(session, CURL_READFUNC_ABORT,
                            [&](Session& self) { return self.OnFileWanted(buffer, size); });
  });
  set(CURLOPT_SEEKFUNCTION, CURLOPT_SEEKDATA, [](void* session, curl_off_t distance, int whence) {
    // libcurl asks for this when it has to send a body again that it has already begun to read,
    // for instance after a redirection.
    sys::File* const file = static_cast<Session*>(session)->exchange_->request.file;
    return file && file->Seek(distance, whence) ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
  });
  set(CURLOPT_HEADERFUNCTION, CURLOPT_HEADERDATA, [](char* line, size_t, size_t size, void* session) {
    // The unnamed argument is the size of an element, which is 1, so `size` is the number of
    // bytes. The line is not ended by a zero.
    return Shielded<size_t>(session, CURL_WRITEFUNC_ERROR, [&](Session& self) { return self.OnHeader({line, size}); });
  });
  set(CURLOPT_WRITEFUNCTION, CURLOPT_WRITEDATA, [](char* piece, size_t, size_t size, void* session) {
    return Shielded<size_t>(session, CURL_WRITEFUNC_ERROR, [&](Session& self) { return self.OnBody({piece, size}); });
  });
}

Response Client::Session::Send(const Request& request, const Take& take) {
  exchange_.emplace(request, take);
  const auto leave = [](Session* self) {
    // The handle leaves the loop before the exchange goes, since until then libcurl may use the
    // list of fields. This runs on every way out, by an exception as well, and libcurl allows it
    // for a handle that was never added.
    curl_multi_remove_handle(self->loop_.get(), self->handle_.get());
    self->exchange_.reset();
  };
  const std::unique_ptr<Session, decltype(leave)> running(this);
  // A request that is sent again after a challenge brings the same file, which the first attempt
  // may have read to its end.
  if (request.file && !request.file->Seek(0, SEEK_SET)) return {Response::kBroken, 0, 0, "The file cannot be read"};
  SetRequest();
  if (curl_multi_add_handle(loop_.get(), handle_.get()) != CURLM_OK) throw std::bad_alloc();
  return Run();
}

void Client::Session::SetRequest() {
  const Request& request = exchange_->request;
  Set(CURLOPT_URL, request.url.c_str());
  // The scheme is compared in lower case, as HTTPS: is valid too. From ftp and http a redirection
  // may lead to either kind of HTTP.
  Set(CURLOPT_REDIR_PROTOCOLS_STR, text::ToLowerAscii(request.url).starts_with("https:") ? "https" : "http,https");
  SetMethod();
  for (const std::string& field : request.fields) {
    curl_slist* const first = curl_slist_append(exchange_->fields.get(), field.c_str());
    if (!first) throw std::bad_alloc();
    // Appending to a list that is not empty returns the same first element. Resetting to it again
    // would free the list while it is in use.
    if (!exchange_->fields) exchange_->fields.reset(first);
  }
  Set(CURLOPT_HTTPHEADER, exchange_->fields.get());
  SetLogin(request.login, CURLOPT_HTTPAUTH, CURLOPT_USERNAME, CURLOPT_PASSWORD);
  SetLogin(Escaped(request.proxy_login), CURLOPT_PROXYAUTH, CURLOPT_PROXYUSERNAME, CURLOPT_PROXYPASSWORD);
  // "-" makes the server connect to this machine's own address; null goes back to passive mode
  // after an active request.
  Set(CURLOPT_FTPPORT, request.ftp.active && options_.proxy.empty() ? "-" : nullptr);
  Set(CURLOPT_HTTPPROXYTUNNEL, long(request.ftp.tunnel));
  Set(CURLOPT_TRANSFERTEXT, long(request.ftp.as_text));
}

void Client::Session::SetMethod() {
  const Request& request = exchange_->request;
  // This also takes back the NOBODY or UPLOAD of the request before, so it has to come first.
  Set(CURLOPT_HTTPGET, 1L);
  if (request.method == Request::kHead) Set(CURLOPT_NOBODY, 1L);
  if (request.method == Request::kPost) {
    // Without the size libcurl would stop at the first zero byte. The body itself is not copied
    // and has to last as long as the transfer.
    Set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
    Set(CURLOPT_POSTFIELDS, request.body.c_str());
  }
  if (request.method == Request::kPut) {
    Set(CURLOPT_UPLOAD, 1L);
    // With -1 the size is unknown, and over HTTP/1.1 the file goes out in chunks. A kPut needs its
    // `file`.
    Set(CURLOPT_INFILESIZE_LARGE, curl_off_t(request.file->Size().value_or(-1)));
  }
}

void Client::Session::SetLogin(const Login& login, CURLoption scheme, CURLoption user, CURLoption password) {
  Set(scheme, login.scheme == kDigest ? CURLAUTH_DIGEST : CURLAUTH_BASIC);
  // Any other scheme sets both to null, which also removes the login of the request before.
  const bool is_sent = login.scheme == kBasic || login.scheme == kDigest;
  Set(user, is_sent ? login.user.c_str() : nullptr);
  Set(password, is_sent ? login.password.c_str() : nullptr);
}

Response Client::Session::Run() {
  curl_waitfd abort = {options_.abort ? options_.abort->descriptor() : -1, CURL_WAIT_POLLIN, 0};
  for (int count = 0;;) {
    // Looked at before libcurl does anything, so a signal that is already there keeps the request
    // from starting.
    if (options_.abort && sys::WaitFor(*options_.abort, 0)) return {Response::kAborted, 0, 0, "Aborted"};
    if (curl_multi_perform(loop_.get(), &count) != CURLM_OK) throw std::bad_alloc();
    // Comes before the end is judged, for libcurl would report just the failure value that
    // Shielded gave it. The exchange empties `thrown_`, so that the next request does not throw it
    // again.
    if (thrown_) std::rethrow_exception(std::exchange(thrown_, nullptr));
    TellSent();
    if (const CURLMsg* const end = curl_multi_info_read(loop_.get(), &count)) return Judge(end->data.result);
    // Rounded up, so that a last 0.4 ms becomes a wait of 1 ms and not a timeout that comes too
    // early.
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(exchange_->last_heard + options_.timeout - Clock::now());
    if (left.count() <= 0 && exchange_->has_sent) return {Response::kTimedOut, 0, 0, "The server is silent"};
    if (left.count() <= 0) return {Response::kNoConnection, 0, 0, "No connection came about in time"};
    // The abort's descriptor is polled with the sockets, so it need not wait for the poll to run
    // out. With 25,000 ms left the poll still ends after 200.
    curl_multi_poll(loop_.get(), &abort, options_.abort ? 1 : 0, int(std::min(left, kLongestPoll).count()), nullptr);
  }
}

// The order counts, as the call-backs stop a transfer by failing it. A declined body would
// otherwise look broken, and so would a 404 whose page is left unread. A 304 has no body and ends
// with CURLE_OK, yet is no success either.
Response Client::Session::Judge(CURLcode code) const {
  const AnswerHead& head = exchange_->head;
  if (exchange_->declined) return {Response::kDeclined, head.status(), 0, "Aborted"};
  // Whatever goes wrong behind a refusal, such as a tunnel that is not opened, follows from it.
  if (head.status() >= 400 || exchange_->left_unread || (code == CURLE_OK && head.status() >= 300)) {
    return {Response::kAnswered, head.status(), head.offered(),
            text::Format("The server answered with %d", head.status())};
  }
  if (code != CURLE_OK)
    return {OutcomeOf(code, exchange_->has_sent), 0, 0, *error_ ? error_ : curl_easy_strerror(code)};
  // FTP has no status of HTTP, so its success is given one that `succeeded` accepts.
  return {Response::kAnswered, exchange_->is_ftp ? 200 : head.status()};
}

void Client::Session::Tell(NetworkEvent event, const std::string& subject) const {
  if (options_.on_event) options_.on_event(event, subject);
}

void Client::Session::TellSent() {
  // OnReady comes just before the request goes out, so the event is told later: after libcurl has
  // gone on, or at the first line of the answer if that comes within the same step. The exchange
  // keeps it from being told twice.
  if (std::exchange(exchange_->is_sending, false)) Tell(NetworkEvent::kRequestSent);
}

int Client::Session::OnResolving() {
  const char* url = "";
  curl_easy_getinfo(handle_.get(), CURLINFO_EFFECTIVE_URL, &url);
  // What is resolved is the next hop: with the proxy "cache:3128" that is "cache", whatever the
  // request's address. Without one the effective address follows redirections.
  const std::string next_hop = options_.proxy.empty() ? url : "http://" + options_.proxy;
  Tell(NetworkEvent::kResolving, std::string(SplitUrl(next_hop).host));
  return 0;
}

curl_socket_t Client::Session::OnOpen(const curl_sockaddr& address) {
  // libcurl may try several addresses in turn. The first one tells kResolved and kConnecting, the
  // next just kConnecting.
  if (!std::exchange(exchange_->is_new_connection, true)) Tell(NetworkEvent::kResolved, TextOf(address));
  Tell(NetworkEvent::kConnecting, TextOf(address));
  const curl_socket_t opened = socket(address.family, address.socktype | SOCK_CLOEXEC, address.protocol);
  if (opened != CURL_SOCKET_BAD) sockets_.insert(opened);
  return opened;
}

int Client::Session::OnClose(curl_socket_t socket) {
  // Forgotten before it is closed, because another thread may be given the same number right
  // after. This can run with no request under way, so `exchange_` must not be used here.
  sockets_.erase(socket);
  const int result = close(socket);
  Tell(NetworkEvent::kClosed);
  return result;
}

// Runs when a connection is ready and before each request on it, those after a redirection
// included. After a 401 the abort here ends the transfer, and Judge still reports the 401 with the
// schemes on offer.
int Client::Session::OnReady(const char* address) {
  // libcurl would answer a challenge by itself.
  if (exchange_->head.status() >= 400) return CURL_PREREQFUNC_ABORT;
  if (std::exchange(exchange_->is_new_connection, false)) Tell(NetworkEvent::kConnected, address);
  exchange_->is_sending = exchange_->has_sent = true;
  exchange_->last_heard = Clock::now();
  return CURL_PREREQFUNC_OK;
}

size_t Client::Session::OnFileWanted(char* buffer, size_t size) {
  sys::File& file = *exchange_->request.file;
  const std::optional<size_t> count = file.Read(buffer, size);
  if (!count) return CURL_READFUNC_ABORT;
  // The position in the file is told and not a sum, so it stays right when libcurl has gone back
  // to the start.
  if (options_.on_progress) options_.on_progress(file.Seek(0, SEEK_CUR).value_or(0), file.Size());
  exchange_->last_heard = Clock::now();
  return *count;
}

size_t Client::Session::OnHeader(std::string_view line) {
  TellSent();
  if (exchange_->head.Read(line)) Tell(NetworkEvent::kResponseReceived);
  exchange_->last_heard = Clock::now();
  return line.size();
}

size_t Client::Session::OnBody(std::string_view piece) {
  Exchange& exchange = *exchange_;
  // Failing here saves reading the page of an error or a redirection. The flag lets Judge see that
  // the failure was wanted.
  exchange.left_unread = exchange.head.status() >= 300;
  if (exchange.left_unread) return CURL_WRITEFUNC_ERROR;
  exchange.declined = exchange.take && !exchange.take(piece);
  if (exchange.declined) return CURL_WRITEFUNC_ERROR;
  exchange.received += piece.size();
  // For an upload OnFileWanted tells the progress, and the bytes of the answer must not mix with
  // it. A length that the server does not give arrives as -1 and is passed on as no total.
  if (options_.on_progress && !exchange.request.file) {
    curl_off_t total = -1;
    curl_easy_getinfo(handle_.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &total);
    options_.on_progress(exchange.received, total < 0 ? std::nullopt : std::optional<ULONGLONG>(total));
  }
  // Set after `take` has returned, so the time the caller spends on a piece does not count as the
  // server's silence.
  exchange.last_heard = Clock::now();
  return piece.size();
}

Client::Client(ClientOptions options) : session_(std::make_unique<Session>(std::move(options))) {}

Client::~Client() = default;

Response Client::Send(const Request& request, const Take& take) {
  return session_->Send(request, take);
}

std::string EscapePath(std::string_view path) {
  // The slash stays, so a whole path can be passed: "a b/c#d" becomes "a%20b/c%23d". A % is
  // escaped as well, so a path must not be passed through twice.
  return text::PercentEncoded(path, "/-._~");
}

}  // namespace net
