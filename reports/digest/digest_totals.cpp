// What CGetTotals finds out for the digests: their numbers, and who gets one.
#include <set>

#include "platform/ado/like_pattern.h"
#include "platform/text/atom.h"
#include "platform/text/compare.h"
#include "reports/digest/addresses.h"
#include "reports/spam/totals.h"

namespace reports {
namespace {

using Addresses = std::set<std::u16string, text::LessNoCase>;

// A join would go through all mail of each user, which takes minutes after some years.
constexpr char16_t kNonExistingUsers[] =
    u"SELECT DISTINCT log_as.[mto] FROM log_as WHERE log_as.[module_id] = 7 "
    u"AND NOT EXISTS (SELECT * FROM log_in WHERE log_in.[mto] = log_as.[mto])";
constexpr char16_t kUsersWithMail[] = u"SELECT DISTINCT [mto] FROM log_in";
constexpr char16_t kAllUsers[] =
    u"SELECT [mto] FROM log_in UNION SELECT [mto] FROM log_as UNION SELECT [mfrom] FROM log_out";

// A pattern that matches no other address: else one user could read another's senders and subjects.
std::u16string PatternFor(std::u16string_view address) {
  return CHelper::EscapeQuotes(ado::PlainPattern(address));
}

// The records of a look-alike such as "ſam" count as those of "sam", so it must not stand in for him.
std::u16string UsualSpelling(const std::u16string& address) {
  const std::u16string folded = text::FoldCase(address);
  return text::IsAscii(folded) ? folded : text::ToLower(address);
}

// In lower case, and only those that can stand in a list.
Addresses QueryAddresses(const CHelper& helper, const Records& records, const char16_t* sql) {
  helper.Info(u"SQL Query [%s]...", sql);
  const com::Ptr<_Recordset> rows = records.Query(sql);
  helper.Info(u"Query ok.");
  Addresses addresses;
  for (; rows && !rows->Eof(); rows->MoveNext()) {
    const std::u16string address = rows->Field(u"mto").Text();
    if (BeginsWithQuote(address) || text::Trim(address).empty() || address.find(u';') != address.npos) {
      helper.Info(u"User <%s> removed from list.", address);
    } else {
      addresses.insert(UsualSpelling(address));
    }
  }
  return addresses;
}

// Those whom the recipient check has refused, and who never got a mail.
Addresses NonExistingUsers(const CHelper& helper, const Records& records) {
  helper.Info(u"Building query to get list of non-existing users...");
  Addresses users = QueryAddresses(helper, records, kNonExistingUsers);
  // Outside ASCII the server's join may have missed another spelling.
  const auto is_ascii = [](const std::u16string& user) { return text::IsAscii(user); };
  if (records.is_server() && !std::ranges::all_of(users, is_ascii)) {
    for (const std::u16string& user : QueryAddresses(helper, records, kUsersWithMail)) users.erase(user);
  }
  if (users.empty()) helper.Info(u"No non-existing users found.");
  for (const std::u16string& user : users) helper.Info(u"User <%s> is a non-existing user.", user);
  helper.Info(u"Total of <%d> non-existing users.", users.size());
  return users;
}

}  // namespace

DayTotals CGetTotals::GetDigestTotals(text::OleDate start, text::OleDate end, std::u16string_view recipient,
                                      std::vector<SpamItem>* spam_list) {
  const Selection selection = {PatternFor(recipient), start, end};
  const char16_t* failure = u"Inbound table generated nothing.";
  try {
    const Days inbound = CountInboundDays(InitAcquire(), selection);
    helper_.Info(u"m_uiDailyTotals: %d", inbound.size());
    failure = u"Anti-spam table generated nothing.";
    const Days verdicts = CountSpamDays(InitAcquire(), selection, recipient.empty() ? nullptr : spam_list);
    helper_.Info(u"m_uiSpamPerDay: %d", verdicts.size());
    if (inbound.empty() && verdicts.empty()) helper_.Info(u"No inbound/anti-spam data available.");
    return SumOf(ComposeDays(helper_, inbound, verdicts));
  } catch (...) {
    helper_.Error(failure);
    throw;
  }
}

std::vector<std::u16string> CGetTotals::GetIncludedUsers(bool only_include, std::u16string_view addresses) {
  helper_.Info(u"GetIncludedUsers()...");
  Addresses excluded = NonExistingUsers(helper_, InitAcquire());
  std::vector<std::u16string> users;
  if (only_include && !addresses.empty()) {
    for (const std::u16string_view address : SplitAddresses(addresses)) {
      if (BeginsWithQuote(address) || excluded.contains(address)) continue;
      users.push_back(excluded.empty() ? std::u16string(address) : text::ToLower(address));
    }
    helper_.Info(u"Total of <%d> users need to be processed (OnlyInclude)", users.size());
    return users;
  }

  if (addresses.empty()) helper_.Info(u"No users are to be excluded from the final users list.");
  for (const std::u16string_view address : SplitAddresses(addresses)) excluded.emplace(address);
  helper_.Info(u"Building query to get list of recipients...");
  for (const std::u16string& user : QueryAddresses(helper_, InitAcquire(), kAllUsers)) {
    if (!excluded.contains(user)) users.push_back(user);
  }
  helper_.Info(u"Total of <%d> users need to be processed (AllExcept).", users.size());
  return users;
}

std::vector<std::u16string> CGetTotals::GetWriters() {
  const Addresses writers = QueryAddresses(helper_, InitAcquire(), u"SELECT DISTINCT [mfrom] AS [mto] FROM log_out");
  return {writers.begin(), writers.end()};
}

}  // namespace reports
