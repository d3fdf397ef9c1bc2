/*
 * Packs grants into one block of bytes: a header, a list with an entry for each grant, then the
 * owner and the group. The entries are built first, because the header holds offsets that depend
 * on their total size.
 */
#include "scanhost/security_descriptor.h"

namespace {

// The argument's type sets how many bytes are written, hence the casts and named types at the
// calls.
template <class T>
void Add(T number, std::string* bytes) {
  bytes->append(reinterpret_cast<const char*>(&number), sizeof number);
}

std::string Sid(const Account& account) {
  std::string sid = {1, char(account.size()), 0, 0, 0, 0, 0, 5};
  for (const DWORD number : account) Add(number, &sid);
  return sid;
}

}  // namespace

std::string SecurityDescriptor(const std::vector<Grant>& grants) {
  constexpr WORD kHasListAndIsInOnePiece = 0x8004;
  constexpr DWORD kHeaderSize = 20, kListHeaderSize = 8, kEntryHeaderSize = 8;

  std::string entries;
  for (const Grant& grant : grants) {
    const std::string sid = Sid(grant.account);
    Add<WORD>(0, &entries);  // allows
    Add(WORD(kEntryHeaderSize + sid.size()), &entries);
    Add(grant.rights, &entries);
    entries += sid;
  }
  const std::string owner = Sid(kAdministrators);
  // One grant to kLocalSystem: 12 bytes of account make an entry of 20 and a list of 28, so the
  // owner stands at 48 and the group at 64.
  const DWORD list_size = DWORD(kListHeaderSize + entries.size());
  const DWORD owner_at = kHeaderSize + list_size;

  std::string descriptor;
  Add<WORD>(1, &descriptor);
  Add(kHasListAndIsInOnePiece, &descriptor);
  Add(owner_at, &descriptor);
  Add(DWORD(owner_at + owner.size()), &descriptor);  // the group
  Add<DWORD>(0, &descriptor);
  Add(kHeaderSize, &descriptor);
  Add<WORD>(2, &descriptor);
  Add(WORD(list_size), &descriptor);
  Add(DWORD(grants.size()), &descriptor);
  return descriptor + entries + owner + owner;
}
