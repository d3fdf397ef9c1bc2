/*
 * Works out from a mail's envelope who sent it: the address, its domain, then the user with that
 * address, the user's groups and the manager's name. SenderLookup keeps the inputs until Ask,
 * which runs a Resolver over them. Each step builds on the members that earlier ones filled, so
 * their order is fixed. Only an unreadable envelope leaves no result; a later step that fails is
 * logged and leaves its part of the Sender empty.
 */
#include "modules/disclaimer/sender.h"

#include "mta/envelope.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/userlocator/lookup_time.h"
#include "platform/com/described.h"

namespace disclaimer {
namespace {

// What was found out, as the log shows it.
enum Resolved : DWORD {
  // The flags add up in the log: 63 means that everything was found, 15 that the address has a
  // numeric type and a domain but no user.
  kAddress = 0x1,
  kTypeNumber = 0x2,
  kTypeText = 0x4,
  kDomain = 0x8,
  kUser = 0x10,
  kUsersGroups = 0x20,
};

// A failure is raised, so the callers call this inside their try blocks.
std::u16string IdOf(IUserEntry& entry) {
  com::Bstr id;
  com::Check(entry.GetId(id.Out()));
  return id.str();
}

// Good for one sender, because Resolve moves the result out.
class Resolver {
 public:
  explicit Resolver(const Log& log) : log_(log) {}

  std::optional<Sender> Resolve(IPropertyBag* bag, const VARIANT& users, bool wants_manager) {
    if (FAILED(ReadAddress(bag))) return std::nullopt;
    ResolveDomain();
    ResolveUser(users);
    // This step also opens the user's entry, from which ResolveManager then reads an attribute.
    if (sender_.user) ResolveGroups();
    if (sender_.user && wants_manager) ResolveManager();
    log_.Info(u"CMTAMMessage::ResolveEntities,m_dwres_smtpmailfrom[%lu]", resolved_);
    log_.Info(u"CMTAMMessage::ResolveEntities,return[S_OK].");
    return std::move(sender_);
  }

 private:
  HRESULT ReadAddress(IPropertyBag* bag) {
    com::Variant array;
    HRESULT result = bag->Read(ORVEL_MTASMTP_SenderEmailAddress, &array, nullptr);
    if (FAILED(result)) {
      return log_.Fail(
          u"CMTAMMessage::ResolveEntities,FAILED to recover SMTP MAIL FROM from property bag,HRESULT[0x%X]", result);
    }
    if (FAILED(result = ReadSender(array, &address_))) {
      return log_.Fail(u"CMTAMMessage::ResolveEntities,Failed to obtain SMTP MAIL FROM element,HRESULT[%lu/0x%X]",
                       result, result);
    }
    log_.Info(u"CMTAMMessage::ResolveEntities,SMTP MAIL FROM[%s]", address_.text());
    std::u16string type;
    if (FAILED(result = ReadEnvelopeText(array, {0}, &type))) {
      return log_.Fail(u"CMTAMMessage::ResolveEntities,Failed to obtain SMTP MAIL FROM TYPE element,HRESULT[%lu/0X%X]",
                       result, result);
    }
    log_.Note(u"CMTAMMessage::ResolveEntities,SMTP MAIL FROM TYPE[%s]", type);
    com::Variant number(type);
    resolved_ = kAddress | kTypeText;
    // A type that is no number, such as a word, costs only the flag kTypeNumber, and the lookup
    // goes on.
    if (SUCCEEDED(VariantChangeType(&number, &number, 0, VT_UI4))) {
      resolved_ |= kTypeNumber;
    } else {
      log_.Note(
          u"CMTAMMessage::ResolveEntities,Exception raised converting SMTP MAIL FROM TYPE[%s] to numeric value,"
          u"Defaulting to 0.",
          type);
    }
    return S_OK;
  }

  // An address without a domain is no failure: the user is still looked up by the whole address.
  void ResolveDomain() {
    log_.Info(u"CMTAMMessage::ResolveEntities,Resolving domain.");
    sender_.domain = address_.domain().text();
    if (sender_.domain.empty()) {
      return log_.Warning(u"CMTAMMessage::ResolveEntities,Could not parse SMTP MAIL FROM[%s] to obtain sender domain",
                          address_.text());
    }
    log_.Detail(u"CMTAMMessage::ResolveEntities,s_smtp_senderdomain[%s].", sender_.domain);
    resolved_ |= kDomain;
  }

