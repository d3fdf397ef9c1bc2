#include "command/robot_mail.h"

#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/domain.h"
#include "scanhost/scanhost.h"

namespace {

// In quotes it is the same address, and must no more reach another server.
std::u16string Comparable(std::u16string_view address) {
  std::u16string text = text::FoldCase(text::PlainAddress(text::Trim(address)));
  std::erase_if(text, [](char16_t c) { return c == '"' || c == '\\'; });
  return text;
}

}  // namespace

RobotAddress::RobotAddress(smtp::Journal journal)
    : follower_(
          "the robot's address", u"SELECT robotaddress FROM dirrobot_config",
          [this](const auto& records) { Read(records); }, std::move(journal)) {}

void RobotAddress::Read(const com::Ptr<_Recordset>& records) {
  std::u16string address = records->Eof() ? u"" : Comparable(records->Field(u"robotaddress").Text());
  const std::lock_guard hold(lock_);
  address_ = std::move(address);
}

bool RobotAddress::Is(std::string_view address) const {
  const std::u16string comparable = Comparable(text::FromUtf8(address));
  const std::lock_guard hold(lock_);
  return !address_.empty() && comparable == address_;
}

// Among the filters of accepted mail only the robot asks for no report.
bool NoteWhetherRobotTook(smtp::Mail* mail, const ScanMark& scan) {
  if (FAILED(scan.result) || !(scan.flags & kScanNoNdr)) return false;
  bool is_taken = false;
  for (smtp::Recipient& recipient : mail->record().recipients) {
    if (!recipient.is_for_handler) continue;
    recipient.properties.PutNumber(smtp::kRecipientIsTaken, 1);
    is_taken = true;
  }
  return is_taken;
}
