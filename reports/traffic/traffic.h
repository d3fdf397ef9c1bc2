// What the traffic reports share: the two tables, whom they list, and the form of their documents.
#pragma once

#include <array>
#include <span>

#include "reports/output/document.h"
#include "reports/traffic/producers.h"

namespace reports {

struct MailTable {
  const char16_t* name;
  const char16_t* user;   // the column of the local mailbox
  const char16_t* other;  // that of the other party
  QueryStep step;
};
constexpr MailTable kMailTables[] = {{u"log_in", u"mto", u"mfrom", kInboundStep},
                                     {u"log_out", u"mfrom", u"mto", kOutboundStep}};

constexpr QueryStep OneWayStep(Direction direction) {
  return {u"Initializing data structure array.",
          u"Running query on database.",
          kMailTables[direction].step.table,
          u"Processing query result recordset.",
          10,
          20};
}

// The users of the local domains that are not excluded, as they are when it is made.
class ListedUsers {
 public:
  explicit ListedUsers(const Services& services);
  bool Has(std::u16string_view address) const {
    return services_.domains.IsLocalDomain(address) && !services_.config.IsExcludedUser(text::Address(address));
  }

 private:
  const Services& services_;
};

// Whether a list of so many addresses takes no more; that is logged.
bool IsFull(const CHelper& helper, size_t addresses);

// What the log and the progress callback are told about the merge of both directions.
void AnnounceMerge(const CHelper& helper, const char16_t* initializing = u"Initializing composite data structure.");

struct Volume {
  LONGLONG count = 0;
  LONGLONG size = 0;

  void operator+=(const Volume& more) {
    count += more.count;
    size += more.size;
  }
};
using Volumes = std::array<Volume, 2>;  // by Direction

// An element of a row or of the totals.
struct Cell {
  enum Kind { kSize, kAmount, kSizeText };

  const char* element;
  Direction direction;
  Kind kind;
  const char16_t* label = nullptr;  // of a column

  UINT limit() const { return kLimitOnInSize + 2 * direction + kind; }
};

struct Layout {
  std::span<const Cell> row, totals;
};
extern const Layout kCompositeUsage, kCompositeConversations, kOneWay[2];

struct Key {
  const char* root;
  const char* row;
  const char* element;
  const char16_t* label;
};
constexpr Key kByDay = {"DAYS", "DAY", "DATE", u"day"};
constexpr Key kByUser = {"ADDRESSES", "ADDRESS", "EMAIL", u"email"};
constexpr Key kByDomain = {"ADDRESSES", "ADDRESS", "DOMAIN", u"str_domain"};

class TrafficDocument : public Document {
 public:
  TrafficDocument(const CHelper& helper, const Request& request, const Key& key, const Layout& layout);

  // The row stays open for more.
  void BeginRow(std::u16string_view key, const Volumes& volumes);
  void BeginRow(text::OleDate day, const Volumes& volumes);
  std::string FinishWithTotals();

 private:
  void Count(const Volumes& volumes);
  void Write(std::span<const Cell> cells, const Volumes& volumes);

  const Request& request_;
  const Key& key_;
  const Layout& layout_;
  Volumes totals_;
};

}  // namespace reports
