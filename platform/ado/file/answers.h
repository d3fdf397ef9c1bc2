// The answers that a database file gave to look-ups, and the hashes of the texts in its lists, for as long as it stays
// as it is. To learn that takes one call of the system, where the smallest query takes nine. All connections of the
// process to the file share them.
#pragma once

#include <array>
#include <functional>
#include <mutex>
#include <unordered_map>

#include "platform/ado/provider.h"

struct sqlite3;

namespace ado {

class Answers {
 public:
  // Those of the file that is there now.
  static std::shared_ptr<Answers> Of(const std::string& path);

  // The earlier answer to the request, or what `ask` brings.
  std::shared_ptr<Rows> Get(sqlite3* database, const Request& request,
                            const std::function<std::shared_ptr<Rows>()>& ask);

  // In ascending order those of the texts that a column has. Null while to read them all would take longer than the
  // questions that were asked since the last change.
  using Hashes = std::vector<uint32_t>;
  std::shared_ptr<const Hashes> HashesOf(sqlite3* database, const std::string& column,
                                         const std::function<Hashes()>& read);

 private:
  // The bytes of a file's header from its journal's kind to those by which SQLite itself notices a commit.
  using Version = std::array<char, 22>;

  struct OfStatement {
    std::unordered_map<std::u16string, std::shared_ptr<Rows>> by_values;
    std::shared_ptr<Rows> none;  // the commonest answer stands only once
  };

  struct OfColumn {
    Version version = {};
    std::shared_ptr<const Hashes> hashes = {};  // null until they are read
    size_t size = 0;                            // when they were read last
    size_t questions = 0;                       // that were asked since, or since a change
  };

  static std::optional<Version> VersionOf(sqlite3* database);  // nothing when the version doesn't show in the file
  std::shared_ptr<Rows> Find(const Version& version, const std::string& statement, const std::u16string& values);
  void Keep(const Version& version, const std::string& statement, std::u16string values, std::shared_ptr<Rows> rows);
  void ForgetOthers(const Version& version);
  void Forget();

  std::mutex lock_;       // guards what follows
  Version version_ = {};  // to which the answers belong
  std::unordered_map<std::string, OfStatement> by_statement_;
  size_t count_ = 0;
  std::unordered_map<std::string, OfColumn> by_column_;
};

}  // namespace ado
