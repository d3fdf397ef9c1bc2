// The mails of one mailbox that are safe on this machine and may still lie on their server, since none of a visit's
// deletions counts before the server has confirmed its end. They also stand in a file, so that none comes twice after a
// crash. A mail is known by the id that the server gives it.
#pragma once

#include <set>
#include <string>
#include <vector>

namespace pullsvc {

bool IsFigure(const std::string& id);

class FetchedMails {
 public:
  explicit FetchedMails(std::string path);

  // At the begin of a visit, for what an older version has left.
  void DropReusedIds(const std::set<std::string>& on_server);

  // Whether an earlier visit has fetched it. Copies may share an id: so many are known as were fetched.
  bool Take(const std::string& id);
  // During a visit, as soon as the mail is safe.
  void Add(const std::string& id) const;
  // `remaining` are the mails of the visit that may still lie on the server. When it has met all mails there, the
  // earlier ones that it did not meet are gone.
  void EndVisit(const std::vector<std::string>& remaining, bool has_met_all);

 private:
  const std::string path_;
  std::multiset<std::string> earlier_;
};

}  // namespace pullsvc
