// Whether the block list covers a link: the record of its host, or of a parent domain, has a pattern that matches.
//
//   blocklist::BlocklistLookup lookup(store, key_string);
//   const auto patterns = lookup.CollectPatterns(lookup.SplitHost(url));
//   if (lookup.is_phish(url, patterns)) ...
#pragma once

#include <functional>
#include <map>
#include <stdexcept>
#include <vector>

#include "common/blocklist/store.h"

namespace blocklist {

// A pattern is no regular expression, or its search was given up.
class LookupFailure : public std::runtime_error {
  using runtime_error::runtime_error;
};

// For the links of one mail: a record that many of them share is read and compiled once.
class BlocklistLookup {
 public:
  struct Pattern {
    std::string text;
    std::function<bool(std::string_view url)> compiled = {};  // when it is first needed
  };
  using Labels = std::vector<std::string>;
  using Patterns = std::vector<Pattern*>;  // they live as long as the lookup

  BlocklistLookup(const orvelBerkelyDB::orvelBDB& store, std::string key_string)
      : store_(store), key_string_(std::move(key_string)) {}

  static Labels SplitHost(std::string_view url);  // one empty label without a host
  Patterns CollectPatterns(const Labels& labels);
  // Throws a LookupFailure at the first pattern that cannot be tried.
  static bool is_phish(std::string_view url, const Patterns& patterns);

 private:
  const orvelBerkelyDB::orvelBDB& store_;
  const std::string key_string_;
  std::map<std::string, std::vector<Pattern>> records_;  // by host
};

}  // namespace blocklist
