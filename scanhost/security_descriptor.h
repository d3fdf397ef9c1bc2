// The access rights of a class in the binary form that its registry values have. Nothing here reads them:
// whoever may enter the folder of the host's socket may use its classes.
#pragma once

#include <string>
#include <vector>

#include "platform/text/types.h"

// The numbers of an account below the authority "NT".
using Account = std::vector<DWORD>;
inline const Account kLocalSystem = {18};
inline const Account kNetworkService = {20};
inline const Account kAdministrators = {32, 544};
inline const Account kInteractiveUsers = {4};

enum ClassRight : DWORD {
  kExecute = 1,
  kExecuteLocally = 2,
  kExecuteRemotely = 4,
  kActivateLocally = 8,
  kActivateRemotely = 16,
};
constexpr DWORD kAllClassRights = 31;

struct Grant {
  DWORD rights;
  Account account;
};

// Owned by the administrators.
std::string SecurityDescriptor(const std::vector<Grant>& grants);
