/*
 * Writes what users teach into the lists, the keyword row and the token file. AddEntry joins two
 * of the list functions in a transaction, so that an entry is renewed or else inserted.
 * AddKeywords reads the stored list, extends it in memory and writes it back. AddToTokenFile loads
 * the file into a filter that already holds new tokens, saves both together and empties the
 * filter.
 */
#include "modules/teaching/teaching.h"

#include "modules/lists/decision_time.h"
#include "modules/lists/list_type.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace teaching {
namespace {

void LoadAndSave(Spamcore::CSpamFilter* filter, const std::u16string& path, const Progress& tell) {
  tell(u"Acquiring mutex for tok file '" + path + u"'...");
  // The handle lives until the function returns, so that Load and Save happen under one lock.
  Spamcore::LockHandle lock;
  if (FAILED(Spamcore::CSpamFilter::_lock(path, &lock))) {
    throw _com_error(kTokenFileLocked, u"The token file cannot be locked");
  }
  tell(u"Acquiring mutex for tok file '" + path + u"'...ok");
  tell(u"Calling Filter->Load...");
  const HRESULT loaded = filter->Load(path, 0);
  // A missing file is no failure: Save then writes only what the filter held.
  if (FAILED(loaded) && loaded != Spamcore::kFileMissing) {
    throw _com_error(loaded, u"The token file is damaged or cannot be read");
  }
  tell(u"Calling Filter->Load...ok");
  tell(u"Calling Filter->Save...");
  if (const HRESULT saved = filter->Save(path); FAILED(saved)) {
    throw _com_error(saved, u"The token file cannot be written");
  }
  tell(u"Calling Filter->Save...ok");
}

}  // namespace

bool RenewEntry(const com::Ptr<_Connection>& configuration, const ListEntry& entry) {
  LONG count = 0;
  // The table name becomes part of the statement, so it has to be one of the constants; the values
  // go in as parameters.
  ado::NewCommand(configuration, text::Format(u"UPDATE %s SET decided = ? WHERE entry = ? AND type = ?", entry.table))
      ->Execute(
          {com::Variant(lists::DecisionTimeOfNow()), com::Variant(entry.address.text()), com::Variant(entry.type)},
          &count);
  return count > 0;
}

void InsertEntry(const com::Ptr<_Connection>& configuration, const ListEntry& entry,
                 std::optional<std::u16string_view> description) {
  com::Variant text_or_null;
  text_or_null.vt = VT_NULL;
  // An empty description still counts as one; only an absent optional leaves the null.
  if (description) text_or_null = com::Variant(*description);
  ado::NewCommand(configuration,
                  text::Format(u"INSERT INTO %s (entry, type, description) VALUES (?, ?, ?)", entry.table))
      ->Execute({com::Variant(entry.address.text()), com::Variant(entry.type), text_or_null});
}

void RemoveEntriesOfSender(const com::Ptr<_Connection>& configuration, const char16_t* table,
                           const text::Address& address) {
  const auto [header, envelope, both] = lists::TypesOfSameRole(lists::kMimeFrom);
  ado::NewCommand(configuration, text::Format(u"DELETE FROM %s WHERE entry = ? AND type IN (?, ?, ?)", table))
      ->Execute({com::Variant(address.text()), com::Variant(header), com::Variant(envelope), com::Variant(both)});
}

void AddEntry(const com::Ptr<_Connection>& configuration, const ListEntry& entry, std::u16string_view description) {
  ado::Transaction transaction(configuration);
  // An entry that is there keeps its old description, for RenewEntry sets only the time.
  if (!RenewEntry(configuration, entry)) InsertEntry(configuration, entry, description);
  transaction.Commit();
}

KeywordChange AddKeywords(const com::Ptr<_Connection>& configuration, keywords::Columns columns,
                          std::span<const std::u16string> words) {
  ado::Transaction transaction(configuration);
  const com::Ptr<_Recordset> row = ado::NewRecordset();
  row->Open(keywords::kTable, configuration, ado::Lock::kOptimistic);
  keywords::StoredList list = keywords::ReadList(*row, columns);
  std::unordered_set<std::u16string> present = list.PlainKeywords();
  KeywordChange change;
  for (const std::u16string& word : words) {
    // The insertion also fails for a word repeated in this call, whatever its case: with an empty
    // list, B and b append B and report b as known. PlainKeywords has to give folded words too, or
    // known ones would be appended again.
    if (!present.insert(text::FoldCase(word)).second) {
      change.known.push_back(word);
    } else if (!list.Append({{.word = word}})) {
      throw _com_error(E_FAIL, u"The keyword list is full");
    }
  }
  change.list_size = list.size();
  // Nothing was appended, also when no words were given, so the row is left unwritten.
  if (change.known.size() == words.size()) return change;
  keywords::WriteList(*row, columns, list);
  row->Update();
  transaction.Commit();
  return change;
}

void AddToTokenFile(Spamcore::CSpamFilter* filter, const std::u16string& path, const Progress& tell) {
  try {
    LoadAndSave(filter, path, tell);
  } catch (...) {
    // The filter still holds its own tokens and perhaps those of the file; left there, they would
    // go into the next file as well.
    filter->ClearTokens();
    throw;
  }
  tell(u"Calling Filter->ClearTokens...");
  filter->ClearTokens();
  tell(u"Calling Filter->ClearTokens...ok");
}

}  // namespace teaching
