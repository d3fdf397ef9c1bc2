/*
 * Keeps a mailing list as rows of the configuration database that share its listid. RowsOfList
 * builds the query for them, and OpenOrAddRow uses it where a row may still be absent. Fields are
 * set on an opened row, and Update then stores them. AddList writes ls_settings first, then a
 * footer with the welcome text, and the column mappings if the list is mapped.
 */
#include "console/lists/mailing_list.h"

#include "console/common/config_database.h"
#include "platform/com/error.h"
#include "platform/system/bare_guid.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"
#include "platform/ui/resources.h"

namespace console {
namespace {

using com::Variant;

enum Message { kPost = 441, kSubscribe = 442, kUnsubscribe = 443 };
constexpr passwords::Kind kKey = passwords::Kind::kListDatabase;

// The column follows from the kind of database, so the connection settings have to be read before
// the table's name can be. Write sets just the column of the current kind and leaves the other as
// it was.
const char16_t* TableColumn(const CDBSettingsRecord& database) {
  return database.is_server() ? u"sqltable" : u"jettable";
}

void Write(const SubscriberTable& table, _Recordset& row) {
  table.database.Write(row, kKey);
  row.Field(TableColumn(table.database)).SetValue(Variant(table.name));
}

// Gives back a row that is ready for more fields: the stored one, or a new one that so far has its
// listid. The caller has to call Update, or a new row is not stored.
com::Ptr<_Recordset> OpenOrAddRow(std::u16string_view table, std::u16string_view list_id) {
  com::Ptr<_Recordset> row = OpenConfig(RowsOfList(table, list_id), ado::Lock::kOptimistic);
  if (row->Eof()) row->AddNew();
  row->Field(u"listid").SetValue(Variant(list_id));
  return row;
}

}  // namespace

// For a list named news the lines end in addresses that begin with news@, news-subscribe@ and
// news-unsubscribe@, in this order.
WelcomeText BuildListWelcomeText(const ListKind& kind, const std::u16string& name, const std::u16string& domain) {
  WelcomeText welcome = {.plain = u"", .html = u"<HTML><BODY>"};
  const auto add = [&](int words, const char16_t* command) {
    const std::u16string line = ui::Text(words) + u" " + name + command + u"@" + domain;
    // The line break comes before each line but the first, so the plain text does not end in one.
    welcome.plain += (welcome.plain.empty() ? u"" : u"\r\n") + line;
    welcome.html += u"<DIV><FONT size=2>" + line + u"</FONT></DIV>";
  };
  add(kPost, u"");
  // A mapped list reads a table that was there before it, and its welcome text offers no address
  // for subscribing.
  if (!kind.is_mapped()) add(kSubscribe, u"-subscribe");
  add(kUnsubscribe, u"-unsubscribe");
  welcome.html += u"</BODY></HTML>";
  return welcome;
}

std::u16string RowsOfList(std::u16string_view table, std::u16string_view list_id) {
  // A quote within the id is doubled, so ab'c is searched as 'ab''c' and does not end the literal
  // early. The table's name goes in as it stands: pass a fixed one.
  return text::Format(u"SELECT * FROM %s WHERE listid = '", table) + text::Doubled(list_id, u"'") + u"'";
}

com::Ptr<_Recordset> OpenListRow(std::u16string_view list_id) {
  return OpenConfig(RowsOfList(u"ls_settings", list_id), ado::Lock::kOptimistic);
}

void CheckListExists(const std::u16string& list_id) {
  // The text is not used. Reading a field needs a current row, so this fails when the query has
  // found none.
  OpenListRow(list_id)->Field(u"listid").Text();
}

std::u16string NewListId() {
  return text::ToLowerAscii(sys::BareGuidText(sys::NewGuid()));
}

void AddList(const std::u16string& list_id, const NewList& list) {
  const com::Ptr<_Recordset> row = OpenOrAddRow(u"ls_settings", list_id);
  for (const char16_t* column : {u"listname", u"displayname"}) row->Field(column).SetValue(Variant(list.name));
  row->Field(u"domain").SetValue(Variant(list.domain));
  row->Field(u"listmode").SetValue(Variant(list.kind.mode));
  row->Field(u"dbtype").SetValue(Variant(list.kind.type));
  for (const char16_t* column : {u"deluser", u"unsubndr", u"passrequired"}) row->Field(column).SetValue(Variant(0));
  // These defaults must come before the call of Write, which fills in the table's name: the other
  // way round, the empty texts would erase it.
  for (const char16_t* column : {u"ndrfolder", u"jettable", u"sqltable", u"password"})
    row->Field(column).SetValue(Variant(u""));
  Write(list.subscribers, *row);
  row->Update();

  const WelcomeText welcome = BuildListWelcomeText(list.kind, list.name, list.domain);
  SaveFooter(list_id, {.enabled = true, .plain = welcome.plain, .html = welcome.html});
  if (list.kind.is_mapped()) SaveMappings(list_id, list.mappings);
}

void DeleteList(const std::u16string& list_id) {
  // The tables that depend on the list are emptied first, and its own row in ls_settings goes
  // last.
  for (const char16_t* table : {u"ls_mappings", u"ls_permissions", u"ls_footer", u"ls_settings"})
    ExecuteConfig(text::Format(u"DELETE FROM %s WHERE listid = ?", table), {Variant(list_id)});
}

void SaveFooter(const std::u16string& list_id, const ListFooter& footer, const std::optional<ListFooter>& before) {
  const com::Ptr<_Recordset> row = OpenOrAddRow(u"ls_footer", list_id);
  // Without `before` each of the three fields is written. With it, a field is compared to what the
  // caller last saw, not to what the row holds now.
  if (!before || footer.enabled != before->enabled) row->Field(u"enabled").SetValue(Variant(LONG(footer.enabled)));
  if (!before || footer.plain != before->plain) row->Field(u"footer_text").SetValue(Variant(footer.plain));
  if (!before || footer.html != before->html) row->Field(u"footer_html").SetValue(Variant(footer.html));
  row->Update();
}

void SaveMappings(const std::u16string& list_id, const std::vector<WIZMAP>& mappings,
                  const std::vector<WIZMAP>& before) {
  const com::Ptr<_Recordset> row = OpenOrAddRow(u"ls_mappings", list_id);
  row->Field(u"fullname").SetValue(Variant(row->Field(u"fullname").Text()));  // no page has it, and it is never NULL
  // Column and choice are compared as a pair: if `before` has email with Mail and the new choice
  // is Address, the pair is not found and email is written. An empty `before` lets all mappings
  // through.
  for (const WIZMAP& mapping : mappings)
    if (std::ranges::count(before, mapping) == 0) row->Field(mapping.first).SetValue(Variant(mapping.second));
  row->Update();
}

SubscriberTable LoadSubscriberTable(const std::u16string& list_id) {
  const com::Ptr<_Recordset> row = OpenListRow(list_id);
  const CDBSettingsRecord database = CDBSettingsRecord::Read(*row, kKey);
  return {database, row->Field(TableColumn(database)).Text()};
}

void SaveSubscriberTable(const std::u16string& list_id, const SubscriberTable& table) {
  // No row is added here, unlike in OpenOrAddRow, so saving does not bring back a list that has
  // been deleted.
  const com::Ptr<_Recordset> row = OpenListRow(list_id);
  Write(table, *row);
  row->Update();
}

}  // namespace console
