#include "outside/attendant/attendant.h"

#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace attendant {

Attendant::Attendant(const logging::ComponentLog& log, LONG instance) : log_(log), instance_(instance) {
  HRESULT created = S_OK;
  manager_ = com::Create<IDatalogManage2>(CLSID_DatalogManage, &created);
  com::Check(created);
  const std::string settings = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
  com::CheckDescribed(manager_->Initialize(text::FromUtf8(settings).c_str(), instance));
  LONG seconds = 0;
  com::CheckDescribed(manager_->get_Interval(&seconds));
  pause_ = std::clamp<DWORD>(DWORD(seconds), 1, INT32_MAX / 1000) * 1000;
  thread_.emplace([this] { Run(); });
}

Attendant::~Attendant() {
  Stop();
}

void Attendant::Stop() {
  stop_.Set();
  manager_->put_KillTransfer(1);
}

void Attendant::Run() {
  do {
    try {
      Transfer();
    } catch (const _com_error& error) {
      log_.Error("The transfer of instance %ld failed: %S", instance_, com::ReasonOf(error));
    }
  } while (!sys::WaitFor(stop_, pause_));
}

void Attendant::Transfer() {
  com::CheckDescribed(manager_->Transfer());
  com::Bstr details;
  com::CheckDescribed(manager_->get_BackendMDBRenamedDetails(details.Out()));
  for (std::u16string_view rest = text::Trim(details.view()); !rest.empty();) {
    const auto take_line = [&] {
      const std::u16string_view line = rest.substr(0, rest.find(u'\n'));
      rest = text::Trim(rest.substr(line.size()));
      return line;
    };
    const std::u16string_view old_name = take_line(), new_name = take_line();
    log_.Warning("The logging database %S was full and has been set aside as %S.", old_name, new_name);
  }
}

}  // namespace attendant
