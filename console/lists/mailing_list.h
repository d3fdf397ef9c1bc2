// A mailing list as config.mdb has it: its row of ls_settings, and those of the tables that depend on it. All that
// reads or writes fails with a _com_error, and writes within the caller's transaction.
#pragma once

#include "console/lists/subscriber_table.h"

namespace console {

// Which of its pages a list has follows from this.
struct ListKind {
  static constexpr LONG kDiscussion = 0, kNewsletter = 1;
  static constexpr LONG kOwnTable = 0, kMappedTable = 1;

  bool is_newsletter() const { return mode != kDiscussion; }
  bool is_mapped() const { return is_newsletter() && type != kOwnTable; }

  LONG mode = kDiscussion;
  LONG type = kOwnTable;
};

// A column of ls_mappings, and the column of the subscribers' table that is chosen for it.
using WIZMAP = std::pair<std::u16string, std::u16string>;

struct ListFooter {
  bool enabled = false;
  std::u16string plain, html;
};

// What the wizard collects.
struct NewList {
  ListKind kind;
  std::u16string name = {}, domain = {};
  SubscriberTable subscribers = {};
  std::vector<WIZMAP> mappings = {};
};

// The addresses for posting, subscribing and unsubscribing.
struct WelcomeText {
  std::u16string plain, html;
};
WelcomeText BuildListWelcomeText(const ListKind& kind, const std::u16string& name, const std::u16string& domain);

std::u16string RowsOfList(std::u16string_view table, std::u16string_view list_id);  // the query
com::Ptr<_Recordset> OpenListRow(std::u16string_view list_id);                      // of ls_settings, to be changed

// For pages on the other tables: fails when another console has deleted the list, whose new rows nobody would see.
void CheckListExists(const std::u16string& list_id);

std::u16string NewListId();
void AddList(const std::u16string& list_id, const NewList& list);
void DeleteList(const std::u16string& list_id);  // its subscribers stay
// What is as it was `before` is not written, so that another console's changes stay. A list without the row had none.
void SaveFooter(const std::u16string& list_id, const ListFooter& footer, const std::optional<ListFooter>& before = {});
void SaveMappings(const std::u16string& list_id, const std::vector<WIZMAP>& mappings,
                  const std::vector<WIZMAP>& before = {});

SubscriberTable LoadSubscriberTable(const std::u16string& list_id);
void SaveSubscriberTable(const std::u16string& list_id, const SubscriberTable& table);

}  // namespace console
