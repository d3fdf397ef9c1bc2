/*
 * Serves statements, schema queries and appended records over a single Link. Records become lines
 * of COPY text, collected in a buffer and sent in large pieces. In a transaction the COPY stays
 * open from one Append to the next, and the server takes no other statement meanwhile. So whatever
 * sends one has to end the COPY first, and a rollback abandons it. An error in an appended record
 * may therefore surface only in a later call.
 */
#include "platform/ado/postgres/postgres_provider.h"

#include "platform/ado/connection_string.h"
#include "platform/ado/postgres/dialect.h"
#include "platform/ado/postgres/link.h"
#include "platform/ado/postgres/values.h"
#include "platform/ado/sql.h"
#include "platform/ado/sql_text.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"
#include "platform/text/hex.h"

namespace ado::postgres {
namespace {

constexpr size_t kBytesAtATime = 64 << 10;

// The forms in which values are read, whatever the server's own settings are. It stops working on a statement at about
// the time at which we stop waiting for it.
constexpr char kSession[] =
    "SET DateStyle = ISO; SET bytea_output = hex; SET extra_float_digits = 3; SET standard_conforming_strings = on; "
    "SET statement_timeout = ";

// Tables and views that can be named without a schema, except the server's own. An empty @name
// selects them all.
#define SHOWN_TABLES                                                                                          \
  "(SELECT oid AS id, relname AS name, CASE WHEN relkind IN ('v', 'm') THEN 'VIEW' ELSE 'TABLE' END AS kind " \
  "FROM pg_class WHERE relkind IN ('r', 'p', 'f', 'v', 'm') AND pg_table_is_visible(oid) AND "                \
  "relnamespace <> 'pg_catalog'::regnamespace AND lower(@name) IN ('', lower(relname))) AS t"
constexpr char kTables[] = "SELECT name AS \"TABLE_NAME\", kind AS \"TABLE_TYPE\" FROM " SHOWN_TABLES " ORDER BY 1";
constexpr char kViews[] = "SELECT name AS \"TABLE_NAME\" FROM " SHOWN_TABLES " WHERE kind = 'VIEW' ORDER BY 1";
// System columns have numbers below 1, and dropped ones stay in the catalogue with a mark; both
// are left out. Sorting by number keeps the order in the table.
constexpr char kColumns[] =
    "SELECT name AS \"TABLE_NAME\", attname AS \"COLUMN_NAME\", CASE typname WHEN 'timestamp' THEN 135 "
    "WHEN 'citext' THEN 130 WHEN 'text' THEN 129 WHEN 'varchar' THEN 129 WHEN 'bpchar' THEN 129 WHEN 'int4' THEN 3 "
    "WHEN 'float8' THEN 5 WHEN 'bool' THEN 11 WHEN 'int2' THEN 17 WHEN 'bytea' THEN 128 WHEN 'int8' THEN 20 "
    "WHEN 'numeric' THEN 131 ELSE 12 END AS \"DATA_TYPE\" FROM " SHOWN_TABLES
    " JOIN pg_attribute ON attrelid = id JOIN pg_type ON pg_type.oid = atttypid "
    "WHERE attnum > 0 AND NOT attisdropped ORDER BY 1, attnum";
#undef SHOWN_TABLES
// Not those of triggers and extensions.
constexpr char kProcedures[] =
    "SELECT proname || ';1' AS \"PROCEDURE_NAME\" FROM pg_proc AS p WHERE pg_function_is_visible(oid) AND "
    "pronamespace <> 'pg_catalog'::regnamespace AND prorettype <> 'trigger'::regtype AND NOT EXISTS (SELECT FROM "
    "pg_depend WHERE classid = 'pg_proc'::regclass AND objid = p.oid AND deptype = 'e') AND "
    "lower(@name) IN ('', lower(proname)) ORDER BY 1";

// "host", "host:port", "[IPv6]:port", a bare IPv6 address, or a folder, which may have ":port" behind it too.
std::pair<std::string, std::string> SplitServer(const std::string& server) {
  const size_t colon = server.rfind(':');
  // A single colon leads to a port, and so does one behind "]". "db:5432" and "[::1]:5432" are
  // split, "::1" is not. A colon at the very start is also the first one, so the character before
  // it is never read.
  const bool has_port = colon != server.npos && (server.find(':') == colon || server[colon - 1] == ']');
  std::string host = has_port ? server.substr(0, colon) : server;
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  return {host, has_port ? server.substr(colon + 1) : ""};
}

// libpq takes an empty value for a missing one, so that its password file can serve.
Settings SettingsOf(std::u16string_view connection_string) {
  const auto value = [&](std::u16string_view keyword, const char16_t* if_missing = u"") {
    return text::ToUtf8(ValueOf(connection_string, keyword).value_or(if_missing));
  };
  const auto [host, port] = SplitServer(value(u"DataSource"));
  // A missing catalog means "postgres", but one that is present and empty means the database named
  // after the user.
  const std::string database = value(u"InitialCatalog", u"postgres"), user = value(u"UserID");
  return {{"host", host},
          {"port", port},
          {"dbname", database.empty() ? user : database},
          {"user", user},
          {"password", value(u"Password")},
          {"client_encoding", "UTF8"},
          {"fallback_application_name", "Quillon"}};
}

void AddEscaped(std::string* line, std::string_view text) {
  constexpr std::string_view kSpecial = "\\\t\n\r", kLetters = "\\tnr";
  for (const char c : text) {
    // Most characters pass the quick test and need no search. The two strings run in step: a tab,
    // at index 1, becomes a backslash and "t". Unescaped, it would start the next column, and a
    // line feed the next record.
    const size_t special = c > '\r' && c != '\\' ? kSpecial.npos : kSpecial.find(c);
    if (special != kSpecial.npos) *line += '\\';
    *line += special == kSpecial.npos ? c : kLetters[special];
  }
}

class ServerProvider final : public Provider {
 public:
  ServerProvider(std::u16string_view connection_string, const Options& options)
      : link_(SettingsOf(connection_string), options) {
    if (const std::string_view encoding = link_.Setting("server_encoding"); encoding != "UTF8") {
      throw _com_error(E_FAIL, u"The database has the encoding " + text::FromUtf8(encoding) + u". It must have UTF8.");
    }
    // The server keeps this limit as a 32-bit integer, so a longer one is cut to the largest that
    // fits.
    link_.RunScript(kSession + std::to_string(std::min<LONGLONG>(options.command_timeout.count(), INT32_MAX)));
  }

