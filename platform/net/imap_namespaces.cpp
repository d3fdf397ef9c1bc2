/*
 * Walks a view over the answer from front to back: each reader cuts off what it has matched, so
 * the order of the calls is the grammar. A mismatch goes up as false through ReadList to Parse and
 * ends the reading there, while the lists filled so far keep their entries.
 */
#include "platform/net/imap_namespaces.h"

#include <algorithm>

#include "platform/text/compare.h"
#include "platform/text/starts.h"

namespace net {

bool CNamespaceInfo::Parse(std::string_view answer) {
  *this = {};
  rest_ = answer;
  return ReadList(&personal) && ReadList(&other_users) && ReadList(&shared);
}

bool CNamespaceInfo::ReadList(std::vector<ImapNamespace>* list) {
  SkipSpace();
  if (text::StartsNoCaseAscii(rest_, "NIL")) {
    rest_.remove_prefix(3);
    return true;
  }
  if (!Take('(')) return false;
  do {
    // The entry joins the list before it is read, so a failure leaves a partly filled one at the
    // end.
    if (!ReadEntry(&list->emplace_back())) return false;
  } while (!Take(')'));
  return true;
}

bool CNamespaceInfo::ReadEntry(ImapNamespace* entry) {
  if (!Take('(') || !ReadQuoted(&entry->prefix) || !ReadQuoted(&entry->delimiter)) return false;
  // One extension may follow the delimiter, such as "X-PARAM" ("FLAG1").
  return Take(')') || (SkipExtension() && Take(')'));
}

bool CNamespaceInfo::ReadQuoted(std::string* value) {
  if (!Take('"')) return false;
  *value = rest_.substr(0, rest_.find('"'));
  rest_.remove_prefix(value->size());
  if (!Take('"')) return false;
  SkipSpace();
  return true;
}

bool CNamespaceInfo::SkipExtension() {
  const size_t name = std::ranges::find_if(rest_, text::IsSpace<char>) - rest_.begin();
  rest_.remove_prefix(std::min(name + 1, rest_.size()));
  if (!Take('(')) return false;
  rest_.remove_prefix(std::min(rest_.find(')'), rest_.size()));
  if (!Take(')')) return false;
  SkipSpace();
  return true;
}

bool CNamespaceInfo::Take(char c) {
  const bool follows = rest_.starts_with(c);
  rest_.remove_prefix(follows);
  return follows;
}

void CNamespaceInfo::SkipSpace() {
  while (!rest_.empty() && text::IsSpace(rest_.front())) rest_.remove_prefix(1);
}

}  // namespace net
