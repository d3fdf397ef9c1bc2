// Users and groups in a directory. A server ignores the attributes of a filter that it does not know, so each filter
// names those of OpenLDAP and those of Windows.
#include <set>

#include "outside/userlocator/ldap_link.h"
#include "outside/userlocator/lookup_time.h"
#include "outside/userlocator/user_database.h"
#include "platform/text/convert.h"
#include "platform/text/hex.h"
#include "platform/text/starts.h"

namespace userlocator {
namespace {

using Reach = Query::Reach;
using Link = std::shared_ptr<LdapLink>;  // entries may outlive their database

constexpr size_t kLongestName = 4096;    // nobody has a longer one, and a server may hang up on it
constexpr size_t kLongestAddress = 320;  // so that a search for many stays small, too
constexpr size_t kGuidSize = 16;
constexpr std::string_view kSidMark = "SID=";

constexpr const char* kIdentity[] = {"objectClass", "objectGUID", "objectSid", "entryUUID", "cn", "mail", nullptr};
constexpr const char* kEverything[] = {"*", "+", "memberOf", nullptr};
constexpr const char* kAddresses[] = {"mail", "mailLocalAddress", "proxyAddresses", nullptr};
constexpr const char* kNothing[] = {"1.1", nullptr};

constexpr char kAnyAddress[] = "(|(mail=*)(mailLocalAddress=*)(proxyAddresses=*))";
constexpr char kUserClasses[] = "(objectClass=person)(objectClass=user)(objectClass=posixAccount)";
constexpr char kGroupClasses[] =
    "(objectClass=group)(objectClass=groupOfNames)(objectClass=groupOfUniqueNames)(objectClass=posixGroup)";
constexpr const char* kNamesAndAddresses[] = {"cn",   "displayName",      "uid",           "sAMAccountName",
                                              "mail", "mailLocalAddress", "proxyAddresses"};

constexpr struct {
  std::string_view windows;
  std::string_view usual;
} kOtherNames[] = {
    {"company", "o"},      {"department", "departmentNumber"}, {"wWWHomePage", "labeledURI"},
    {"displayName", "cn"}, {"streetAddress", "street"},        {"sAMAccountName", "uid"},
};

std::string Equals(std::string_view attribute, std::string_view value) {
  return "(" + std::string(attribute) + "=" + Escaped(value) + ")";
}

std::string AnyOf(const std::string& filters) {
  return "(|" + filters + ")";
}

std::string WithAddress(const std::string& address) {
  return AnyOf(Equals("mail", address) + Equals("mailLocalAddress", address) +
               Equals("proxyAddresses", "smtp:" + address));
}

bool HasAddress(const Record& record, const std::string& address) {
  return record.Has("mail", address) || record.Has("mailLocalAddress", address) ||
         record.Has("proxyAddresses", "smtp:" + address);
}

// Nothing for a text that is no identifier.
std::optional<std::string> WithId(std::string_view id) {
  const bool is_sid = text::StartsNoCaseAscii(id, kSidMark);
  const std::optional<std::string> bytes = text::FromHex(id.substr(is_sid ? kSidMark.size() : 0));
  if (!bytes || bytes->empty()) return std::nullopt;
  if (is_sid) return Equals("objectSid", *bytes);
  if (bytes->size() != kGuidSize) return std::nullopt;
  std::string uuid(id);
  for (const size_t hyphen : {8, 13, 18, 23}) uuid.insert(hyphen, "-");
  return AnyOf(Equals("objectGUID", *bytes) + Equals("entryUUID", uuid));
}

std::string FirstOf(const Record& record, std::string_view attribute) {
  const auto values = record.Values(attribute);
  return values.empty() ? "" : values.front();
}

std::optional<Record> FirstOf(Found found) {
  if (found.records.empty()) return std::nullopt;
  return std::move(found.records.front());
}

std::optional<Record> ReadEntry(LdapLink& link, const std::string& name, const char* const* attributes) {
  return FirstOf(link.Search({.reach = Reach::kEntry, .attributes = attributes, .name = name}));
}

class DirectoryEntry final : public UserEntry {
 public:
  DirectoryEntry(Link link, Record identity) : link_(std::move(link)), identity_(std::move(identity)) {}

