// Connections that have to be dialled. The phone book is phonebook.ini in the installation; each section is an entry
// with three commands, which no shell sees:
//
//   [Provider]
//   status = ...    exit code 0: the connection is active
//   dial = ...      returns when the line is up; reads user and password as two lines; exit code 19: login refused
//   hangup = ...
//
// The calls return an error number, 0 for success. A command that outlasts its time, or the stop, is ended.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/system/wait.h"

enum : DWORD {
  ERROR_CANNOT_OPEN_PHONEBOOK = 621,
  ERROR_CANNOT_FIND_PHONEBOOK_ENTRY = 623,
  ERROR_AUTHENTICATION_FAILURE = 691,
  ERROR_CANCELLED = 1223,  // by the stop
};

namespace net {

constexpr char kPhoneBook[] = "phonebook.ini";

struct RasConnection {
  std::string entry;
};
struct RasDialParams {
  std::string entry;
  std::string user = {};
  std::string password = {};
};

PLATFORM_API DWORD RasEnumConnections(sys::Event& stop, std::vector<RasConnection>* active);
// The phone book keeps no logins: this only finds the entry.
PLATFORM_API DWORD RasGetEntryDialParams(const RasDialParams& params);
// Whenever the command has run, also in vain, there is a connection to hang up.
PLATFORM_API DWORD RasDial(const RasDialParams& params, sys::Event& stop, std::optional<RasConnection>* connection);
// It gets a moment also after the stop.
PLATFORM_API DWORD RasHangUp(const RasConnection& connection, sys::Event& stop);
// ERROR_INVALID_HANDLE when the connection has ended.
PLATFORM_API DWORD RasGetConnectStatus(const RasConnection& connection, sys::Event& stop);
PLATFORM_API std::u16string RasGetErrorString(DWORD error);

}  // namespace net
