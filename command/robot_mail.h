// Command mail on its way to the robot. The robot is a filter of accepted mail, and its address is the one that the
// SMTP service leaves to its handler.
#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "command/config_follower.h"
#include "command/scan_mark.h"
#include "platform/smtp/service/mail.h"
#include "platform/text/address.h"

// `robotaddress` of the table dirrobot_config, also when it changes, and whether the robot is switched on or not.
class RobotAddress {
 public:
  // Raises a _com_error when it cannot be read. A later failure is told, and the address known so far stays.
  explicit RobotAddress(smtp::Journal journal);

  bool Is(std::string_view address) const;  // at once, from any thread

 private:
  void Read(const com::Ptr<_Connection>& config);

  mutable std::mutex lock_;  // guards the address
  text::Address address_;    // nobody without one
  ConfigFollower follower_;
};

// After the scan of accepted mail. Whether the robot has taken it as a command; its recipient then needs no report.
bool NoteWhetherRobotTook(smtp::Mail* mail, const ScanMark& scan);