 private:
  std::u16string Id() override {
    const std::string guid = FirstOf(identity_, "objectGUID"), sid = FirstOf(identity_, "objectSid");
    if (!sid.empty() && (guid.empty() || std::ranges::count(identity_.Values("objectClass"), "group"))) {
      return text::FromUtf8(std::string(kSidMark) + text::ToHex(sid));
    }
    std::string id = guid.empty() ? text::ToLowerAscii(FirstOf(identity_, "entryUUID")) : text::ToHex(guid);
    std::erase(id, '-');
    if (id.empty()) throw _com_error(kUserPropertyMissing, text::FromUtf8(identity_.name + " shows no identifier"));
    return text::FromUtf8(id);
  }

  void Load() override { Properties(); }

  std::optional<std::u16string> Property(std::u16string_view wide_name) override {
    const std::string name = text::ToUtf8(wide_name);
    if (text::EqualNoCaseAscii(name, "distinguishedName")) return text::FromUtf8(identity_.name);
    const bool is_known = text::EqualNoCaseAscii(name, "cn") || text::EqualNoCaseAscii(name, "mail");
    std::string value = FirstOf(is_known ? identity_ : Properties(), name);  // a list of users asks no more than that
    for (const auto& [windows, usual] : kOtherNames) {
      if (value.empty() && text::EqualNoCaseAscii(name, windows)) value = FirstOf(Properties(), usual);
    }
    if (value.empty()) return std::nullopt;
    return text::FromUtf8(value);
  }

  Users Groups() override {
    const LookupTime time;
    std::vector<Record> groups = GroupsThatNameIt();
    std::set<std::string, text::LessNoCase> names;
    for (const Record& group : groups) names.insert(group.name);
    for (const std::string& name : Properties().Values("memberOf")) {
      if (names.contains(name)) continue;
      time.RequireSomeLeft();
      const std::optional<Record> group = ReadEntry(*link_, name, kIdentity);
      if (group && names.insert(group->name).second) groups.push_back(*group);
    }
    std::ranges::stable_sort(groups, text::LessNoCase(), [](const Record& group) { return FirstOf(group, "cn"); });
    Users entries;
    for (Record& group : groups) entries.push_back(com::Make<DirectoryEntry>(link_, std::move(group)));
    return entries;
  }

  std::vector<Record> GroupsThatNameIt() {
    std::string filters = Equals("member", identity_.name) + Equals("uniqueMember", identity_.name);
    for (const std::string& uid : Properties().Values("uid")) filters += Equals("memberUid", uid);
    Found found = link_->Search({Reach::kPaged, kIdentity, AnyOf(filters)});
    if (!found.is_whole) throw _com_error(E_FAIL, text::FromUtf8(identity_.name + " has more groups than are shown"));
    return std::move(found.records);
  }

  const Record& Properties() {
    const std::lock_guard hold(properties_lock_);
    if (!properties_) properties_ = ReadEntry(*link_, identity_.name, kEverything);
    if (!properties_) throw _com_error(E_FAIL, text::FromUtf8(identity_.name + " is no longer in the directory"));
    return *properties_;
  }

  const Link link_;
  const Record identity_;
  std::mutex properties_lock_;
  std::optional<Record> properties_;  // never changed once they are read
};

class Directory : public UserDatabase {
 protected:
  const Link link_ = std::make_shared<LdapLink>();

 private:
  bool IsDirectory() override { return true; }

  void Connect(std::u16string_view connection) override {
    link_->Use([settings = ReadConnectionText(connection)] { return settings; });
    link_->Connect();
  }
  void Disconnect() override { link_->Use(nullptr); }

  com::Ptr<IUserEntry> Find(LONG kind, std::u16string_view name) override {
    if (name.empty() || name.size() > kLongestName) return {};
    std::optional<Record> record = FindRecord(kind, text::ToUtf8(name));
    if (!record) return {};
    return com::Make<DirectoryEntry>(link_, std::move(*record));
  }

