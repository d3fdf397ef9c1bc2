// A connection to a PostgreSQL server on which nothing waits without a limit, also when the server has frozen.
#pragma once

#include <postgresql/libpq-fe.h>

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/ado/ado.h"

namespace ado::postgres {

struct Closer {
  void operator()(PGconn* connection) const { PQfinish(connection); }
  void operator()(PGresult* result) const { PQclear(result); }
};
using Result = std::unique_ptr<PGresult, Closer>;
using Settings = std::vector<std::pair<const char*, std::string>>;  // libpq's keywords, each with its value
using Parameters = std::vector<std::optional<std::string>>;         // as text; nothing is NULL

// Every failure raises a _com_error with the server's words. After a time-out or a cancellation the link is gone.
class Link {
 public:
  // A server on another machine needs a certificate for its name. It gets neither password nor data without.
  Link(const Settings& settings, Options options);

  Result Run(const std::string& statement, const Parameters& parameters);
  Result RunScript(const std::string& statements);  // the last one's result
  void Commit();

  // After a statement COPY ... FROM STDIN.
  void PutCopyData(std::string_view data);
  void EndCopy(const char* why_it_failed = nullptr);

  bool IsInSoundTransaction() const;
  std::string_view Setting(const char* name) const;

 private:
  using Deadline = std::chrono::steady_clock::time_point;
  enum class Servers { kOnThisMachine, kAnywhere };

  // False when it would lead to others than these.
  bool Connect(const Settings& settings, Servers servers, Deadline deadline);
  PGconn* connection() const;
  Deadline CommandDeadline() const { return std::chrono::steady_clock::now() + options_.command_timeout; }
  void GiveUpIfOver(Deadline deadline);
  void Await(short events, Deadline deadline);
  void Flush(Deadline deadline);
  Result TakeResults(int was_sent);
  [[noreturn]] void GiveUp(HRESULT code, std::string_view why);

  const Options options_;
  std::unique_ptr<PGconn, Closer> connection_;
  Deadline cancellable_from_;
};

}  // namespace ado::postgres
