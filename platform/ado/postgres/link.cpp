/*
 * Drives libpq through its non-blocking calls, so that each wait is cut into short polls with a
 * look at the deadline and at the caller's cancellation between them. A statement is sent, flushed
 * and then read to its last result, or up to the point where a COPY wants data. An error that the
 * server reports for a statement leaves the link usable. Time-outs, cancellations and failures of
 * the connection go through GiveUp, which closes it, and later calls that need it then throw.
 */
#include "platform/ado/postgres/link.h"

#include <netdb.h>
#include <poll.h>

#include <future>
#include <thread>

#include "platform/com/error.h"
#include "platform/net/this_machine.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado::postgres {
namespace {

constexpr int kMillisecondsBetweenLooks = 50;  // at whether the wait is cancelled
constexpr std::chrono::seconds kGraceOfCommit(2);

// Without the rest of the server's message, which may repeat the values of a record.
[[noreturn]] void Fail(const PGresult* result) {
  const std::string_view state = text::View(PQresultErrorField(result, PG_DIAG_SQLSTATE));
  const char* const words = PQresultErrorField(result, PG_DIAG_MESSAGE_PRIMARY);
  constexpr std::string_view kNoRight = "42501";
  // Class 42 holds the errors in a statement, but also the missing right, which isn't the fault of
  // its text.
  throw _com_error(state.starts_with("42") && state != kNoRight ? kBadStatement : E_FAIL,
                   text::FromUtf8(text::Trim(text::View(words ? words : PQresultErrorMessage(result)))));
}

// libpq asks the name servers here, and nothing ends its wait for them. So it has a thread that can be left behind.
std::future<std::unique_ptr<PGconn, Closer>> StartToConnect(Settings settings) {
  // The task owns the values, because it may outlive the caller. The keywords are mere pointers
  // and have to be literals for the same reason.
  std::packaged_task start([settings = std::move(settings)] {
    std::vector<const char*> keywords, values;
    for (const auto& [keyword, value] : settings) {
      keywords.push_back(keyword);
      values.push_back(value.c_str());
    }
    keywords.push_back(nullptr);
    values.push_back(nullptr);
    // The last argument keeps libpq from reading a database name with "=" in it as a whole
    // connection string.
    return std::unique_ptr<PGconn, Closer>(PQconnectStartParams(keywords.data(), values.data(), false));
  });
  auto started = start.get_future();
  // Unlike that of std::async, this future doesn't wait when it is dropped. A connection that
  // arrives after the caller has given up is closed along with the task's result.
  std::thread(std::move(start)).detach();
  return started;
}

// A socket's folder has no address.
bool LeadsElsewhere(const PGconn* connection) {
  const char* const address = PQhostaddr(connection);
  if (text::View(address).empty()) return false;
  addrinfo wanted = {}, *found = nullptr;
  // Only a numeric address is parsed, so this asks no name server. One that can't be parsed counts
  // as elsewhere.
  wanted.ai_flags = AI_NUMERICHOST;
  if (getaddrinfo(address, nullptr, &wanted, &found) != 0) return true;
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, freeaddrinfo);
  return !net::IsOnThisMachine(*found->ai_addr, found->ai_addrlen);
}

// The certificates are those that every other connection of the suite trusts.
Settings WithCheckedServer(Settings settings) {
  const char* const trusted = getenv("SSL_CERT_FILE");
  settings.insert(settings.end(), {{"sslmode", "verify-full"},
                                   {"sslrootcert", trusted ? trusted : "/etc/ssl/certs/ca-certificates.crt"}});
  return settings;
}

}  // namespace

Link::Link(const Settings& settings, Options options) : options_(std::move(options)) {
  const Deadline deadline = std::chrono::steady_clock::now() + options_.connection_timeout;
  // The first attempt asks for no certificate and stops as soon as the address is on another
  // machine. The second starts afresh with the check of the server. Both share one deadline.
  if (!Connect(settings, Servers::kOnThisMachine, deadline)) {
    Connect(WithCheckedServer(settings), Servers::kAnywhere, deadline);
  }
  PQsetnonblocking(connection(), true);
}

bool Link::Connect(const Settings& settings, Servers servers, Deadline deadline) {
  auto started = StartToConnect(settings);
  while (started.wait_for(std::chrono::milliseconds(kMillisecondsBetweenLooks)) != std::future_status::ready) {
    GiveUpIfOver(deadline);
  }
  connection_ = started.get();
  if (!connection_) throw std::bad_alloc();
  // By default libpq prints the server's notices to stderr.
  PQsetNoticeProcessor(
      connection(), [](void*, const char*) {}, nullptr);

  // Before the first poll, libpq wants to be treated as if it had asked to write.
  PostgresPollingStatusType status =
      PQstatus(connection()) == CONNECTION_BAD ? PGRES_POLLING_FAILED : PGRES_POLLING_WRITING;
  for (; status != PGRES_POLLING_OK; status = PQconnectPoll(connection())) {
    if (status == PGRES_POLLING_FAILED) GiveUp(E_FAIL, PQerrorMessage(connection()));
    // Looked at before each poll, because libpq may go on to another address of the same host.
    if (servers == Servers::kOnThisMachine && LeadsElsewhere(connection())) return false;
    Await(status == PGRES_POLLING_READING ? POLLIN : POLLOUT, deadline);
  }
  return true;
}

