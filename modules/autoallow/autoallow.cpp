// Auto-allow: a content module that learns whom the organisation writes to, so that the whitelist welcomes their
// answers. It has no verdict, and leaves the message as it is.
#include "modules/autoallow/authorship.h"
#include "modules/autoallow/awl_cache.h"
#include "modules/autoallow/local_domains.h"
#include "mta/bag.h"

namespace autoallow {
namespace {

constexpr size_t kLoggedAddresses = 10;  // of one message

// CustomInit() has to come before RefreshConfig(), which reads through channels_. Until
// RefreshConfig() has found a settings row, is_enabled_ is false and each message is skipped.
class Context final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;
  ~Context() override {
    // Saves what is still in the cache. The members are still alive in a destructor's body, which
    // matters because Flush() uses database_ and calls back into IsBlocked().
    framework::Guard(module().logger(), u"MTAM_UnInitContext3", [&] { cache_.Flush(); });
  }

  void CustomInit(VARIANT* channels) override;
  bool RefreshConfig() override;
  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict*) override;

 private:
  void ForgetOwnAddresses();
  void ReadSettings(_Recordset& row);
  const char16_t* FindReasonToSkip(IPropertyBag* bag);
  bool IsFromUser();
  void CountRecipients();
  bool IsOutside(const text::Address& address) const;
  bool IsBlocked(const text::Address& address);

  // Only the pointer is kept, and each RefreshConfig() reads through it again, so the array has to
  // outlive that use.
  VARIANT* channels_ = nullptr;
  bool is_enabled_ = false;
  text::Address robot_;  // the same in many installations, which a spammer could borrow
  OrvelLocalDomains local_domains_{module().logger()};
  lists::AutoAllowDatabase database_{module().logger()};
  // Has to stay below database_, to which it holds a reference: members are built from top to
  // bottom and destroyed in reverse.
  CAwlCache cache_{module().logger(), database_, std::bind_front(&Context::IsBlocked, this)};
};

void Context::CustomInit(VARIANT* channels) {
  channels_ = channels;
  // A file that does not open does not stop the module. Flush() asks is_usable() before it writes.
  framework::Guard(module().logger(), u"CModuleContext::CustomInit", [&] { database_.Open(); });
  LogInfo(*this, u"AutoallowMode: PerformanceTimer Mode");
}

bool Context::RefreshConfig() {
  if (!local_domains_.Refresh(channels_)) LogWarning(*this, u"Failed to refresh local domains cache");
  const com::Ptr<_Recordset> rows = db_config().Query(u"SELECT * FROM %s", u"autoallowplugin");
  // Without a row the former switch and limits stay in force.
  rows->Eof() ? LogError(*this, u"Failed to load configuration information from db...") : ReadSettings(*rows);
  const com::Ptr<_Recordset> robot = db_config().Query(u"SELECT robotaddress FROM %s", u"dirrobot_config");
  robot_ = robot->Eof() ? text::Address() : text::Address(robot->Field(u"robotaddress").Text());
  // Comes last, since it compares the table with the domains and the robot address read just
  // above.
  ForgetOwnAddresses();
  return true;
}

// Of users, and the robot's. They may have been learnt by an earlier version or another server, or before their domain
// was an own one. Whoever forged them would be welcome.
void Context::ForgetOwnAddresses() {
  if (!database_.is_usable()) return;
  // A failure in here is kept from RefreshConfig(), which still returns true.
  framework::Guard(module().logger(), u"ForgetOwnAddresses", [&] {
    database_.Change([&](const com::Ptr<_Connection>& learnt) {
      const std::u16string domain = u"lower(substr(entry, instr(entry, '@') + 1))";
      // Gathered first and deleted after the loop, so that the table does not change while its
      // rows are being read.
      std::vector<com::Variant> own;
      for (const auto rows = learnt->Execute(u"SELECT DISTINCT " + domain + u" AS domain FROM autoallow"); !rows->Eof();
           rows->MoveNext()) {
        const std::u16string found = rows->Field(u"domain").Text();
        if (local_domains_.IsLocalDomain(text::Domain(found))) own.emplace_back(found);
      }
      ado::NewCommand(learnt, u"DELETE FROM autoallow WHERE entry = ?")->Execute({com::Variant(robot_.text())});
      for (const com::Variant& found : own)
        ado::NewCommand(learnt, u"DELETE FROM autoallow WHERE " + domain + u" = ?")->Execute({found});
    });
  });
}

