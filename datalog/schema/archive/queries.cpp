/*
 * Creates, checks and drops the archive's stored queries, on a server or in a file. All three
 * passes run over QueriesOf, which picks from one list what the kind of database takes, so a check
 * looks for just what a creation makes. A query of the form kRows serves both kinds: a file takes
 * its text as a procedure, and for a server FunctionOfRows wraps it in a function.
 */
#include "datalog/schema/archive/queries.h"

#include <algorithm>
#include <vector>

#include "datalog/schema/archive/query_texts.h"
#include "platform/ado/sql.h"
#include "platform/text/convert.h"

namespace datalog::archive {
namespace {

std::vector<StoredQuery> QueriesOf(const SchemaConnection& database) {
  std::vector<StoredQuery> queries;
  std::ranges::copy_if(StoredQueries(), std::back_inserter(queries), [&](const StoredQuery& query) {
    // A file gets kRows and kRowsOfFile, a server everything but kRowsOfFile.
    return query.form == Form::kRows || (query.form == Form::kRowsOfFile) != database.is_server();
  });
  return queries;
}

// The parameters keep their names, which a server takes only in quotes.
std::string FunctionOfRows(const StoredQuery& query) {
  // A text written for the server goes before the common one.
  std::string body = query.server_text.empty() ? query.text : query.server_text;
  std::string parameters;
  for (const Parameter& parameter : query.parameters) {
    const std::string quoted = ado::Quote(parameter.name);
    parameters += text::Format("%s%s %s", parameters.empty() ? "" : ", ", quoted, parameter.type);
    // The search goes on behind the quoted name, which contains the plain one and would otherwise
    // be found again without end. It looks for bare text, so a parameter's name must not be part
    // of another word in the query.
    for (size_t at = 0; (at = body.find(parameter.name, at)) != body.npos; at += quoted.size()) {
      body.replace(at, parameter.name.size(), quoted);
    }
  }
  // The $$ let the query hold single quotes as they are, but it must not hold $$ itself.
  return text::Format("(%s) RETURNS TABLE (%s) LANGUAGE sql STABLE AS $$ %s $$", parameters, query.columns, body);
}

bool Create(const SchemaConnection& database, const StoredQuery& query) {
  if (!database.is_server()) {
    return database.ExecuteSQLCommand(text::Format(u"CREATE PROCEDURE %S AS %S", query.name, query.text));
  }
  const std::string name = ado::Quote(query.name);
  if (query.form == Form::kView) return database.ExecuteNative(text::Format("CREATE VIEW %s AS %s", name, query.text));
  // Other forms bring their own parameters and result: their text is put right behind the name.
  const std::string definition = query.form == Form::kRows ? FunctionOfRows(query) : query.text;
  return database.ExecuteNative("CREATE FUNCTION " + name + definition);
}

bool IsStored(const SchemaConnection& database, const StoredQuery& query) {
  const std::u16string name = text::FromUtf8(query.name);
  const bool is_view = query.form == Form::kView;
  database.log().Info(u"Check if %s exists [%s]", is_view ? u"View" : u"Stored Procedure", name);
  // A view is looked up among the tables.
  return is_view ? database.TableFound(name) : database.ProcedureFound(name);
}

bool Drop(const SchemaConnection& database, const StoredQuery& query) {
  if (query.form == Form::kView) return database.ExecuteNative("DROP VIEW " + ado::Quote(query.name));
  return database.ExecuteSQLCommand(text::Format(u"DROP PROCEDURE [%S]", query.name));
}

}  // namespace

// Stops at the first failure and does not itself drop the queries made before it.
bool CreateArchiverQueries(const SchemaConnection& database) {
  database.log().Info(u"CreateArchiverQueries called...");
  for (const StoredQuery& query : QueriesOf(database)) {
    if (!database.Expect(Create(database, query), kStatementFailed)) return false;
    database.log().Info(u"Stored procedure [%S] created successfully.", query.name);
  }
  database.log().Info(u"CreateArchiverQueries succeeded.");
  return true;
}

Missing CheckArchiverQueries(const SchemaConnection& database) {
  database.log().Info(u"CheckArchiverQueries called...");
  const std::vector<StoredQuery> queries = QueriesOf(database);
  size_t count = 0;
  for (const StoredQuery& query : queries) {
    if (IsStored(database, query)) continue;
    database.log().Info(query.form == Form::kView ? u"View not found." : u"Stored procedure not found.");
    ++count;
  }
  // The test for 0 comes first, so even an empty list gives kNone.
  const Missing missing = count == 0 ? Missing::kNone : count == queries.size() ? Missing::kAll : Missing::kSome;
  database.log().Info(u"CheckArchiverQueries succeeded [%u]", missing);
  return missing;
}

bool DeleteArchiverQueries(const SchemaConnection& database) {
  database.log().Info(u"DeleteArchiverQueries called...");
  for (const StoredQuery& query : QueriesOf(database)) {
    // What is not stored is passed over, so this also works on a set of which only some are there.
    if (IsStored(database, query) && !database.Expect(Drop(database, query), kStatementFailed)) return false;
  }
  database.log().Info(u"DeleteArchiverQueries succeeded.");
  return true;
}

}  // namespace datalog::archive
