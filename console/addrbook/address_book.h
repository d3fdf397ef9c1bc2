// Lets the administrator pick users and groups: from the suite's own list, or from the directory.
//
//   COrvelAddrBook book;
//   if (book.Initialize(COrvelAddrBook::kUsers, user_mode) && book.Launch() && book.GetNumEntries() == 1)
//     Take(book.GetID(0), book.GetDisplay(0));
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/text/types.h"

namespace addrbook {
class Picker;
}

class PLATFORM_API COrvelAddrBook {
 public:
  enum Flags : DWORD { kUsers = 1, kGroups = 2, kSeveral = 8 };
  struct SecurityUser {
    std::u16string name, path, object_class;
  };

  COrvelAddrBook();
  ~COrvelAddrBook();

  // "ADO" is the own list, which has no groups; "AD" and "ORVELADCACHE" are the directory; "QUARANTINE" is the
  // directory too, with all three flags. The log smtpaddressbook says why the own list could not be opened.
  bool Initialize(DWORD flags, std::u16string_view source);
  // A cancelled picker of the directory gives true as well: go by the number of entries.
  bool Launch();
  // Before Launch. A question that may refuse to store new users in the own list.
  void AskBeforeNewUsers(std::function<bool(const std::vector<std::u16string>& addresses)> agrees);
  void Uninitialize();  // what was picked from the own list can still be read

  // Nothing for what the source does not serve or the entry does not have; std::out_of_range beyond the last entry.
  size_t GetNumEntries() const;
  std::optional<std::u16string> GetID(size_t index) const;  // as the filters know the user or group
  std::optional<std::u16string> GetDisplay(size_t index) const;
  std::optional<std::u16string> GetSAMAccount(size_t index) const;
  std::optional<SecurityUser> GetSecurityUser(size_t index) const;

 private:
  std::unique_ptr<addrbook::Picker> picker_;
};