  Outcome Run(const Request& request) override {
    const Statement statement = ToPostgres(request);
    if (statement.text.empty()) return {};
    EndCopy();
    const Result result = link_.Run(statement.text, statement.parameters);
    const bool is_query = PQnfields(result.get()) > 0;
    // Only a recordset for appending needs its table's name, which costs another question to the
    // server. The first column decides which table it is.
    const std::string table =
        is_query && request.lock == Lock::kAppendOnly ? NameOfTable(PQftable(result.get(), 0)) : "";
    // The server reports a count for SELECT too, but that is of rows read and not of rows changed.
    const bool has_changed = !std::string_view(PQcmdStatus(result.get())).starts_with("SELECT");
    return {RowsOf(result.get(), table), has_changed ? LONG(std::atol(PQcmdTuples(result.get()))) : 0};
  }

  void RunNative(const std::string& script) override {
    EndCopy();
    link_.RunScript(script);
  }

  std::string_view QueryOf(Schema schema) const override {
    if (schema == Schema::kProcedures) return kProcedures;
    return schema == Schema::kColumns ? kColumns : schema == Schema::kViews ? kViews : kTables;
  }

  // Within a transaction, all records of a kind that follow each other stream into one COPY.
  void Append(const Rows& shape, const Changes& changes) override {
    std::string names;
    for (const auto& [column, change] : changes) AddToList(&names, Quote(shape.columns()[column].in_table));
    // A record without any values can't be written as a COPY line, so the server fills in the
    // defaults.
    if (names.empty()) return RunNative("INSERT INTO " + std::string(shape.Table()) + " DEFAULT VALUES");
    const std::string copy = "COPY " + std::string(shape.Table()) + " (" + names + ") FROM STDIN";
    // Another table or another choice of columns needs a COPY of its own; RunNative ends the
    // running one first. The new one is noted only once the server has accepted it.
    if (copy != running_copy_) {
      RunNative(copy);
      running_copy_ = copy;
    }
    try {
      AddLine(changes);
    } catch (...) {
      // Part of a line may already be in the buffer or at the server, and the next record must not
      // continue it. The records sent earlier in the same COPY are lost with it.
      AbandonCopy();
      throw;
    }
    // Outside a transaction each record is complete, and its errors are known, when the call
    // returns.
    if (!is_in_transaction_) EndCopy();
  }

