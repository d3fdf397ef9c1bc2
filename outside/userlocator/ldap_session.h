// One connection to a directory, over libldap, for one thread at a time. Texts are UTF-8. What fails throws a
// DirectoryError.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "outside/userlocator/ldap_settings.h"
#include "platform/text/compare.h"

struct ldap;

namespace userlocator {

class DirectoryError : public _com_error {
 public:
  enum class Kind {
    kRefused,  // the server, or the settings, say no
    kLost,     // the connection has ended
    kSilent,   // no answer in time, or one without an end
  };
  DirectoryError(Kind kind, std::string_view description);

  const Kind kind;
};

struct Record {
  std::string name;  // the distinguished one
  std::map<std::string, std::vector<std::string>, text::LessNoCase> attributes;

  std::span<const std::string> Values(std::string_view attribute) const;
  bool Has(std::string_view attribute, std::string_view value) const;  // in any case
};

struct Query {
  enum class Reach {
    kFirst,  // one of the entries below the base
    kAll,
    kPaged,  // all, where they may be many
    kEntry,  // the one with the name, if there is one
  };
  Reach reach;
  const char* const* attributes;  // null behind the last
  std::string filter = "(objectClass=*)";
  std::string name = {};
  // Of the search as a whole, with all its pages; one that goes beyond them has failed. Each page has five seconds.
  std::chrono::seconds most_time{5};
  size_t most_bytes = 8'000'000;
};

struct Found {
  std::vector<Record> records;
  bool is_whole = true;  // false when a size limit has ended the search
};

// A value as it has to stand in a filter.
std::string Escaped(std::string_view value);

class LdapSession {
 public:
  explicit LdapSession(const LdapSettings& settings);  // connected and bound

  Found Search(const Query& query);

 private:
  struct Unbind {
    void operator()(ldap* handle) const;
  };

  void Connect(const LdapSettings& settings);
  void Encrypt();
  void Bind(const LdapSettings& settings);
  std::string FirstNamingContext();
  struct Progress;
  void SearchPage(const Query& query, Progress* progress);
  void Check(int code, std::string_view step) const;

  std::string url_;
  std::unique_ptr<ldap, Unbind> handle_;
  std::string base_;
};

}  // namespace userlocator
