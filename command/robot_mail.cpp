/*
 * Holds the robot's current address for comparison from any thread, and marks the recipients of
 * mail that the robot took.
 */
#include "command/robot_mail.h"

#include "scanhost/scanhost.h"

// The follower is the last member, so the lock and the address exist before Read can run.
RobotAddress::RobotAddress(smtp::Journal journal)
    : follower_(
          "the robot's address", [this](const auto& config) { Read(config); }, std::move(journal)) {}

void RobotAddress::Read(const com::Ptr<_Connection>& config) {
  const com::Ptr<_Recordset> records = config->Execute(u"SELECT robotaddress FROM dirrobot_config");
  text::Address address(records->Eof() ? u"" : records->Field(u"robotaddress").Text());
  // Built before the lock is taken, so Is() waits only for the move.
  const std::lock_guard hold(lock_);
  address_ = std::move(address);
}

bool RobotAddress::Is(std::string_view address) const {
  const text::Address wanted(address);
  const std::lock_guard hold(lock_);
  return !address_.empty() && wanted == address_;
}

// Among the filters of accepted mail only the robot asks for no report.
bool NoteWhetherRobotTook(smtp::Mail* mail, const ScanMark& scan) {
  if (FAILED(scan.result) || !(scan.flags & kScanNoNdr)) return false;
  bool is_taken = false;
  for (smtp::Recipient& recipient : mail->record().recipients) {
    // Other recipients of the same mail stay unmarked.
    if (!recipient.is_for_handler) continue;
    recipient.properties.PutNumber(smtp::kRecipientIsTaken, 1);
    is_taken = true;
  }
  return is_taken;
}
