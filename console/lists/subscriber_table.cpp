/*
 * Creates, inspects, reads and updates the table that holds a list's subscribers, in a database
 * file or on a server. Each operation opens its connection from the stored settings, and those
 * that look at the schema first test for a missing file. Write compares two states of the list and
 * hands the differences to a Writer, which runs them as single statements on one connection. Names
 * of tables are quoted into the statements, while subscribers' data goes in as parameters.
 */
#include "console/lists/subscriber_table.h"

#include <span>
#include <unordered_map>

#include "platform/ado/sql.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace console {
namespace {

using com::Variant;

// Read asks for these columns by name, and both statements below create them: a change to one has
// to be made to all.
constexpr const char16_t* kOwnColumns[] = {u"email", u"firstname", u"lastname", u"company", u"unsubscribed"};
// NOCASE on the primary key means that two addresses which differ only in the case of ASCII
// letters cannot both be in the table.
constexpr char kCreateInFile[] =
    "CREATE TABLE %s (email TEXT(255) COLLATE NOCASE NOT NULL PRIMARY KEY, firstname TEXT(255), lastname TEXT(255), "
    "company TEXT(255), unsubscribed LONG NOT NULL DEFAULT 0)";
constexpr char kCreateOnServer[] =
    "CREATE TABLE %s (email text PRIMARY KEY, firstname text, lastname text, company text, "
    "unsubscribed integer NOT NULL DEFAULT 0)";
// Bounds the parameters of one statement: 1200 addresses are deleted in three, with 500, 500 and
// 200.
constexpr size_t kDeletedAtOnce = 500;

// A server does not count as missing; whether it can be reached shows when connecting.
bool IsMissingFile(const CDBSettingsRecord& database) {
  return !database.is_server() && !sys::FileExists(text::ToUtf8(database.path));
}

std::u16string Quoted(const std::u16string& name) {
  return text::FromUtf8(ado::Quote(text::ToUtf8(name)));
}

class Writer {
 public:
  Writer(com::Ptr<_Connection> connection, const std::u16string& table)
      : connection_(std::move(connection)), table_(Quoted(table)) {}

  void Delete(std::span<const std::u16string_view> addresses) const {
    // The inner loop moves `done` on, and each round of the outer one sends a batch. With no
    // addresses no statement runs, so there is never an empty IN list.
    for (size_t done = 0; done < addresses.size();) {
      std::vector<Variant> values;
      std::u16string places;
      for (; done < addresses.size() && values.size() < kDeletedAtOnce; ++done) {
        places += values.empty() ? u"?" : u",?";
        values.emplace_back(addresses[done]);
      }
      Execute(u"DELETE FROM " + table_ + u" WHERE email IN (" + places + u")", values);
    }
  }

  // Where somebody else has entered the address meanwhile; false where nobody has. No name of his gets lost.
  bool Complete(const Subscriber& row) const {
    // NULLIF turns an empty entry into NULL, and COALESCE then keeps what is stored. Entering Ann
    // with no last name over a row with the last name Lee gives Ann Lee. The unsubscribed flag is
    // not touched.
    return Execute(u"UPDATE " + table_ +
                       u" SET firstname = COALESCE(NULLIF(?, ''), firstname), "
                       u"lastname = COALESCE(NULLIF(?, ''), lastname), company = COALESCE(NULLIF(?, ''), company) "
                       u"WHERE email = ?",
                   ValuesOf(row));
  }

  // Only what differs: another console may have changed the rest.
  void Change(const Subscriber& before, const Subscriber& row) const {
    constexpr std::pair<const char16_t*, std::u16string Subscriber::*> kColumns[] = {
        {u"firstname", &Subscriber::first_name},
        {u"lastname", &Subscriber::last_name},
        {u"company", &Subscriber::company}};
    // Each changed column gets a statement of its own, so a row with only a new company leaves
    // both names alone in the database.
    for (const auto& [column, value] : kColumns)
      if (before.*value != row.*value)
        Execute(u"UPDATE " + table_ + u" SET " + column + u" = ? WHERE email = ?",
                {Variant(row.*value), Variant(row.address)});
    // The flag is only cleared here, never set.
    if (before.unsubscribed && !row.unsubscribed)
      Execute(u"UPDATE " + table_ + u" SET unsubscribed = '0' WHERE email = ?", {Variant(row.address)});
  }

  void Insert(const Subscriber& row) const {
    Execute(u"INSERT INTO " + table_ + u" (firstname, lastname, company, email, unsubscribed) VALUES (?, ?, ?, ?, '0')",
            ValuesOf(row));
  }