Result Link::Run(const std::string& statement, const Parameters& parameters) {
  const auto refuse_zero = [](const std::string& text) {
    // libpq takes C strings and would silently cut the text at the zero.
    if (text.find('\0') != text.npos)
      throw _com_error(kInvalidArgument, u"The server takes no text with a zero in it.");
    return text.c_str();
  };
  std::vector<const char*> values;
  for (const std::optional<std::string>& value : parameters) values.push_back(value ? refuse_zero(*value) : nullptr);
  return TakeResults(PQsendQueryParams(connection(), refuse_zero(statement), int(values.size()), nullptr, values.data(),
                                       nullptr, nullptr, 0));
}

Result Link::RunScript(const std::string& statements) {
  return TakeResults(PQsendQuery(connection(), statements.c_str()));
}

// The server commits whether or not we hear it, and a caller who doesn't would store the same rows again.
void Link::Commit() {
  // For this time a cancellation is ignored, but the command's deadline still counts.
  cancellable_from_ = std::chrono::steady_clock::now() + kGraceOfCommit;
  RunScript("COMMIT");
  cancellable_from_ = {};
}

void Link::PutCopyData(std::string_view data) {
  if (PQputCopyData(connection(), data.data(), int(data.size())) != 1) GiveUp(E_FAIL, PQerrorMessage(connection()));
  // Sending each piece at once keeps the copy from piling up in libpq's memory. Every piece has a
  // deadline of its own.
  Flush(CommandDeadline());
}

void Link::EndCopy(const char* why_it_failed) {
  // With a reason given, the server fails the COPY, and its error is thrown from here.
  TakeResults(PQputCopyEnd(connection(), why_it_failed));
}

bool Link::IsInSoundTransaction() const {
  // Takes the pointer directly, since a lost link should answer false here and not throw. A
  // transaction in which a statement has failed is not sound either.
  const PGTransactionStatusType status = PQtransactionStatus(connection_.get());
  return status == PQTRANS_INTRANS || status == PQTRANS_ACTIVE;
}

std::string_view Link::Setting(const char* name) const {
  return text::View(PQparameterStatus(connection(), name));
}

PGconn* Link::connection() const {
  if (!connection_) throw _com_error(E_FAIL, u"The connection to the server is lost.");
  return connection_.get();
}

void Link::GiveUpIfOver(Deadline deadline) {
  const Deadline now = std::chrono::steady_clock::now();
  if (now >= cancellable_from_ && options_.is_cancelled && options_.is_cancelled()) {
    GiveUp(E_ABORT, "The wait for the server was cancelled.");
  }
  if (now >= deadline) GiveUp(E_FAIL, "The server did not answer in time.");
}

void Link::Await(short events, Deadline deadline) {
  for (pollfd socket = {PQsocket(connection()), events, 0};;) {
    GiveUpIfOver(deadline);
    // A broken socket counts as ready too; the libpq call that follows reports it.
    if (poll(&socket, 1, kMillisecondsBetweenLooks) > 0) return;
  }
}

// The server may not read on until it is rid of what it has to say.
void Link::Flush(Deadline deadline) {
  // PQflush returns 1 while something is left to send and -1 when it has failed.
  for (int pending; (pending = PQflush(connection())) != 0;) {
    if (pending > 0) Await(POLLIN | POLLOUT, deadline);
    if (pending < 0 || !PQconsumeInput(connection())) GiveUp(E_FAIL, PQerrorMessage(connection()));
  }
}

// All of them, so that the link is free again. After a failure there is no further one.
Result Link::TakeResults(int was_sent) {
  if (was_sent != 1) GiveUp(E_FAIL, PQerrorMessage(connection()));
  const Deadline deadline = CommandDeadline();
  Flush(deadline);
  Result last;
  // During a COPY from the client, PQgetResult would return the same state again and again, so the
  // loop stops there and leaves the link to PutCopyData.
  while (!last || PQresultStatus(last.get()) != PGRES_COPY_IN) {
    // PQgetResult blocks while a result is incomplete, so it is called only when libpq is no
    // longer busy.
    while (PQisBusy(connection())) {
      Await(POLLIN, deadline);
      if (!PQconsumeInput(connection())) GiveUp(E_FAIL, PQerrorMessage(connection()));
    }
    Result next(PQgetResult(connection()));
    if (!next) break;
    if (PQresultStatus(next.get()) == PGRES_COPY_OUT) GiveUp(kBadStatement, "Nobody takes what COPY sends.");
    last = std::move(next);
  }
  if (PQresultStatus(last.get()) == PGRES_FATAL_ERROR) Fail(last.get());
  return last;
}

void Link::GiveUp(HRESULT code, std::string_view why) {
  // Copied before the connection is closed, because the words may lie in the connection's own
  // memory.
  std::u16string words = text::FromUtf8(text::Trim(why));
  std::replace_if(words.begin(), words.end(), text::IsSpace<char16_t>, u' ');
  connection_.reset();
  throw _com_error(code, words);
}

}  // namespace ado::postgres
