// Who vouches for a mail: whether its sender's domain lets the server that brought it send in its name. Everybody who
// asks gets the same answer, whatever is chosen for the SPF filter.
#pragma once

#include <mutex>

#include "modules/framework/message_wrapper.h"
#include "modules/spf/evaluation.h"
#include "platform/ado/ado.h"

namespace spf {

class Vouching {
 public:
  // Reads which name server to ask. A failure is a _com_error, and the old one stays.
  void Refresh(const com::Ptr<_Connection>& config);

  // What SPF says of the sender in an envelope: kPass vouches for the mail, and kFail says that another has sent it. It
  // asks name servers, for 20 seconds at most.
  Result Ask(const Query& query) const;

  // For modules: whether the domain of the envelope's sender vouches for their message or, where that has no record,
  // the author's, for anybody can make up a subdomain. Nothing when it leaves questions (modules/framework/findings.h).
  std::optional<bool> IsVouchedFor(framework::CMessageWrapper& message, const text::Address& author) const;

 private:
  const Log log_;
  mutable std::mutex lock_;  // guards what follows: questions are asked beside a refresh
  std::string dns_server_;
};

}  // namespace spf
