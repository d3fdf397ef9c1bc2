// A mail on its way through the event handlers, and what people are told about each of its stations.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "mta/mta.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/mail.h"

class Journey {
 public:
  Journey(com::Ptr<smtp::Mail> mail, smtp::IsLocal is_local, const smtp::IsForHandler& is_robot);

  // Fires an event and tells what it brought. False when the mail was not scanned.
  bool Pass(EngineId source, std::string_view moment, const std::function<void(smtp::Mail*)>& fire);

  bool LeavesThisServer() const;  // for one of its recipients
  void SayWhereItEnds(const smtp::ServiceSettings& settings) const;
  void SaveAs(const std::string& file) const;

 private:
  std::vector<std::string> Recipients(bool are_local) const;  // but for the robot and lists

  const com::Ptr<smtp::Mail> mail_;
  const smtp::IsLocal is_local_;
  bool has_found_nothing_ = false;  // the last engine
  bool is_command_ = false;
  std::string lists_;  // that the list server would get it for, with commas
};
