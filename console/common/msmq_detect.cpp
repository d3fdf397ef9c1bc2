#include "console/common/msmq_detect.h"

#include "console/common/settings.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace console {

bool CMSMQDetect::Load(std::u16string_view folder) {
  const sys::Module library = sys::Module::Load(sys::JoinPath(text::ToUtf8(folder), "mqprobe.dll"));
  probe_ = library.is_loaded() ? library.Find<int()>("IsMSMQInstalled") : nullptr;
  return probe_ != nullptr;
}

bool CMSMQDetect::IsInstalled() const {
  if (!probe_) return true;
  const int answer = probe_();
  g_consoleSettings.Log(kInfo, u"CMSMQDetect:PMS:IsMSMQInstalled says [%ld]", answer);
  return answer != 0;
}

}  // namespace console
