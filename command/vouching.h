// Who vouches for a mail, as the SMTP service asks it: whether the domain of the envelope's sender lets the server that
// brought the mail send in its name. A server in front of this one has only handed it on.
#pragma once

#include <mutex>
#include <string_view>

#include "command/config_follower.h"
#include "contentservers/infofetch/infofetch.h"
#include "modules/spf/vouching.h"
#include "platform/smtp/service.h"

class SenderVouching {
 public:
  // Raises a _com_error when the settings cannot be read. A later failure is told, and those known so far stay.
  explicit SenderVouching(smtp::Journal journal);

  // From any thread. It asks name servers, for 20 seconds at most.
  smtp::Vouched Ask(const smtp::Bringer& bringer, std::string_view header);

 private:
  void Read(const com::Ptr<_Connection>& config);
  std::string FindServer(const std::string& client, std::string_view header);

  spf::Vouching vouching_;
  std::mutex lock_;  // guards the retriever
  const com::Ptr<IInfoRetriever> retriever_;
  ConfigFollower follower_;
};
