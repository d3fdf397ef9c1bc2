#include "command/own_domains.h"

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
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
  std::unordered_set<std::u16string> domains;
  for (records->Open(u"SELECT entry FROM DOMAIN_LIST", connection); !records->Eof(); records->MoveNext()) {
    domains.insert(text::FoldCase(text::Trim(records->Field(u"entry").Text())));
  }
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
  const size_t at = address.rfind('@');
  if (at == address.npos) return false;
  const std::u16string domain = text::FoldCase(text::FromUtf8(address.substr(at + 1)));
  const std::lock_guard hold(lock_);
  return domains_.contains(domain);
}
