#include "datalog/schema/archive/query_texts.h"

#include "platform/text/format.h"

namespace datalog::archive {
namespace {

constexpr Parameter kId = {"@ID", "float8"}, kAttachment = {"@AttID", "integer"}, kThread = {"@ThreadID", "integer"},
                    kEmail = {"@email", "citext"};
constexpr char kCountColumns[] = R"("Email" citext, "Count" bigint)";
const std::string kMessageColumns = R"("ID" float8, "ThreadID" integer, "ParentID" float8, "DT" timestamp,
  "from" citext, "to" text, "CC" text, subject citext, size integer, )";

const std::string kSender = R"((SELECT email FROM arc_add WHERE arc_add.id = arc.id AND type = 0 LIMIT 1) AS "from")";
const std::string kMessage =
    R"(SELECT arc.id AS "ID", thread_id AS "ThreadID", parent_id AS "ParentID", date AS "DT", )" + kSender +
    R"(, '' AS "to", )";
const std::string kCountedAddresses = R"( AS "Email", COUNT(DISTINCT arc.id) AS "Count"
  FROM arc_add JOIN arc ON arc.id = arc_add.id WHERE thread_id IS NOT NULL)";
const std::string kCountOfAddress = "SELECT @email" + kCountedAddresses + " AND email = @email";
const std::string kThreadCount = R"(SELECT COUNT(DISTINCT thread_id) AS "Cnt" FROM arc WHERE thread_id IS NOT NULL)";
const std::string kWithAddress = " AND id IN (SELECT id FROM arc_add WHERE email = @email)";

const std::string kAllMessages = R"(
  SELECT arc.id AS "id", thread_id AS "ThreadID", parent_id AS "ParentID", date AS "dt",
         recipients AS "EmailRecipients", )" +
                                 kSender + R"(, addressee.email AS "to", copied.email AS "cc",
         full_subject AS "subject", size AS "size", filename AS "filename"
  FROM arc LEFT JOIN arc_att ON arc_att.id = arc.id
       JOIN arc_add AS addressee ON addressee.id = arc.id AND addressee.type = 1
       LEFT JOIN arc_add AS copied ON copied.id = arc.id AND copied.type = 2)";

// An index sorts before its extensions, so the last of a message's ancestors is the nearest. Messages with one index
// count as one ancestor: all that came without an index are a single, large thread. What is queued meanwhile stays.
constexpr char kMaintenance[] = R"(() RETURNS void LANGUAGE plpgsql AS $$
  BEGIN
    WITH queued AS (DELETE FROM maintenance_threads RETURNING thread_id),
         ancestor AS (SELECT thread_id, thread_index, max(id) AS id FROM arc
                      WHERE thread_id IN (SELECT thread_id FROM queued) GROUP BY thread_id, thread_index),
         nearest AS (SELECT DISTINCT ON (reply.id) reply.id, ancestor.id AS parent
                     FROM arc AS reply JOIN ancestor USING (thread_id)
                     WHERE length(reply.thread_index) > length(ancestor.thread_index)
                       AND strpos(reply.thread_index, ancestor.thread_index) > 0
                     ORDER BY reply.id, ancestor.thread_index DESC)
    UPDATE arc SET parent_id = parent FROM nearest WHERE arc.id = nearest.id AND parent_id IS DISTINCT FROM parent;
  END $$)";

// The two paging functions run the SQL that they are given. They return a cursor, which lasts as long as the caller's
// transaction.
constexpr char kPagingHead[] = R"(
  ("Tables" text, "PK" text, "Sort" text = NULL, "PageNumber" integer = 1, "PageSize" integer = 10, "Fields" text = '*',
   "Filter" text = NULL, "Group" text = NULL, "SelectSpec" text = NULL) RETURNS refcursor LANGUAGE plpgsql AS $$
  DECLARE
    page refcursor;
    condition text := '(' || coalesce(nullif("Filter", ''), 'true') || ')';
    tail text := concat(' GROUP BY ' || nullif("Group", ''), ' ORDER BY ', coalesce(nullif("Sort", ''), "PK"));
    skipped bigint := "PageSize"::bigint * (greatest("PageNumber", 1) - 1);)";
