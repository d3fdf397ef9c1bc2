// The way of a downloaded mail to the SMTP service, which scans and delivers it; and which addresses are that
// service's. Any number of threads use it at once.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "mta/local_domains.h"
#include "pullsvc/message.h"
#include "pullsvc/scheme.h"

namespace pullsvc {

class CVirtualSMTP {
 public:
  explicit CVirtualSMTP(const CScheme& scheme);

  // Nothing when the table cannot be read.
  static std::optional<LocalDomains> GetLocalDomains();
  // Those of a header's list that are local, as the envelope will hold them. Without any domain all are.
  static std::vector<text::Address> LocalAddressesIn(std::string_view list, const LocalDomains& domains);

  // True when the mail is safe on the disk. The debug log tells why it is not.
  bool Put2PickupDir(const COrvelMessage& message, const std::string& substitute_sender) const;
  // Of what a killed service has left.
  void EmptyWorkFolder() const;

 private:
  void Submit(const std::string& file, const COrvelMessage& message, const std::string& substitute_sender) const;

  const CScheme& scheme_;
  const std::string work_folder_;
};

}  // namespace pullsvc
