// The conversations of each local user: his mail, in threads of the same subject.
#include "platform/text/compare.h"
#include "reports/series.h"
#include "reports/traffic/traffic.h"

namespace reports {
namespace {

constexpr char16_t kSelect[] = u"SELECT [mto], [mfrom], [size], [clean_subject], [date] FROM %s";

struct ThreadMessage {
  std::u16string other;
  text::OleDate date;
  LONGLONG size;
};

// Messages of one user whose subjects differ at most in case; `subject` keeps the spelling of the
// first row.
struct MessageThread {
  std::u16string subject;
  Volume volume = {};
  std::vector<ThreadMessage> messages = {};
};

struct AddressThreads {
  std::u16string address;
  Volume volume = {};
  std::vector<MessageThread> threads = {};  // in the order of their subjects
};

// One row of the log before grouping. BuildThreads moves its parts into the user, the thread and
// the message.
struct Row {
  std::u16string address, subject;
  ThreadMessage message;
};

// Outside ASCII a server orders by its own locale, and no database says how it orders rows of the same date.
bool Precedes(const Row& a, const Row& b) {
  // Address and subject must be compared without case here, as BuildThreads and the merges do, or
  // a user or thread would fall apart. Date, other party and size only settle the order within a
  // thread.
  if (const int order = text::CompareNoCase(a.address, b.address)) return order < 0;
  if (const int order = text::CompareNoCase(a.subject, b.subject)) return order < 0;
  const ThreadMessage &x = a.message, &y = b.message;
  return std::tie(x.date, x.other, x.size) < std::tie(y.date, y.other, y.size);
}

std::vector<Row> ReadRows(_Recordset& rows, const MailTable& table, const ListedUsers& listed) {
  ado::Field &user = rows.Field(table.user), &other = rows.Field(table.other), &subject = rows.Field(u"clean_subject"),
             &date = rows.Field(u"date"), &size = rows.Field(u"size");
  std::vector<Row> read;
  for (; !rows.Eof(); rows.MoveNext()) {
    std::u16string address = user.Text();
    if (!listed.Has(address)) continue;
    read.push_back({std::move(address), subject.Text(), {other.Text(), DateIn(date), NumberIn(size)}});
  }
  // The query already asks for an order, so rows that fit Precedes cost one pass and no sort.
  if (!std::ranges::is_sorted(read, Precedes)) std::ranges::sort(read, Precedes);
  return read;
}

// Needs rows sorted by Precedes, since it looks only at the last user and the last thread. Rows of
// ann with "lunch", Ann with "Lunch" and bob with "lunch" give two users, the first with one
// thread of two messages.
std::vector<AddressThreads> BuildThreads(const CHelper& helper, std::vector<Row> rows) {
  std::vector<AddressThreads> users;
  for (Row& row : rows) {
    if (users.empty() || !text::EqualNoCase(users.back().address, row.address)) {
      // Asked only when a new user is due, so the last user taken still gets all his rows.
      if (IsFull(helper, users.size())) break;
      users.push_back({std::move(row.address)});
    }
    std::vector<MessageThread>& threads = users.back().threads;
    if (threads.empty() || !text::EqualNoCase(threads.back().subject, row.subject)) {
      threads.push_back({std::move(row.subject)});
    }
    // Both volumes are raised before the message is moved away in the last step.
    users.back().volume += {1, row.message.size};
    threads.back().volume += {1, row.message.size};
    threads.back().messages.push_back(std::move(row.message));
  }
  return users;
}

// False when the query has brought no rows.
bool LoadConversations(const Services& services, const Records& records, const MailTable& table, const QueryStep& step,
                       const char16_t* order, const Selection& selection, std::vector<AddressThreads>* users) {
  const Statement statement = {text::Format(kSelect, table.name), table.user, text::Format(order, table.user)};
  // The result tells whether the query had rows, not whether a user was kept: if none of them is
  // listed, it is true and `users` is empty.
  return records.Read(step, statement, selection, [&](_Recordset& rows) {
    *users = BuildThreads(services.helper, ReadRows(rows, table, ListedUsers(services)));
  });
}

template <class Record>
using Sides = std::array<const Record*, 2>;  // by Direction; one may be null

template <class Record>
const Record& Either(Sides<Record> sides) {
  // At least one side must be there. Where both are, the spelling of the received side is used.
  return *(sides[kIn] ? sides[kIn] : sides[kOut]);
}

template <class Record>
Volumes VolumesOf(Sides<Record> sides) {
  return {sides[kIn] ? sides[kIn]->volume : Volume(), sides[kOut] ? sides[kOut]->volume : Volume()};
}

// Those that begin with received mail come first.
std::vector<Sides<MessageThread>> PairThreads(Sides<AddressThreads> user) {
  // A named object lets the conditionals below refer to the user's own threads. With a temporary
  // they would yield copies, and the pointers in the result would dangle.
  const std::vector<MessageThread> none;
  std::vector<Sides<MessageThread>> threads;
  Merge(
      user[kIn] ? user[kIn]->threads : none, user[kOut] ? user[kOut]->threads : none,
      [](const MessageThread& a, const MessageThread& b) { return text::CompareNoCase(a.subject, b.subject); },
      [&](const MessageThread* in, const MessageThread* out) {
        threads.push_back({in, out});
      });
  // Stable, so both groups keep the order of their subjects: "a" only sent, "b" received and "c"
  // in both directions become b, c, a.
  std::ranges::stable_partition(threads, [](Sides<MessageThread> thread) { return thread[kIn] != nullptr; });
  return threads;
}

class ConversationDocument : public TrafficDocument {
 public:
  // The layout is recognized by its address, so a copy of kCompositeConversations would be written
  // as a one-way report.
  ConversationDocument(const CHelper& helper, const Request& request, const Layout& layout)
      : TrafficDocument(helper, request, kByUser, layout), is_composite_(&layout == &kCompositeConversations) {}

