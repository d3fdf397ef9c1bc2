/*
 * Called after a transfer of records, sends a digest once its scheduled moment has passed. Attend
 * reads the settings, DuePeriod works out the period, and DigestMailer sends it, to the
 * administrator or, through SendToUsers, to one user after the other. The progress lies in the
 * registry: Running marks a started period, LastUser the last user recorded as dealt with, and End
 * the end of the last finished period. An interrupted run thereby goes on with the same period,
 * provided these values are written in their present order.
 */
#include "outside/attendant/digests.h"

#include <set>

#include "listrouting/list_folder.h"
#include "mta/local_domains.h"
#include "outside/attendant/digest_users.h"
#include "outside/scanfw/addresses.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/system/product_key.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace attendant {
namespace {

// Digest::Kind is the index, so the order here must follow that enumeration.
constexpr struct {
  const char16_t* columns;
  const char16_t* key;
  const char* name;
} kKinds[] = {{u"admin_", u"\\Digests\\Administrator", "The administrator's digest"},
              {u"recips_", u"\\Digests\\Users", "The users' digest"}};

constexpr char16_t kSince[] = u"Since", kEnd[] = u"End", kRunning[] = u"Running", kLastUser[] = u"LastUser";

void CheckRegistry(DWORD error) {
  if (error) throw _com_error(HRESULT_FROM_WIN32(error), u"The registry cannot be written: " + sys::ErrorText(error));
}

// Gives nothing for a missing or unreadable value. Compared with a moment, nothing counts as
// earlier, so a missing value triggers neither the clock correction in Attend nor the resumption
// of a run in DuePeriod.
std::optional<Moment> ReadMoment(const sys::RegKey& state, const char16_t* name) {
  const std::optional<text::OleDate> date = text::ParseDate(state.Text(name).value_or(u""));
  return date ? std::optional(ToMoment(*date)) : std::nullopt;
}

void WriteMoment(const sys::RegKey& state, const char16_t* name, Moment moment) {
  const text::DateTime at = text::FromOleDate(ToOleDate(moment));
  CheckRegistry(state.SetText(
      name, text::Format(u"%04d-%02d-%02d %02d:%02d:%02d", at.year, at.month, at.day, at.hour, at.minute, at.second)));
}

// Nothing while the digest is off.
std::optional<DigestSettings> ReadSettings(_Connection& config, Digest::Kind kind) {
  const com::Ptr<_Recordset> row = config.Execute(u"SELECT * FROM digest");
  // The fallback -1 is outside the ranges that IsValid tests, and a flag with it counts as off.
  const auto number = [&](const std::u16string& name) { return row->Field(kKinds[kind].columns + name).Number(-1); };
  if (row->Eof() || number(u"enabled") != 1) return std::nullopt;
  DigestSettings settings = {DigestFrequency(number(u"when")), number(u"day"),         number(u"time"),
                             DigestFormat(number(u"format")),  number(u"counts") == 1, number(u"distribution") == 1};
  if (kind == Digest::kUsers) {
    settings.has_list = number(u"list") == 1;
    settings.users = DigestUsers(number(u"reciplist"));
  }
  return settings;
}

// Without the blank ones.
std::vector<std::u16string> TextsOf(_Connection& config, const char16_t* column, const char16_t* table) {
  std::vector<std::u16string> texts;
  const com::Ptr<_Recordset> rows = config.Execute(text::Format(u"SELECT %s FROM %s", column, table));
  for (; !rows->Eof(); rows->MoveNext()) {
    const std::u16string value = rows->Field(column).Text();
    if (!text::Trim(value).empty()) texts.emplace_back(text::Trim(value));
  }
  return texts;
}

std::u16string AdministratorsAddress(_Connection& config) {
  const std::vector<std::u16string> texts = TextsOf(config, u"Object_ID", u"administrator");
  return texts.empty() ? u"" : text::FromUtf8(scanfw::AddressIn(texts.front()));
}

// Strangers choose what stands in front of the domain. It may not read as several addresses.
bool IsPlain(const text::Address& address) {
  return !address.domain().empty() && address.local().find_first_of(u",:;\"\\") == std::u16string_view::npos;
}

std::set<text::Address> LocalUsers(_Connection& config, DigestUsers choice) {
  std::u16string listed;
  for (const std::u16string& address : TextsOf(config, u"email", u"digest_recipients"))
    listed += text::Address(address).text() + u';';
  LocalDomains domains;
  domains.Read(config.Execute(u"SELECT * FROM DOMAIN_LIST"));
  // The set drops duplicates and gives a fixed order, which SendToUsers needs to go on behind the
  // last user.
  std::set<text::Address> users;
  for (const std::u16string& text : UsersToAsk(choice, listed)) {
    const text::Address user(text);
    if (IsPlain(user) && domains.Has(user)) users.insert(user);
  }
  // All subscribers of a mailing list would get its digest. Only an administrator who names the list wants that.
  if (choice == DigestUsers::kOnlyListed) return users;
  for (const auto lists = config.Execute(listroute::kAddressQuery); !lists->Eof(); lists->MoveNext())
    users.erase(text::Address(lists->Field(u"address").Text()));
  return users;
}

}  // namespace

void Digest::AfterTransfer(Moment transfer_began, bool is_complete) {
  const std::string lead = std::string(kKinds[kind_].name) + " is not sent: ";
  // Exceptions end here as reports. An empty obstacle stands for sent, not yet due and switched
  // off alike, and ends a trouble reported earlier.
  try {
    const std::string obstacle = Attend(transfer_began, is_complete);
    obstacle.empty() ? trouble_.End() : trouble_.Warning(lead + obstacle);
  } catch (...) {
    if (!is_stopping_()) trouble_.Error(lead + CurrentReason());
  }
}