constexpr char kPagingBySubQuery[] = R"(
    head text := format('SELECT %s %s FROM %s WHERE ', "SelectSpec", "Fields", "Tables");
    keys text := format('SELECT %s FROM %s WHERE %s', "PK", "Tables", condition);
  BEGIN
    IF skipped = 0 THEN
      OPEN page FOR EXECUTE format('%s%s%s LIMIT %s', head, condition, tail, "PageSize");
    ELSE
      OPEN page FOR EXECUTE format('%1$s%2$s IN (%3$s AND %2$s NOT IN (%3$s%4$s LIMIT %5$s)%4$s LIMIT %6$s)%4$s',
                                   head, "PK", keys, tail, skipped, "PageSize");
    END IF;
    RETURN page;
  END $$)";
constexpr char kPagingByCursor[] = R"(
    keys text := format('SELECT %s %s FROM %s WHERE %s%s OFFSET %s LIMIT %s',
                        "SelectSpec", "PK", "Tables", condition, tail, skipped, "PageSize");
  BEGIN
    IF "PageNumber" < 5 THEN
      RETURN "Paging_SubQuery"("Tables", "PK", "Sort", "PageNumber", "PageSize", "Fields", "Filter", "Group",
                               "SelectSpec");
    END IF;
    OPEN page FOR EXECUTE format('SELECT %s FROM %s WHERE %s IN (%s) AND %s%s',
                                 "Fields", "Tables", "PK", keys, condition, tail);
    RETURN page;
  END $$)";

constexpr char kFullTextSupport[] = R"(() RETURNS integer LANGUAGE sql STABLE AS $$
  SELECT (EXISTS (SELECT FROM pg_ts_config WHERE cfgname = 'simple'))::integer $$)";
// The server would refuse a body whose words fill more than a megabyte.
constexpr char kSetupSearch[] = R"(() RETURNS void LANGUAGE plpgsql AS $$
  BEGIN
    CREATE INDEX IF NOT EXISTS arc_bodies_search ON arc_bodies
      USING gin (to_tsvector('simple', encode(substring(body FOR 100000), 'escape')));
    CREATE INDEX IF NOT EXISTS arc_search ON arc USING gin (to_tsvector('simple', full_subject));
  END $$)";

StoredQuery Contacts(const char* name, int type) {
  return {name,
          Form::kRows,
          text::Format(R"(SELECT id AS "ID", email AS "Email" FROM arc_add WHERE id = @ID AND type = %d)", type),
          {kId},
          R"("ID" float8, "Email" citext)"};
}

// A file's topic is the first subject, a server's the smallest. Beside MAX(date), a file takes the plain column from
// the row that has it; only so does it stay a date.
StoredQuery Threads(const char* name, const std::string& condition, std::vector<Parameter> parameters) {
  const std::string topic = "(SELECT clean_subject FROM arc AS other WHERE other.thread_id = arc.thread_id" +
                            condition + " ORDER BY other.rowid LIMIT 1)";
  const std::string rest =
      " FROM arc WHERE thread_id IS NOT NULL" + condition + " GROUP BY thread_id ORDER BY MAX(date) DESC";
  return {
      name,
      Form::kRows,
      R"(SELECT thread_id AS "ThreadID", COUNT(*) AS "Count", )" + topic + R"( AS "Topic", date AS "LastDate")" + rest,
      std::move(parameters),
      R"("ThreadID" integer, "Count" bigint, "Topic" citext, "LastDate" timestamp)",
      "SELECT thread_id, COUNT(*), MIN(clean_subject), MAX(date)" + rest};
}