  void WriteUser(Sides<AddressThreads> user) {
    BeginRow(Either(user).address, VolumesOf(user));
    // Counted up before the threads are written, because T_ID contains it: the third thread of the
    // second user is "2:3".
    Number("ID", ++users_);
    LONGLONG number = 0;
    for (const Sides<MessageThread>& thread : PairThreads(user)) WriteThread(thread, ++number);
    End();
  }

 private:
  void WriteThread(Sides<MessageThread> thread, LONGLONG number) {
    Volume sum;
    for (const Volume& volume : VolumesOf(thread)) sum += volume;
    Begin("THREAD");
    CData("SUBJECT", CHelper::CleanText(Either(thread).subject));
    Number("NO_IN_THREAD", sum.count);
    Number("THREAD_SIZE", sum.size);
    Text("FORMATTED_THREAD_SIZE", CHelper::FormatSize(sum.size));
    Text("T_ID", text::Format(u"%I64i:%I64i", users_, number));
    // Received messages come before sent ones; the two directions are not interleaved by date.
    for (const Direction direction : {kIn, kOut}) {
      if (!thread[direction]) continue;
      for (const ThreadMessage& message : thread[direction]->messages) WriteMessage(message, direction);
    }
    End();
  }

  void WriteMessage(const ThreadMessage& message, Direction direction) {
    Begin("ITEM");
    // In the composite report I_IN tells the direction, 1 for received and 0 for sent; in a
    // one-way report the element name I_FROM or I_TO does.
    if (is_composite_) Number("I_IN", direction == kIn);
    CData(is_composite_ ? "I_REMOTE" : direction == kIn ? "I_FROM" : "I_TO", message.other);
    Text("I_DATE", text::Format(u"%f", message.date));
    Text("I_FORMATTED_DATE", CHelper::FormatMoment(message.date));
    Text("I_FORMATTED_SIZE", CHelper::FormatSize(message.size));
    Number("I_SIZE", message.size);
    End();
  }

  const bool is_composite_;
  LONGLONG users_ = 0;
};

}  // namespace

XmlFile CProdQL::Communications(const Request& request) const {
  constexpr const char16_t* kRunning[] = {u"Running query on inbound database.",
                                          u"Running query on outbound database."};
  const Records records(services_.helper);
  std::vector<AddressThreads> users[2];
  bool has_rows = false;
  for (const Direction direction : {kIn, kOut}) {
    // A copy, so that the text for this report does not change the shared table.
    QueryStep step = kMailTables[direction].step;
    step.running = kRunning[direction];
    // The operator does not short-circuit, so the outbound query runs even when the inbound one
    // had rows.
    has_rows |= LoadConversations(services_, records, kMailTables[direction], step,
                                  u" ORDER BY %s, clean_subject, date", request.selection, &users[direction]);
  }
  if (!has_rows) return std::nullopt;

  AnnounceMerge(services_.helper, u"Initializing composite data structure array.");
  ConversationDocument document(services_.helper, request, kCompositeConversations);
  // Both lists are in the order of this comparison, because ReadRows has sorted them by it. A user
  // with mail in only one direction is written with null for the other.
  Merge(
      users[kIn], users[kOut],
      [](const AddressThreads& a, const AddressThreads& b) { return text::CompareNoCase(a.address, b.address); },
      [&](const AddressThreads* in, const AddressThreads* out) {
        document.WriteUser({in, out});
      });
  return document.FinishWithTotals();
}

XmlFile OneWayProducer::Communications(const Request& request) const {
  std::vector<AddressThreads> users;
  if (!LoadConversations(services_, Records(services_.helper), kMailTables[direction_], OneWayStep(direction_),
                         u" ORDER BY [%s],[clean_subject],[date]", request.selection, &users)) {
    return std::nullopt;
  }
  ConversationDocument document(services_.helper, request, kOneWay[direction_]);
  for (const AddressThreads& user : users) {
    // The other side stays null, which VolumesOf counts as zero and PairThreads as no threads.
    Sides<AddressThreads> sides = {};
    sides[direction_] = &user;
    document.WriteUser(sides);
  }
  return document.FinishWithTotals();
}

}  // namespace reports
