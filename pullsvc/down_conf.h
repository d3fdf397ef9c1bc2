// The file fetchwell.xml: which mailboxes are visited, when, and over which line. Texts are UTF-8; a password is bytes.
#pragma once

#include <array>
#include <bitset>
#include <string>
#include <vector>

#include "pullsvc/scheme.h"

namespace pullsvc {

constexpr size_t kLongestParameter = 259;  // bytes of a server, a login or a password that the client takes

struct Mailbox {
  std::string pop_server;
  std::string login;
  std::string password;
  std::string alternate_address;
  bool send_to_alternate = true;       // and not to the addresses in the header
  std::string substitute_sender = {};  // for mail whose From field names nobody; not in the file

  std::string Name() const { return login + "@" + pop_server; }
};

enum class DialOption { kDialIfNotConnected, kOnlyIfConnected, kDialOnDemandRouter };

struct DialUp {
  bool enabled = false;
  std::string profile;
  std::string user;
  std::string password;
  DialOption option = DialOption::kDialIfNotConnected;
  std::array<std::bitset<24>, 7> forbidden_hours;  // in UTC, from Monday on
};

struct CDownConf {
  // Returns what has ended the reading before the file's end, else nothing. The debug log gets it too, and what was
  // read until then stays.
  std::optional<std::string> ReadConfData(const CScheme& scheme);
  // Throws a std::runtime_error, and leaves the file as it was.
  void WriteConfData(const CScheme& scheme) const;
  std::string FilePath() const;

  std::string folder;  // of the file
  bool log_pop = true;
  bool log_dialup = true;
  DialUp dialup;
  bool pop_enabled = false;
  LONG check_period = 10;  // minutes
  LONG max_size = 3000;    // kilobytes
  bool inform_if_larger = false;
  std::vector<Mailbox> mailboxes;
};

}  // namespace pullsvc
