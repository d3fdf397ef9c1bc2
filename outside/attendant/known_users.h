// Whom the recipient check turns away, for he exists only in the mail of those who guess names.
#pragma once

#include <set>

#include "outside/userlocator/userlocator.h"
#include "platform/ado/ado.h"
#include "platform/text/compare.h"

namespace attendant {

class KnownUsers {
 public:
  explicit KnownUsers(const com::Ptr<_Connection>& config);

  // False only while the check is on and has its answer.
  bool MayHave(const std::u16string& address) const;

 private:
  com::Ptr<IORVELDB> users_;
  std::set<std::u16string, text::LessNoCase> mailing_lists_;
};

}  // namespace attendant