  std::optional<Record> FindRecord(LONG kind, const std::string& name) {
    switch (kind) {
      case kUserById:
        if (const auto filter = WithId(name)) return FindFirst(*filter);
        return std::nullopt;
      case kUserByExchangeAddress:
        return FindFirst(Equals("legacyExchangeDN", name));
      case kUserByAddress:
        return FindOwner(name);
      case kUserByDistinguishedName:
        return ReadEntry(*link_, name, kIdentity);
      case kUserByRecipient:
        return FindRecipient(name);
    }
    throw _com_error(E_INVALIDARG);
  }

  std::optional<Record> FindFirst(std::string filter) {
    return FirstOf(link_->Search({Reach::kFirst, kIdentity, std::move(filter)}));
  }

  std::optional<Record> FindOwner(const std::string& address) {
    Found found = link_->Search({Reach::kAll, kIdentity, WithAddress(address)});
    if (found.records.size() > 1) {
      std::erase_if(found.records, [&](const Record& record) { return !record.Has("mail", address); });
    }
    if (!found.is_whole || found.records.size() > 1) return std::nullopt;
    return FirstOf(std::move(found));
  }

  std::optional<Record> FindRecipient(const std::string& address) {
    std::optional<Record> record = FindFirst(WithAddress(address));
    if (!record) RequireAnyAddress();
    return record;
  }

  std::vector<bool> AreKnown(std::span<const std::u16string> addresses) override {
    std::set<std::string> known, open;
    for (const std::u16string& address : addresses) {
      const std::string name = text::ToUtf8(address);
      if (!name.empty() && name.size() <= kLongestAddress) open.insert(name);
    }
    // The server alone knows how it compares, and may hide the address by which it has found somebody. So nobody has an
    // address only when the server finds nothing.
    while (open.size() > 1) {
      std::string filters;
      for (const std::string& address : open) filters += WithAddress(address);
      const Found found = link_->Search({Reach::kAll, kAddresses, AnyOf(filters)});
      if (found.records.empty() && found.is_whole) open.clear();
      const size_t explained = std::erase_if(open, [&](const std::string& address) {
        const auto has_it = [&](const Record& record) { return HasAddress(record, address); };
        return std::ranges::any_of(found.records, has_it) && known.insert(address).second;
      });
      if (explained == 0) break;
    }
    for (const std::string& address : open) {
      if (FindFirst(WithAddress(address))) known.insert(address);
    }
    std::vector<bool> answers;
    for (const std::u16string& address : addresses) answers.push_back(known.contains(text::ToUtf8(address)));
    if (std::ranges::count(answers, false)) RequireAnyAddress();
    return answers;
  }

  // A server answers that nobody has an address also when the account may not see it.
  void RequireAnyAddress() {
    if (link_->ShowsAny({Reach::kFirst, kNothing, kAnyAddress})) return;
    throw _com_error(E_FAIL, u"The directory shows no address at all to this account");
  }

  bool FindAll(LONG options, std::u16string_view pattern, Users* users) override {
    std::string filter =
        AnyOf(std::string(options & kFindUsers ? kUserClasses : "") + (options & kFindGroups ? kGroupClasses : ""));
    if (!pattern.empty()) {
      const std::string holds = "=*" + Escaped(text::ToUtf8(pattern)) + "*)";
      std::string places;
      for (const std::string attribute : kNamesAndAddresses) places += "(" + attribute + holds;
      filter = "(&" + filter + AnyOf(places) + ")";
    }
    Found found = link_->Search({.reach = Reach::kPaged,
                                 .attributes = kIdentity,
                                 .filter = filter,
                                 .most_time = std::chrono::minutes(1),
                                 .most_bytes = 250'000'000});
    for (Record& record : found.records) {
      if (record.Has("objectClass", "computer")) continue;  // which Windows counts among its users
      users->push_back(com::Make<DirectoryEntry>(link_, std::move(record)));
    }
    return found.is_whole;
  }
};

// It connects at its first look-up, so it opens whatever the state of the directory.
class ConfiguredDirectory final : public Directory {
  void Connect(std::u16string_view) override { link_->Use(ConfiguredLdapSettings); }
};

}  // namespace

com::Ptr<IORVELDB> NewDirectory() {
  return com::Make<Directory>();
}

com::Ptr<IORVELDB> NewConfiguredDirectory() {
  return com::Make<ConfiguredDirectory>();
}

}  // namespace userlocator