void Context::ReadSettings(_Recordset& row) {
  // Any value that is not a VT_I4, such as a null, gives the usual one: the default from Limits,
  // or 0 for the switch, which leaves the module off.
  const auto number = [&](const char16_t* column, LONG usual) {
    const com::Variant value = row.Field(column).Value();
    return value.vt == VT_I4 ? value.lVal : usual;
  };
  const Limits usual;
  const Limits limits = {number(u"max_records", usual.max_records), number(u"max_cachesize", usual.max_cachesize),
                         number(u"max_cacheelapsed", usual.max_cacheelapsed)};
  is_enabled_ = number(u"enable_autoallow", 0) == 1;
  cache_.set_limits(limits);
  LogInfo(*this, u"AWL Enabled: [%s]", is_enabled_ ? u"yes" : u"no");
  LogInfo(*this, u"AWL Max Records: [%d]", limits.max_records);
  LogInfo(*this, u"AWLCache Max Items: [%d]", limits.max_cachesize);
  LogInfo(*this, u"AWLCache Max TTL: [%d]", limits.max_cacheelapsed);
}

bool Context::ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict*) {
  if (const char16_t* const reason = FindReasonToSkip(bag)) {
    LogInfo(*this, reason);
    return false;
  }
  CountRecipients();
  LogInfo(*this, u"Elapsed time since last flush: [%d ms ago]", cache_.elapsed());
  LogInfo(*this, u"Flush Failsafe: [enabled] ...");
  // Skipped messages return before this point. Counts that are overdue wait for the next message
  // that gets here, or for the destructor.
  if (cache_.IsFlushRequired()) cache_.Flush();
  return false;
}

// A line for the log, or null.
const char16_t* Context::FindReasonToSkip(IPropertyBag* bag) {
  // The cheap tests come first; IsFromUser(), which may have to read the text, comes last. A
  // message without the recipients property goes on, and CountRecipients() sorts out its local
  // addresses.
  if (!is_enabled_) return u"Autoallow is disabled ...";
  const auto kinds = ReadProperty(bag, ORVEL_MTASMTP_MC_Recipients);
  if (kinds && kinds->ulVal == kOnlyLocalRecipients) return u"All recipients are local, skipping ...";
  return IsFromUser() ? nullptr : u"No user has written the message himself, skipping ...";
}

bool Context::IsFromUser() {
  // Two senders are looked at. SenderOf() must not be empty, as it is for bounces, and the domain
  // of MimeSenderOf() must be a local one.
  return !lists::SenderOf(message()).empty() && local_domains_.IsLocalDomain(lists::MimeSenderOf(message()).domain()) &&
         IsWrittenByPerson(message());
}

void Context::CountRecipients() {
  size_t counted = 0;
  for (const text::Address& address : message().SmtpRecipients()) {
    if (!IsOutside(address)) continue;
    cache_.Add(address);
    // Twenty outside recipients give ten of these lines and, at the eleventh, a single "more
    // emails present". All twenty are counted.
    if (++counted <= kLoggedAddresses) LogInfo(*this, u"[%s] added to cache ...", address.Lower());
    if (counted == kLoggedAddresses + 1) LogInfo(*this, u"more emails present ...");
  }
}

bool Context::IsOutside(const text::Address& address) const {
  const text::Domain domain = address.domain();
  if (domain.empty()) {
    LogWarning(*this, u"[%s] is not a valid email address", address.text());
    return false;
  }
  // The robot is compared by its whole address, because its domain need not be among the local
  // ones.
  if (address == robot_) return false;
  LogInfo(*this, u"Processing [%s] [domain: %s]", address.Lower(), domain.text());
  if (!local_domains_.IsLocalDomain(domain)) return true;
  LogInfo(*this, u"Local domain detected ... skipping");
  return false;
}

// He stays so, whatever he is written, if only to be left in peace.
bool Context::IsBlocked(const text::Address& address) {
  const std::u16string blocked = text::Format(u"SELECT TOP 1 id FROM antispam2_blacklist WHERE type IN (%d, %d, %d)",
                                              lists::kMimeFrom, lists::kSmtpFrom, lists::kAllFrom);
  return lists::HasAnyOf(db_config(), {blocked + u" AND entry"}, {&address, 1});
}

}  // namespace
}  // namespace autoallow

const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "autoallow",
    .display_name = u"Autoallowing Module",
    .needs_mail = false,
    .mark = {.for_hits_only = true},
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  // Each call makes a Context with a cache and a database object of its own.
  return std::make_unique<autoallow::Context>(module);
}
