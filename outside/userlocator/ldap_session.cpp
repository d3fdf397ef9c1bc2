/*
 * Speaks LDAP through libldap over one connection, with a time limit on each step. The constructor
 * connects, encrypts if asked to, binds and settles the base; after that Search collects records
 * page by page until the server gives no further cookie. A Progress carries the deadline, the
 * remaining bytes and the records from page to page. Failures of libldap and of the server pass
 * through Check, which sorts them into lost, silent or refused, and the callers choose between a
 * retry, a pause and a plain error by that kind.
 */
#include "outside/userlocator/ldap_session.h"

#include <ldap.h>
#include <openldap.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include "outside/userlocator/tcp.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/hex.h"

namespace userlocator {
namespace {

using Kind = DirectoryError::Kind;
using Reach = Query::Reach;

constexpr timeval kTimeLimit = {.tv_sec = 5, .tv_usec = 0};
constexpr int kPageSize = 250;
constexpr ber_len_t kLargestMessage = 8'000'000;  // an entry

// The deleter is part of the type, so the pointer takes no extra room, and a null one is never
// passed to kFree.
template <class T, auto kFree>
using Owned = std::unique_ptr<T, decltype([](T* object) { kFree(object); })>;
using Message = Owned<LDAPMessage, ldap_msgfree>;
using Clock = std::chrono::steady_clock;

// A write to a server that has gone raises SIGPIPE, which would end the process.
class WithoutPipeSignal {
 public:
  WithoutPipeSignal() {
    sigemptyset(&pipe_);
    sigaddset(&pipe_, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
  }
  ~WithoutPipeSignal() {
    constexpr timespec kAtOnce = {};
    // Takes a SIGPIPE that is pending before the old mask returns, or it would be delivered at
    // that moment. The zero time makes this return at once when there is none. Guards may nest:
    // the inner one restores a mask in which the signal is still blocked.
    sigtimedwait(&pipe_, nullptr, &kAtOnce);
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
  }

 private:
  sigset_t pipe_;
  sigset_t before_;
};

Sockbuf* SocketOf(LDAP* handle) {
  Sockbuf* socket = nullptr;
  ldap_get_option(handle, LDAP_OPT_SOCKBUF, &socket);
  return socket;
}

// libldap makes the socket a blocking one during the TLS handshake, and would then wait without any limit for the rest
// of a record that has come in part. This layer below TLS leaves all waiting to the calls that have a limit.
void NeverBlockInReads(LDAP* handle) {
  // Static because the socket buffer keeps a pointer to it for as long as the connection lives.
  static Sockbuf_IO layer = {
      .sbi_setup = nullptr,
      .sbi_remove = nullptr,
      .sbi_ctrl = [](Sockbuf_IO_Desc* self, int option,
                     void* value) { return LBER_SBIOD_CTRL_NEXT(self, option, value); },
      .sbi_read = [](Sockbuf_IO_Desc* self, void* bytes, ber_len_t size) -> ber_slen_t {
        ber_socket_t socket = -1;
        ber_sockbuf_ctrl(self->sbiod_sb, LBER_SB_OPT_GET_FD, &socket);
        // MSG_DONTWAIT returns at once even on a blocking socket. The caller then sees that
        // nothing is there yet and waits with its own limit.
        return recv(socket, bytes, size, MSG_DONTWAIT);
      },
      .sbi_write = [](Sockbuf_IO_Desc* self, void* bytes,
                      ber_len_t size) { return LBER_SBIOD_WRITE_NEXT(self, bytes, size); },
      .sbi_close = nullptr,
  };
  ber_sockbuf_add_io(SocketOf(handle), &layer, LBER_SBIOD_LEVEL_PROVIDER + 1, nullptr);
}

// Runs before any socket is opened, so bad settings cost no connection.
void RequireUsable(const LdapSettings& settings) {
  const auto refuse = [](std::string_view reason) { throw DirectoryError(Kind::kRefused, reason); };
  if (settings.server.empty()) refuse("No directory server is set");
  if (settings.bind == "anonymous") return;
  if (settings.bind != "simple") refuse("The bind method '" + settings.bind + "' is not supported");
  // A server would take it for an anonymous one.
  if (settings.password.empty()) refuse("A simple bind needs a password");
}

// A null handle reads libldap's global options. The value is a copy owned by the caller, and is
// freed only after the string has been made from it.
std::string TextOption(LDAP* handle, int option) {
  char* value = nullptr;
  ldap_get_option(handle, option, &value);
  return std::string(text::View(Owned<char, ldap_memfree>(value).get()));
}

// Walks through the entry in place: the element remembers the position, and each call yields the
// next attribute. Names and values point into the message, so they are copied into the record, and
// only the element and the arrays of values are freed here.
Record ReadRecord(LDAP* handle, LDAPMessage* entry) {
  Record record;
  BerElement* element = nullptr;
  berval name = {};
  int code = ldap_get_dn_ber(handle, entry, &element, &name);
  const std::unique_ptr<BerElement, void (*)(BerElement*)> owned(element, [](BerElement* it) { ber_free(it, 0); });
  if (code == LDAP_SUCCESS) record.name.assign(name.bv_val, name.bv_len);
  while (code == LDAP_SUCCESS) {
    berval* values = nullptr;
    code = ldap_get_attribute_ber(handle, entry, element, &name, &values);
    if (code != LDAP_SUCCESS) break;
    // A null name marks the end of the attributes and is the only way out with a record. An error
    // leaves the loop and throws, so half an entry is never returned.
    if (!name.bv_val) return record;
    const Owned<berval, ber_memfree> owned_values(values);
    std::vector<std::string>& texts = record.attributes[std::string(name.bv_val, name.bv_len)];
    // The loop moves values along, while owned_values still holds the start of the array for
    // freeing.
    for (; values && values->bv_val; ++values) texts.emplace_back(values->bv_val, values->bv_len);
  }
  throw DirectoryError(Kind::kLost, "The directory's answer cannot be read");
}

// What it takes in memory, nearly.
size_t SizeOf(const Record& record) {
  size_t size = sizeof record + record.name.size();
  for (const auto& [name, values] : record.attributes) {
    size += sizeof name + sizeof values + name.size();
    for (const std::string& value : values) size += sizeof value + value.size();
  }
  return size;
}

// An error of libldap's.
int NextMessage(LDAP* handle, int search, Clock::time_point end, Message* message) {
  // Rounded up, so that a rest below one microsecond does not count as none. With 2.5 seconds left
  // the limit becomes 2 seconds and 500,000 microseconds.
  const auto left = std::chrono::ceil<std::chrono::microseconds>(end - Clock::now()).count();
  if (left <= 0) return LDAP_TIMEOUT;
  timeval limit = {.tv_sec = left / 1'000'000, .tv_usec = left % 1'000'000};
  LDAPMessage* next = nullptr;
  const int type = ldap_result(handle, search, LDAP_MSG_ONE, &limit, &next);
  message->reset(next);
  if (type > 0) return LDAP_SUCCESS;
  // ldap_result gives 0 when the time is up and leaves no error code for it; only a negative type
  // has one in the handle.
  int code = LDAP_TIMEOUT;
  if (type < 0) ldap_get_option(handle, LDAP_OPT_RESULT_CODE, &code);
  return code;
}

Owned<LDAPControl, ldap_control_free> PageControl(LDAP* handle, std::string cookie) {
  berval value = {cookie.size(), cookie.data()};
  LDAPControl* control = nullptr;
  // An empty cookie asks for the first page. The control is not critical, so a server that does
  // not know it may ignore it and send everything at once.
  ldap_create_page_control(handle, kPageSize, &value, false, &control);
  return Owned<LDAPControl, ldap_control_free>(control);
}

std::string NextCookie(LDAP* handle, LDAPMessage* answer) {
  LDAPControl** controls = nullptr;
  // The last argument leaves the answer with the caller, who still owns it.
  ldap_parse_result(handle, answer, nullptr, nullptr, nullptr, nullptr, &controls, false);
  const Owned<LDAPControl*, ldap_controls_free> owned(controls);
  LDAPControl* const page = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr);
  ber_int_t count = 0;
  berval cookie = {};
  // Without a page control in the answer there is no cookie, which ends the loop in Search.
  if (!page || ldap_parse_pageresponse_control(handle, page, &count, &cookie) != LDAP_SUCCESS) return {};
  const Owned<char, ber_memfree> bytes(cookie.bv_val);
  return bytes ? std::string(bytes.get(), cookie.bv_len) : std::string();
}

}  // namespace

DirectoryError::DirectoryError(Kind kind, std::string_view description)
    : _com_error(E_FAIL, text::FromUtf8(description)), kind(kind) {}

// The span points into this record and must not outlive it. A missing attribute looks the same as
// one without values.
std::span<const std::string> Record::Values(std::string_view attribute) const {
  const auto found = attributes.find(attribute);
  return found == attributes.end() ? std::span<const std::string>() : found->second;
}

bool Record::Has(std::string_view attribute, std::string_view value) const {
  return std::ranges::any_of(Values(attribute), [&](std::string_view own) { return text::EqualNoCase(own, value); });
}

// Makes a value harmless to the syntax of a filter by writing every other byte as a backslash and
// its hex digits: "a(b" becomes "a\28b". A star is then matched as a star and not as a wildcard.
std::string Escaped(std::string_view value) {
  std::string escaped;
  for (const char c : value) {
    if (text::IsLetter(c) || text::IsDigit(c) || c == '@' || c == '.') {
      escaped += c;
    } else {
      escaped += '\\' + text::ToHex({&c, 1});
    }
  }
  return escaped;
}

void LdapSession::Unbind::operator()(ldap* handle) const {
  const WithoutPipeSignal quiet;
  ldap_unbind_ext(handle, nullptr, nullptr);
}

// The order matters. Encryption comes before the bind, so that the password does not travel in the
// clear, and the base comes last, because looking it up is a search over the bound connection.
LdapSession::LdapSession(const LdapSettings& settings) {
  RequireUsable(settings);
  const WithoutPipeSignal quiet;
  Connect(settings);
  if (settings.is_encrypted()) Encrypt();
  Bind(settings);
  base_ = settings.base.empty() ? FirstNamingContext() : settings.base;
}

void LdapSession::Connect(const LdapSettings& settings) {
  const std::string port = !settings.port.empty() ? settings.port : settings.is_encrypted() ? "636" : "389";
  const bool is_ipv6 = settings.server.find(':') != std::string::npos;
  url_ = text::Format(is_ipv6 ? "%s://[%s]:%s" : "%s://%s:%s", settings.is_encrypted() ? "ldaps" : "ldap",
                      settings.server, port);
  int socket = -1;
  try {
    socket = ConnectWithin(std::chrono::seconds(kTimeLimit.tv_sec), settings.server, port);
  } catch (const std::runtime_error& error) {
    throw DirectoryError(Kind::kLost, url_ + ", connecting: " + error.what());
  }
  // libldap sets itself up at its first call, which no other may overlap.
  [[maybe_unused]] static const std::string first_call = TextOption(nullptr, LDAP_OPT_URI);
  LDAP* handle = nullptr;
  const int code = ldap_init_fd(socket, LDAP_PROTO_TCP, url_.c_str(), &handle);
  // The handle takes over the socket only on success; until then it has to be closed here.
  if (code != LDAP_SUCCESS) close(socket);
  Check(code, "connecting");
  handle_.reset(handle);

  // Anything but "2" means version 3. With version 2, SearchPage does without paging.
  const int version = settings.version == "2" ? LDAP_VERSION2 : LDAP_VERSION3;
  ldap_set_option(handle, LDAP_OPT_PROTOCOL_VERSION, &version);
  // Otherwise libldap would follow referrals to other servers by itself.
  ldap_set_option(handle, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
  ldap_set_option(handle, LDAP_OPT_RESTART, LDAP_OPT_ON);
  ldap_set_option(handle, LDAP_OPT_NETWORK_TIMEOUT, &kTimeLimit);
  // This one limits the calls that wait for their answer themselves, such as the bind.
  ldap_set_option(handle, LDAP_OPT_TIMEOUT, &kTimeLimit);
  ber_len_t largest = kLargestMessage;
  ber_sockbuf_ctrl(SocketOf(handle), LBER_SB_OPT_SET_MAX_INCOMING, &largest);
}

// With the authorities that libldap trusts, but never without the check, whatever its settings say.
void LdapSession::Encrypt() {
  // libldap does not tell which of the two has failed.
  constexpr std::string_view kStep = "in the TLS handshake, which needs a trusted certificate with the server's name";
  LDAP* const handle = handle_.get();
  // A new handle does not inherit these paths from the global options, and the context made below
  // takes its authorities from the handle.
  for (const int option : {LDAP_OPT_X_TLS_CACERTFILE, LDAP_OPT_X_TLS_CACERTDIR, LDAP_OPT_X_TLS_CRLFILE}) {
    const std::string path = TextOption(nullptr, option);
    if (!path.empty()) ldap_set_option(handle, option, path.c_str());
  }
  const int demand = LDAP_OPT_X_TLS_HARD, as_client = 0;
  ldap_set_option(handle, LDAP_OPT_X_TLS_REQUIRE_CERT, &demand);
  // The context is built from the options as they are now, so this has to follow them.
  // ldap_set_option does not return an LDAP code, hence the translation for Check.
  Check(ldap_set_option(handle, LDAP_OPT_X_TLS_NEWCTX, &as_client) == 0 ? LDAP_SUCCESS : LDAP_LOCAL_ERROR, kStep);
  NeverBlockInReads(handle);
  // Only so does the handshake keep to the time limit.
  ldap_set_option(handle, LDAP_OPT_CONNECT_ASYNC, LDAP_OPT_ON);
  const int code = ldap_install_tls(handle);
  ldap_set_option(handle, LDAP_OPT_CONNECT_ASYNC, LDAP_OPT_OFF);
  Check(code, kStep);
}

// RequireUsable has left only two methods. An anonymous bind is a simple one with an empty user
// and password.
void LdapSession::Bind(const LdapSettings& settings) {
  const bool is_simple = settings.bind == "simple";
  std::string password = is_simple ? settings.password : "";
  berval credentials = {password.size(), password.data()};
  const char* const user = is_simple ? settings.user.c_str() : "";
  Check(ldap_sasl_bind_s(handle_.get(), user, LDAP_SASL_SIMPLE, &credentials, nullptr, nullptr, nullptr), "binding");
}

// Works while base_ is still empty, because a search for a single entry uses the name in the query
// instead. The first context named wins.
std::string LdapSession::FirstNamingContext() {
  constexpr const char* kContexts[] = {"namingContexts", nullptr};
  for (const Record& root : Search({Reach::kEntry, kContexts}).records) {
    for (const std::string& context : root.Values(kContexts[0])) return context;
  }
  throw DirectoryError(Kind::kRefused, url_ + " names no base, and none is set");
}

// Of a search that may need several pages.
struct LdapSession::Progress {
  // Both limits are for the whole search, not for one page.
  const Clock::time_point end;
  size_t bytes_left;
  std::string cookie = {};  // tells the server which page is wanted; empty behind the last
  Found found = {};
};

Found LdapSession::Search(const Query& query) {
  const WithoutPipeSignal quiet;
  Progress progress = {Clock::now() + query.most_time, query.most_bytes};
  do {
    SearchPage(query, &progress);
  } while (!progress.cookie.empty());
  return std::move(progress.found);
}

void LdapSession::SearchPage(const Query& query, Progress* progress) {
  LDAP* const handle = handle_.get();
  const bool is_entry = query.reach == Reach::kEntry;
  int version = 0;
  ldap_get_option(handle, LDAP_OPT_PROTOCOL_VERSION, &version);
  const bool is_paged = query.reach == Reach::kPaged && version >= LDAP_VERSION3;
  // Taking the cookie out leaves it empty, so the search ends after this page unless the answer
  // brings a new one.
  const auto page = is_paged ? PageControl(handle, std::exchange(progress->cookie, {})) : nullptr;
  LDAPControl* controls[] = {page.get(), nullptr};
  const std::string& base = is_entry ? query.name : base_;
  const std::string step = "searching '" + base + "'";
  // A page gets 5 seconds, but no more than the search has left. Of 12 seconds in all, a page
  // begun at 0 may last until 5, and one begun at 9 until 12.
  const Clock::time_point end = std::min(progress->end, Clock::now() + std::chrono::seconds(kTimeLimit.tv_sec));
  timeval limit = kTimeLimit;
  int search = 0;
  Check(ldap_search_ext(handle, base.c_str(), is_entry ? LDAP_SCOPE_BASE : LDAP_SCOPE_SUBTREE, query.filter.c_str(),
                        const_cast<char**>(query.attributes), false, controls, nullptr, &limit,
                        query.reach == Reach::kFirst ? 1 : LDAP_NO_LIMIT, &search),
        step);

  Message answer;
  for (;;) {
    // The end is the same for all messages of the page, so a server that sends them slowly gains
    // no time.
    Check(NextMessage(handle, search, end, &answer), step);
    const int type = ldap_msgtype(answer.get());
    if (type == LDAP_RES_SEARCH_RESULT) break;
    // References to other servers arrive among the entries and are passed over.
    if (type != LDAP_RES_SEARCH_ENTRY) continue;
    Record record = ReadRecord(handle, answer.get());
    const size_t size = SizeOf(record);
    // Compared before subtracting, since the unsigned rest would wrap. With 1000 bytes left, a
    // record of 600 leaves 400, and a second one of 600 fails the whole search. The answers still
    // to come do no harm, as WithSession does not keep a connection after an error.
    if (size > progress->bytes_left)
      throw DirectoryError(Kind::kSilent, url_ + ", " + step + ": The answer has no end");
    progress->bytes_left -= size;
    progress->found.records.push_back(std::move(record));
  }
  int code = LDAP_SUCCESS;
  // Two results are at work here: the returned one tells whether the answer could be read, and
  // code is what the server says of the search.
  Check(ldap_parse_result(handle, answer.get(), &code, nullptr, nullptr, nullptr, nullptr, false), step);
  // For a single entry these codes mean that it is not there, which is an empty result and no
  // error.
  if (is_entry && (code == LDAP_NO_SUCH_OBJECT || code == LDAP_INVALID_DN_SYNTAX || code == LDAP_REFERRAL)) return;
  // Reaching the size limit is no error either; the records so far are kept. A kFirst search with
  // two matches gets one record and is_whole false.
  progress->found.is_whole = code != LDAP_SIZELIMIT_EXCEEDED;
  if (progress->found.is_whole) Check(code, step);
  if (is_paged && progress->found.is_whole) progress->cookie = NextCookie(handle, answer.get());
}

void LdapSession::Check(int code, std::string_view step) const {
  if (code == LDAP_SUCCESS) return;
  std::string description = text::Format("%s, %s: %s", url_, step, ldap_err2string(code));
  // There is no handle yet when ldap_init_fd fails, and thus no message from the server.
  const std::string words = handle_ ? TextOption(handle_.get(), LDAP_OPT_DIAGNOSTIC_MESSAGE) : "";
  if (!words.empty() && words != "(unknown error code)") description += " (" + words + ")";
  // LDAP_TIMEOUT is negative like all of libldap's own errors, so it has to be picked out before
  // the test below would call it lost.
  if (code == LDAP_TIMEOUT || code == LDAP_TIMELIMIT_EXCEEDED) throw DirectoryError(Kind::kSilent, description);
  // Codes below zero come from libldap itself, such as -1 for a server that is down, and mean a
  // lost connection. One like 49, for wrong credentials, is the server's answer and so a refusal.
  // WithSession retries only after a loss on an idle connection.
  throw DirectoryError(LDAP_API_ERROR(code) || code == LDAP_UNAVAILABLE ? Kind::kLost : Kind::kRefused, description);
}

}  // namespace userlocator