 private:
  // The order has to match the question marks in Complete and Insert, both of which take the
  // address last.
  static std::vector<Variant> ValuesOf(const Subscriber& row) {
    return {Variant(row.first_name), Variant(row.last_name), Variant(row.company), Variant(row.address)};
  }

  bool Execute(const std::u16string& statement, const std::vector<Variant>& values) const {
    LONG affected = 0;
    ado::NewCommand(connection_, statement)->Execute(values, &affected);
    // Complete passes this on, and Write learns from it whether the address is already in the
    // table.
    return affected > 0;
  }

  const com::Ptr<_Connection> connection_;
  const std::u16string table_;
};

}  // namespace

std::vector<std::u16string> SubscriberTable::TablesOfDatabase() const {
  std::vector<std::u16string> tables;
  if (IsMissingFile(database)) return tables;
  for (const auto rows = database.Connect()->OpenSchema(ado::Schema::kTables); !rows->Eof(); rows->MoveNext())
    tables.push_back(rows->Field(u"TABLE_NAME").Text());
  return tables;
}

// The look-up ignores the case of a name, which a server minds.
std::vector<std::u16string> SubscriberTable::Columns() const {
  std::vector<std::u16string> columns;
  if (name.empty() || IsMissingFile(database)) return columns;
  for (const auto rows = database.Connect()->OpenSchema(ado::Schema::kColumns, name); !rows->Eof(); rows->MoveNext())
    if (!database.is_server() || rows->Field(u"TABLE_NAME").Text() == name)
      columns.push_back(rows->Field(u"COLUMN_NAME").Text());
  return columns;
}

bool SubscriberTable::AreOwnColumns(const std::vector<std::u16string>& columns) {
  // Further columns do no harm, and the order does not matter, but the names must match in case.
  return std::ranges::all_of(kOwnColumns, [&](const char16_t* own) { return std::ranges::count(columns, own) > 0; });
}

void SubscriberTable::Create() const {
  // The file has to exist before the connection to it is opened.
  if (IsMissingFile(database)) ado::CreateDatabase(text::ToUtf8(database.path));
  database.Connect()->ExecuteNative(
      text::Format(database.is_server() ? kCreateOnServer : kCreateInFile, ado::Quote(text::ToUtf8(name))));
}

std::vector<Subscriber> SubscriberTable::Read() const {
  const com::Ptr<_Recordset> rows = database.Connect()->Execute(u"SELECT * FROM " + Quoted(name));
  // Looked up once, before the loop: each reference gives the value of the current row, and so
  // follows MoveNext.
  ado::Field &address = rows->Field(u"email"), &first_name = rows->Field(u"firstname"),
             &last_name = rows->Field(u"lastname"), &company = rows->Field(u"company"),
             &unsubscribed = rows->Field(u"unsubscribed");
  std::vector<Subscriber> subscribers;
  subscribers.reserve(rows->RecordCount());
  // Rows without an address are left out, as the address is what identifies a subscriber. A NULL
  // flag counts as 0, which is subscribed.
  for (; !rows->Eof(); rows->MoveNext())
    if (!address.IsNull())
      subscribers.push_back(
          {address.Text(), first_name.Text(), last_name.Text(), company.Text(), unsubscribed.Number(0) != 0});
  return subscribers;
}

void SubscriberTable::Write(const std::vector<Subscriber>& before, const std::vector<Subscriber>& after) const {
  // The keys are views into `after`, which must not change while they are in use. Addresses are
  // compared exactly, so one whose case alone has changed counts as removed and new.
  std::unordered_map<std::u16string_view, size_t> places(after.size());
  for (size_t i = 0; i < after.size(); ++i) places.emplace(after[i].address, i);
  std::vector<const Subscriber*> earlier(after.size());  // of each row; null for a new one
  std::vector<std::u16string_view> removed;
  for (const Subscriber& row : before) {
    if (const auto place = places.find(row.address); place != places.end())
      earlier[place->second] = &row;
    else
      removed.push_back(row.address);
  }

  const com::Ptr<_Connection> connection = database.Connect();
  // Commit comes last, so a statement that throws leaves the table as it was.
  ado::Transaction transaction(connection);
  const Writer writer(connection, name);
  // Deleting comes before inserting: where only the case of an address has changed, the old row
  // would otherwise still hold the primary key in a file.
  writer.Delete(removed);
  // A known row is changed, and a new one is first tried as an update, because a list server may
  // have entered the address meanwhile and an insert would then break the primary key. A known row
  // that was deleted meanwhile is not added again, as its updates find nothing.
  for (size_t i = 0; i < after.size(); ++i) {
    if (earlier[i])
      writer.Change(*earlier[i], after[i]);
    else if (!writer.Complete(after[i]))
      writer.Insert(after[i]);
  }
  transaction.Commit();
}

}  // namespace console