StoredQuery HasIndex(const char* name, const char* index) {
  constexpr char kDefinition[] = R"(() RETURNS integer LANGUAGE sql STABLE AS $$
    SELECT count(*)::integer FROM pg_index WHERE indexrelid = to_regclass('%s') AND indisvalid $$)";
  return {name, Form::kFunction, text::Format(kDefinition, index)};
}

const StoredQuery kQueries[] = {
    Contacts("ContactsCCSelect", 2),
    Contacts("ContactsToSelect", 1),
    {"EmailsSelect", Form::kRows, kCountOfAddress + " GROUP BY 1", {kEmail}, kCountColumns, kCountOfAddress},
    {"EmailsSelectAll",
     Form::kRows,
     "SELECT email" + kCountedAddresses + " AND islocal GROUP BY email",
     {},
     kCountColumns},
    {"MessageAllAttachmentsSelect",
     Form::kRows,
     R"(SELECT attid AS "AttID", attsize AS "AttSize", filename AS "Filename", id AS "ID" FROM arc_att WHERE id = @ID)",
     {kId},
     R"("AttID" integer, "AttSize" integer, "Filename" citext, "ID" float8)"},
    {"MessageAttachmentSelect",
     Form::kRows,
     R"(SELECT attdata AS "AttData", id AS "ID", attid AS "AttID", attsize AS "AttSize", filename AS "Filename",
        compressed FROM arc_att WHERE id = @ID AND attid = @AttID)",
     {kId, kAttachment},
     R"("AttData" bytea, "AttID" integer, "AttSize" integer, "Filename" citext, "ID" float8, compressed boolean)",
     "SELECT attdata, attid, attsize, filename, id, compressed FROM arc_att WHERE id = @ID AND attid = @AttID"},
    {"MessageBodySelect",
     Form::kRows,
     R"(SELECT id AS "ID", type AS "Type", body AS "BodyData" FROM arc_bodies WHERE id = @ID)",
     {kId},
     R"("ID" float8, "Type" integer, "BodyData" bytea)"},
    {"MessagesSelect",
     Form::kRows,
     kMessage + R"('' AS "cc", full_subject AS "subject", size, recipients AS "EmailRecipients"
        FROM arc WHERE thread_id = @ThreadID ORDER BY date)",
     {kThread},
     kMessageColumns + R"("EmailRecipients" text)"},
    {"SingleMessageSelect",
     Form::kRows,
     kMessage + R"('' AS "CC", full_subject AS "subject", size, internet_headers AS "InetHeaders",
        encrypted AS "Encrypted", signed AS "Signed"
        FROM arc LEFT JOIN arc_headers ON arc_headers.id = arc.id WHERE arc.id = @ID)",
     {kId},
     kMessageColumns + R"("InetHeaders" text, "Encrypted" boolean, "Signed" boolean)"},
    Threads("ThreadsSelect", kWithAddress, {kEmail}),
    Threads("ThreadsSelectAll", "", {}),
    {"ThreadsSelectAllCount", Form::kRows, kThreadCount, {}, R"("Cnt" bigint)"},
    {"ThreadsSelectCount", Form::kRows, kThreadCount + kWithAddress, {kEmail}, R"("Cnt" bigint)"},
    {"MessagesSelectAll", Form::kRowsOfFile, kAllMessages},
    {"Maintenance", Form::kFunction, kMaintenance},
    {"Paging_SubQuery", Form::kFunction, std::string(kPagingHead) + kPagingBySubQuery},
    {"Paging_Cursor", Form::kFunction, std::string(kPagingHead) + kPagingByCursor},
    {"CheckFullTextSupport", Form::kFunction, kFullTextSupport},
    HasIndex("CheckBodySearch", "arc_bodies_search"),
    {"SetupBodySearch", Form::kFunction, kSetupSearch},
    HasIndex("CheckSubjectSearch", "arc_search"),
    {"MessagesView", Form::kView, kAllMessages},
    Contacts("ContactsOwnerSelect", 7),
};

}  // namespace

std::span<const StoredQuery> StoredQueries() {
  return kQueries;
}

}  // namespace datalog::archive
