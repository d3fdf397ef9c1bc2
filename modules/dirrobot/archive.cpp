#include "modules/dirrobot/archive.h"

#include <climits>
#include <random>

#include "platform/com/described.h"
#include "platform/com/stream.h"
#include "platform/smtp/mail_file.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"

namespace dirrobot {
namespace {

constexpr char kFolder[] = "DirrobotProcessed";
constexpr DWORD kForOwner = 0600;

// Another one at each call.
std::string NewFileName(std::u16string_view address, std::string_view status) {
  const text::DateTime now = sys::LocalTime();
  const std::string end =
      text::Format("_%s_%04d%02d%02d%02d%02d%02d%02d_%d.eml", status, now.year, now.month, now.day, now.hour,
                   now.minute, now.second, now.millisecond, std::random_device()() % 32768);
  std::string name;
  for (const char16_t c : address.substr(0, NAME_MAX - end.size())) {
    const bool is_harmless =
        text::IsLetter(c) || text::IsDigit(c) || c == u'@' || c == u'-' || c == u'+' || (c == u'.' && !name.empty());
    name += is_harmless ? char(c) : '_';
  }
  return name + end;
}

}  // namespace

void SaveProcessedMessage(const logging::ComponentLog& log, IMimeMessage& mail, std::u16string_view address,
                          std::string_view status) {
  const std::string folder = sys::JoinPath(sys::InstallationFolder(), kFolder);
  std::string path = sys::JoinPath(folder, NewFileName(address, status));
  try {
    if (!sys::MakeLastingFolder(folder)) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
    sys::MakeFolder(sys::TempFolder());  // it may be there
    const com::Ptr<IStream> bytes = com::NewTemporaryStream();
    com::Check(mail.Save(bytes.get(), VARIANT_FALSE));
    smtp::MailFile file;
    com::Check(file.Write(folder, kForOwner, "", bytes.get()));
    HRESULT placed = S_OK;
    while ((placed = file.TakePlace(path)) == HRESULT_FROM_WIN32(ERROR_ALREADY_EXISTS)) {
      path = sys::JoinPath(folder, NewFileName(address, status));
    }
    com::Check(placed);
    log.Info("CMessageProcessor::Process: command message successfully saved to '%s'", path);
  } catch (const _com_error& error) {
    log.Error("CMessageProcessor::Process: exception occured while saving processed message to %s ( %S, hr = 0x%X )",
              path, com::ReasonOf(error), error.Error());
  }
}

}  // namespace dirrobot