  // Whatever goes wrong here leaves sender_.user null, so the mail is treated as a stranger's and
  // the groups and the manager are skipped.
  void ResolveUser(const VARIANT& database) {
    log_.Info(u"CMTAMMessage::ResolveEntities,Resolving user.");
    if (database.vt != VT_UNKNOWN || !database.punkVal) {
      return log_.Error(u"CMTAMMessage::ResolveEntities,Invalid QLCHAN_USERS_UL Channel,Will not process users.");
    }
    // Kept in a member because ResolveManager asks the same interface. It comes before the check
    // for an empty address, so a bad channel is logged for delivery reports as well.
    const HRESULT result = database.punkVal->QueryInterface(IUserLookups::kId, lookups_.OutVoid());
    if (FAILED(result)) {
      return log_.Error(
          u"CMTAMMessage::ResolveEntities,QueryInterface for IOrvelUserLocator interface pointer FAILED,"
          u"HRESULT[%lu/0x%X]]",
          result, result);
    }
    if (address_.empty()) return;  // a delivery report
    com::Ptr<IUserEntry> user;
    try {
      com::CheckDescribed(lookups_->FindUser(kUserByAddress, address_.text().c_str(), user.Out()));
      // Success without an entry means that nobody has this address.
      if (!user) return;
      // Read before the user is stored below: if it fails, the sender has no user rather than a
      // user without an id.
      sender_.user_id = IdOf(*user);
    } catch (const _com_error& error) {
      return log_.Alert(u"CMTAMMessage::ResolveEntities,FindUser FAILED for [%s],HRESULT[0x%X],%s", address_.text(),
                        error.Error(), com::ReasonOf(error));
    }
    log_.Info(u"CMTAMMessage::ResolveEntities,SenderUID[%s].", sender_.user_id);
    sender_.user = std::move(user);
    resolved_ |= kUser;
  }

  void ResolveGroups() {
    log_.Info(u"CMTAMMessage::ResolveEntities,Resolving groups.");
    try {
      time_.RequireSomeLeft();
      com::CheckDescribed(sender_.user->Open());
      // Asked again, since opening the entry may have used up the time that was left.
      time_.RequireSomeLeft();
      com::Ptr<IUserEntryEnum> groups;
      const HRESULT result = sender_.user->GetAssociatedUOs(kGroupsOfUser, groups.Out());
      // Tested ahead of CheckDescribed, which would raise it as an error. Such a user simply has
      // no groups.
      if (result == E_NOTIMPL) {
        return log_.Info(
            u"CMTAMMessage::ResolveEntities,Orvel User Lookups implementation does not implement the "
            u"GetAssociatedUOs method.");
      }
      com::CheckDescribed(result);
      resolved_ |= kUsersGroups;
      com::Ptr<IUserEntry> group;
      // Takes one group at a time until Next gives something other than S_OK or no entry. If a
      // later group fails, the ids gathered so far stay in the list.
      for (ULONG fetched = 0; com::Check(groups->Next(1, group.Out(), &fetched)) == S_OK && fetched && group;) {
        sender_.group_ids.push_back(IdOf(*group));
      }
    } catch (const _com_error& error) {
      log_.ComError(u"CMTAMMessage::ResolveEntities,_com_error exception raised while opening OrvelUser object.",
                    error);
    }
  }

  // Leaves managers_name unset when the user has no manager, when the manager is not found and
  // when a call fails.
  void ResolveManager() {
    log_.Info(u"CMTAMMessage::ResolveEntities,Resolving manager.");
    try {
      const std::u16string name = AttributeOf(*sender_.user, u"manager");
      if (name.empty()) return;
      time_.RequireSomeLeft();
      com::Ptr<IUserEntry> manager;
      // The manager attribute holds a distinguished name, not a mail address, hence the other kind
      // of search.
      com::CheckDescribed(lookups_->FindUser(kUserByDistinguishedName, name.c_str(), manager.Out()));
      if (!manager) return;
      com::CheckDescribed(manager->Open());
      // An entry without a display name sets an empty string here, which Tags treats differently
      // from an unset name.
      sender_.managers_name = AttributeOf(*manager, u"displayName");
    } catch (const _com_error& error) {
      log_.ComError(u"CMTAMMessage::ResolveEntities,_com_error exception raised while looking up the manager.", error);
    }
  }

  const Log& log_;
  const userlocator::LookupTime time_;
  com::Ptr<IUserLookups> lookups_;
  text::Address address_;
  Sender sender_;
  DWORD resolved_ = 0;
};

}  // namespace

// The bag is kept as a bare pointer, so it must still exist when Ask runs.
SenderLookup::SenderLookup(IPropertyBag* bag, const VARIANT* channels, bool wants_manager)
    : bag_(bag), users_(channels[QLCHAN_USERS_UL]), wants_manager_(wants_manager) {}

void SenderLookup::Ask() {
  const Log log(this);
  sender = Resolver(log).Resolve(bag_, users_, wants_manager_);
}

std::u16string AttributeOf(IUserEntry& entry, const char16_t* name) {
  com::Variant value;
  const HRESULT result = entry.GetProperty(name, &value);
  // Tested first, because CheckDescribed would raise a missing attribute like any other failure.
  if (result == kUserPropertyMissing) return {};
  com::CheckDescribed(result);
  return value.Text();
}

}  // namespace disclaimer
