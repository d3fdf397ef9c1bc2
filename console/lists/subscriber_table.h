// The table with a list's subscribers, in a database of its own. All of this may wait for a server, so it is for a
// worker; it fails with a _com_error.
#pragma once

#include "console/common/database_settings.h"

namespace console {

struct Subscriber {
  auto operator<=>(const Subscriber&) const = default;

  std::u16string address, first_name, last_name, company;
  bool unsubscribed = false;
};

struct SubscriberTable {
  // A file that is not there yet has none of either.
  std::vector<std::u16string> TablesOfDatabase() const;
  std::vector<std::u16string> Columns() const;  // none without the table

  // The rest is for a table that was made for a list.
  static bool AreOwnColumns(const std::vector<std::u16string>& columns);
  void Create() const;  // and a missing file; it never replaces a table
  std::vector<Subscriber> Read() const;
  // Writes what differs, all or nothing. What a list server has changed meanwhile stays.
  void Write(const std::vector<Subscriber>& before, const std::vector<Subscriber>& after) const;

  bool operator==(const SubscriberTable&) const = default;

  CDBSettingsRecord database;
  std::u16string name;
};

}  // namespace console