  Records* records() override { return nullptr; }

  void Begin() override {
    RunNative("BEGIN");
    is_in_transaction_ = true;
  }

  void Commit() override {
    // Errors in the last records have to show before COMMIT is sent.
    EndCopy();
    link_.Commit();
    is_in_transaction_ = false;
  }

  // Where it fails the link is gone, and the server rolls back by itself.
  void Rollback() override {
    AbandonCopy();
    com::Guard([&] { return link_.RunScript("ROLLBACK"), S_OK; });
    is_in_transaction_ = false;
  }

  // Asks for the state of the link and not for the flag, which stays true when a statement has
  // failed or the link is lost.
  bool IsTransactionOpen() const override { return link_.IsInSoundTransaction(); }

 private:
  std::string NameOfTable(Oid table) {
    if (table == InvalidOid) return {};
    // The cast to regclass gives a name that is already quoted, and qualified where needed, so
    // Append can put it into a statement as it is.
    return PQgetvalue(link_.Run("SELECT $1::oid::regclass", {std::to_string(table)}).get(), 0, 0);
  }

  void AddLine(const Changes& changes) {
    for (const auto& [column, change] : changes) {
      if (change.chunks) {
        // These are two backslashes and an "x". COPY takes one backslash away and leaves "\x",
        // with which the hex form of bytes begins.
        unsent_ += "\\\\x";
        change.chunks->ForEachPiece([&](std::string_view piece) {
          unsent_ += text::ToHex(piece);
          // A piece of COPY data may end in the middle of a line, so even a large value needs
          // little memory.
          if (unsent_.size() >= kBytesAtATime) Send();
        });
      } else if (const std::optional<std::string> text = ToText(change.value)) {
        AddEscaped(&unsent_, *text);
      } else {
        // This is COPY's NULL. A text that reads the same gets its backslash doubled and stays a
        // text.
        unsent_ += "\\N";
      }
      unsent_ += '\t';
    }
    // Turns the tab behind the last value into the end of the line. The buffer can't be empty,
    // since that tab is added even after a Send.
    unsent_.back() = '\n';
    if (unsent_.size() >= kBytesAtATime) Send();
  }

  void Send() {
    link_.PutCopyData(unsent_);
    unsent_.clear();
  }

  void EndCopy() {
    // The COPY counts as over before anything is sent, so a failure here doesn't lead to a second
    // attempt to end it.
    if (std::exchange(running_copy_, {}).empty()) return;
    if (!unsent_.empty()) Send();
    link_.EndCopy();
  }

  // The server's answer is an error, as asked for.
  void AbandonCopy() {
    // Cleared even when no COPY is running, so that no remainder gets into the next one.
    unsent_.clear();
    if (std::exchange(running_copy_, {}).empty()) return;
    com::Guard([&] { return link_.EndCopy("the client has abandoned it"), S_OK; });
  }

  Link link_;
  bool is_in_transaction_ = false;
  std::string running_copy_;  // its statement
  std::string unsent_;
};

}  // namespace

std::unique_ptr<Provider> Connect(std::u16string_view connection_string, const Options& options) {
  return std::make_unique<ServerProvider>(connection_string, options);
}

}  // namespace ado::postgres