std::string Digest::Attend(Moment transfer_began, bool is_complete) {
  const com::Ptr<_Connection> config = ado::OpenConfiguration();
  const std::optional<DigestSettings> settings = ReadSettings(*config, kind_);
  const std::u16string key = sys::ProductKey() + kKinds[kind_].key;
  sys::RegKey state;
  // The key's existence tells whether the digest was on in the last round. Deleting it lets a
  // digest that is switched on again start afresh, without a period that reaches back over the
  // time it was off.
  const bool was_on = state.Open(sys::RegRoot::kLocalMachine, key) == ERROR_SUCCESS;
  if (!settings) {
    first_transfer_.reset();
    if (was_on) CheckRegistry(sys::DeleteRegKey(sys::RegRoot::kLocalMachine, key));
    return "";
  }
  if (!was_on) CheckRegistry(state.Create(sys::RegRoot::kLocalMachine, key));
  if (!ReadMoment(state, kSince)) WriteMoment(state, kSince, transfer_began);
  // The clock or its zone was ahead, by more than summer time makes. The digest would wait for that time to come back.
  for (const char16_t* const name : {kSince, kEnd, kRunning})
    if (ReadMoment(state, name) > transfer_began + std::chrono::hours(2)) WriteMoment(state, name, transfer_began);

  const std::vector<std::u16string> domains = TextsOf(*config, u"entry", u"DOMAIN_LIST");
  const std::u16string administrator = AdministratorsAddress(*config);
  if (!settings->IsValid()) return "one of its values in the table digest is outside its range.";
  if (domains.empty()) return "the table DOMAIN_LIST has no domain to send it from.";
  if (kind_ == kAdministrator && administrator.empty()) return "the table administrator has no address.";

  const std::optional<Period> period = DuePeriod(*settings, state, transfer_began, is_complete);
  if (!period) return "";
  // A new installation has "localhost" first, and no other server takes that for a sender.
  const auto real = std::ranges::find_if(domains, [](auto& domain) { return domain.find(u'.') != domain.npos; });
  const DigestMailer mailer(*settings, *period, real == domains.end() ? domains.front() : *real);
  if (kind_ == kAdministrator) {
    mailer.SendToAdministrator(administrator);
  } else if (!SendToUsers(mailer, settings->users, *config, state)) {
    return "";
  }
  // Closes the run: Running is no longer later than End, so DuePeriod sees no started period.
  // After an exception or a stop this line is not reached, and the next round takes up the same
  // period.
  WriteMoment(state, kEnd, period->end);
  log_.Info("%s has been sent.", kKinds[kind_].name);
  return "";
}

std::optional<Period> Digest::DuePeriod(const DigestSettings& settings, const sys::RegKey& state, Moment transfer_began,
                                        bool is_complete) {
  const Moment since = ReadMoment(state, kSince).value();
  // The first digest begins at the schedule's last moment before the switching on. Daily at 8,
  // switched on Monday 10:00: the start is Monday 08:00, and the first period ends Tuesday 08:00.
  const Moment start = ReadMoment(state, kEnd).value_or(settings.LastMoment(since));
  if (const std::optional<Moment> running = ReadMoment(state, kRunning); running > start)
    return Period{start, *running};

  const Moment scheduled = settings.LastMoment(transfer_began);
  const std::optional<Moment> end = std::exchange(first_transfer_, std::nullopt);
  if (scheduled <= std::max(start, since)) return std::nullopt;
  RequireLoggingDatabase();
  // Not for ever: the database may refuse a record for good.
  if (!is_complete && transfer_began - scheduled < std::chrono::hours(12)) {
    throw std::runtime_error("records are still waiting for the logging database.");
  }
  // The first round that finds the digest due only notes the moment; the next one sends up to it.
  // In between, another transfer can bring records that came late.
  if (!end) {
    first_transfer_ = scheduled;
    return std::nullopt;
  }
  // LastUser must be cleared before Running is written. The other way round, a stop in between
  // would leave a started run with the previous run's last user, and those up to him would get no
  // digest.
  CheckRegistry(state.SetText(kLastUser, u""));
  WriteMoment(state, kRunning, *end);
  return Period{start, *end};
}

// False when the service stops before the last of them.
bool Digest::SendToUsers(const DigestMailer& mailer, DigestUsers choice, _Connection& config,
                         const sys::RegKey& state) const {
  const auto users = LocalUsers(config, choice);
  DigestUsersCheck check{com::Ptr<_Connection>(&config)};
  // With ann, bob and eve, and LastUser at bob, this starts at eve, even if bob has left the set
  // since.
  for (auto user = users.upper_bound(text::Address(state.Text(kLastUser).value_or(u""))); user != users.end(); ++user) {
    if (is_stopping_()) return false;
    try {
      const bool is_wanted = choice == DigestUsers::kOnlyListed || check.Exists(*user);
      if (!is_wanted || !mailer.SendToUser(user->text())) continue;
    } catch (const MustWait&) {
      throw;  // he and all behind him wait for the next round
    } catch (...) {
      if (is_stopping_()) return false;
      const std::string reason = CurrentReason();
      // When this raises, the loop is left before the user is recorded. Otherwise the trouble is
      // his own: he is logged, recorded and passed over.
      RequireLoggingDatabase();  // without it they wait too
      log_.Error("The digest for %S is not sent: %s", user->text(), reason);
    }
    // Written after the mail, so a stop in between gives one user the digest twice rather than not
    // at all.
    CheckRegistry(state.SetText(kLastUser, user->text()));
  }
  return true;
}

}  // namespace attendant
