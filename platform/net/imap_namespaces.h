// A server's answer to NAMESPACE (RFC 2342), as far as servers really write it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace net {

// Both as they stand between their quotes.
struct ImapNamespace {
  std::string prefix;
  std::string delimiter;
};

class CNamespaceInfo {
 public:
  // The text behind the answer's name. False unless all three lists could be read.
  bool Parse(std::string_view answer);

  std::vector<ImapNamespace> personal;
  std::vector<ImapNamespace> other_users;
  std::vector<ImapNamespace> shared;

 private:
  bool ReadList(std::vector<ImapNamespace>* list);
  bool ReadEntry(ImapNamespace* entry);
  bool ReadQuoted(std::string* value);
  bool SkipExtension();
  bool Take(char c);
  void SkipSpace();

  std::string_view rest_;
};

}  // namespace net
