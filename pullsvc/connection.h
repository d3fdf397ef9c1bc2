// Whether a round may use the network, and the line that is dialled for it. Only the thread of the rounds uses it.
#pragma once

#include <optional>

#include "platform/net/dial_up.h"
#include "pullsvc/service_context.h"

namespace pullsvc {

class CConnection {
 public:
  explicit CConnection(ServiceContext& service) : service_(service), settings_(service.configuration.dialup) {}

  // For each round anew, also while visits of an earlier one last. The monitor gets the reason for a refusal.
  bool Open();
  // A line that was up already stays up.
  void Close();

 private:
  bool IsHourAllowed() const;
  bool UseRouter() const;
  bool UsePhoneBook();
  bool Dial(const net::RasDialParams& params);
  bool HangUp();

  ServiceContext& service_;
  const DialUp& settings_;
  std::optional<net::RasConnection> dialled_;
};

}  // namespace pullsvc
