/*
 * Puts the COM methods of databases and entries on top of private virtual functions that the
 * derived classes fill in. The public methods check the arguments, call such a function and turn
 * what it throws into a result. Lists of entries go out through an Enumerator, which owns its list
 * and hands it out piece by piece.
 */
#include "outside/userlocator/user_database.h"

#include "platform/com/described.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace userlocator {
namespace {

class Enumerator final : public com::Object<IUserEntryEnum> {
 public:
  explicit Enumerator(Users users) : users_(std::move(users)) {}

  // Of five users, calls for two deliver 2, 2 and 1, the last with S_FALSE. The slots that are not
  // filled are null.
  HRESULT Next(ULONG count, IUserEntry** entries, ULONG* fetched) override {
    if (!entries) return E_POINTER;
    const std::lock_guard hold(position_lock_);
    std::fill_n(entries, count, nullptr);
    ULONG given = 0;
    while (given < count && position_ < users_.size()) com::Give(users_[position_++].get(), &entries[given++]);
    if (fetched) *fetched = given;
    return given == count ? S_OK : S_FALSE;
  }
  HRESULT Reset() override {
    const std::lock_guard hold(position_lock_);
    position_ = 0;
    return S_OK;
  }

 private:
  // Never changes, so the lock has to cover the position alone.
  const Users users_;
  std::mutex position_lock_;
  size_t position_ = 0;
};

// The body of a method with an out parameter, which is null after a failure.
template <class T, class Body>
HRESULT Answer(T** out, Body body) {
  return com::GuardDescribed([&] {
    if (!out) return E_POINTER;
    *out = nullptr;
    return body();
  });
}

HRESULT GiveAll(Users users, IUserEntryEnum** out) {
  return com::Give(com::Make<Enumerator>(std::move(users)).get(), out);
}

}  // namespace

HRESULT UserEntry::GetId(BSTR* id) {
  // The comma makes S_OK the result once the assignment is done; if NewBstr throws, the guard
  // gives the result instead.
  return Answer(id, [&] { return *id = com::NewBstr(Id()), S_OK; });
}

HRESULT UserEntry::Open() {
  return com::GuardDescribed([&] { return Load(), S_OK; });
}

HRESULT UserEntry::GetProperty(const char16_t* name, VARIANT* value) {
  return com::GuardDescribed([&] {
    if (!value) return E_POINTER;
    const std::optional<std::u16string> text = Property(text::View(name));
    if (!text) return kUserPropertyMissing;
    const com::Variant found(*text);
    // The caller gets a copy of its own, as the local one is cleared on return. VariantCopy first
    // clears the target, so the caller must have initialized it.
    return VariantCopy(value, &found);
  });
}

HRESULT UserEntry::GetAssociatedUOs(LONG kind, IUserEntryEnum** entries) {
  // An entry that doesn't override Groups gives an empty list here, not a failure.
  return Answer(entries, [&] { return kind == kGroupsOfUser ? GiveAll(Groups(), entries) : E_INVALIDARG; });
}

HRESULT UserDatabase::Open(LONG, const char16_t* connection) {
  return com::GuardDescribed([&] { return Connect(text::View(connection)), S_OK; });
}

HRESULT UserDatabase::Close() {
  return com::GuardDescribed([&] { return Disconnect(), S_OK; });
}

HRESULT UserDatabase::FindUser(LONG kind, const char16_t* name, IUserEntry** user) {
  return Answer(user, [&] { return com::Give(Find(kind, text::View(name)).get(), user); });
}

HRESULT UserDatabase::AreRecipients(std::span<const std::u16string> addresses, std::vector<bool>* known) {
  return com::GuardDescribed([&] { return *known = AreKnown(addresses), S_OK; });
}

// Asks for one address after another. When one look-up throws, the whole call fails and the
// caller's vector keeps its old content.
std::vector<bool> UserDatabase::AreKnown(std::span<const std::u16string> addresses) {
  std::vector<bool> known;
  for (const std::u16string& address : addresses) known.push_back(bool(Find(kUserByRecipient, address)));
  return known;
}

HRESULT UserDatabase::FindUsers(LONG options, const char16_t* pattern, IUserEntryEnum** users) {
  return Answer(users, [&] {
    if (!(options & (kFindUsers | kFindGroups))) return E_INVALIDARG;
    Users found;
    // A pattern of blanks becomes an empty one, which stands for everybody.
    const bool is_whole = FindAll(options, text::Trim(text::View(pattern)), &found);
    GiveAll(std::move(found), users);
    // A list that was cut short is still handed over; S_FALSE is the only sign of it.
    return is_whole ? S_OK : S_FALSE;
  });
}

}  // namespace userlocator
