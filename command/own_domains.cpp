#include "command/own_domains.h"

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

constexpr DWORD kPeriod = 1000;  // milliseconds

}  // namespace

OwnDomains::OwnDomains(smtp::Journal journal)
    : file_(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase)), journal_(std::move(journal)) {
  Read();
  timers_.Add([this] { NoticeChange(); }, kPeriod, kPeriod);
}

void OwnDomains::Read() {
  read_state_ = sys::LastWriteTime(file_).value_or(0);
  const com::Ptr<_Connection> connection = ado::NewConnection();
  connection->Open(u"Data Source=" + text::FromUtf8(file_));
  const com::Ptr<_Recordset> records = ado::NewRecordset();
  records->Open(u"SELECT entry FROM DOMAIN_LIST", connection);
  LocalDomains domains;
  domains.Read(records);
  const std::lock_guard hold(lock_);
  domains_ = std::move(domains);
}

void OwnDomains::NoticeChange() {
  if (sys::LastWriteTime(file_).value_or(0) == read_state_) return;
  try {
    Read();
  } catch (const _com_error& error) {
    journal_(text::Format("The domains in %s cannot be read, and those known so far stay: %S", file_,
                          error.Description().empty() ? error.ErrorMessage() : error.Description()));
  }
}

bool OwnDomains::Has(std::string_view address) const {
  const std::lock_guard hold(lock_);
  return domains_.Has(text::FromUtf8(address));
}
