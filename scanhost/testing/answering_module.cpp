// A content module that does what the sender's name says, for tests with the real program.
#include <unistd.h>

#include "contentservers/infofetch/infofetch.h"
#include "mime/mimeobj/mimeobj.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "mta/trial.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/system/break_off.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace {

com::Variant Get(IPropertyBag* bag, const char16_t* name) {
  com::Variant value;
  com::Check(bag->Read(name, &value, nullptr));
  return value;
}

// Until the test removes the file.
void WaitForTest() {
  // HostInstallation builds the same path: it takes the file's appearance as the sign that the
  // scan has begun, and deletes it to let the scan go on.
  const std::string file = sys::JoinPath(sys::TempFolder(), "scan");
  sys::ReplaceFile(file, "");
  while (sys::FileExists(file)) usleep(1000);
}

// All processor time that it gets.
[[noreturn]] void Burn() {
  while (true) sys::TickCount();
}

// This overwrites the result, so a caller that wants another verdict must set it afterwards.
void SetHeader(IPropertyBag* bag, const char* name, const std::u16string& value, DWORD* result) {
  com::Check(Get(bag, ORVEL_MTA_IMimeMessage).Object<IMimeEntity>()->SetHeader(name, value.c_str()));
  *result = kModuleModified;
}

// A command mail stays only for its other recipients. The list has two texts for each.
DWORD AnswerAsRobot(IPropertyBag* bag) {
  // Two elements thus mean one recipient, and the mail is deleted. With four, the delete bit stays
  // out and the mail goes on to the others.
  const bool is_alone = com::ElementCount(Get(bag, ORVEL_MTASMTP_RecipientList).parray) == 2;
  return kModuleStop | kModuleNoNdr | (is_alone ? DWORD(kModuleDelete) : 0);
}

}  // namespace

HRESULT MTAM_InitContext3(void** context, VARIANT*, DWORD, DWORD) {
  // No state is kept between calls. The address only serves as a context that is not null, and
  // each message gets the same one.
  static int any;
  *context = &any;
  return S_OK;
}

HRESULT MTAM_InitMessage3(void* context, void** message, VARIANT*, DWORD, IPropertyBag*) {
  *message = context;
  return S_OK;
}

HRESULT MTAM_ProcessMessage3(void*, DWORD* result, VARIANT*, DWORD, IPropertyBag* bag) {
  const com::Variant sender = Get(bag, ORVEL_MTASMTP_SenderEmailAddress);
  // The sender is an array of texts whose second is the address. The views point into `sender`,
  // which must therefore outlive them.
  const std::u16string_view address = com::View(static_cast<const BSTR*>(sender.parray->pvData)[1]);
  const std::u16string_view name = address.substr(0, address.find(u'@'));
  if (name == u"delete") *result = kModuleDelete;
  if (name == u"command") *result = AnswerAsRobot(bag);
  if (name == u"crash") sys::BreakOff(1);
  if (name == u"abort") std::abort();
  // "burn" never returns. "costly" does so only where the mail is marked as being alone, so one
  // mail can show both outcomes.
  if (name == u"burn" || (name == u"costly" && !ReadProperty(bag, ORVEL_MTAMSGPROPS_IS_ALONE))) Burn();
  if (name == u"fail") return E_FAIL;
  if (name == u"wait") WaitForTest();
  if (name == u"refuse") *result = kModuleReject;
  if (name == u"delay") *result = kModuleDelay;
  if (name == u"change") SetHeader(bag, "X-Changed", u"yes", result);
  // The process number lets a test tell which process scanned the mail.
  if (name == u"process") SetHeader(bag, "X-Process", text::FromUtf8(std::to_string(getpid())), result);
  if (name == u"client") {
    com::Variant address;
    com::Check(
        Get(bag, ORVEL_MTA_InfoRetriever).Object<IInfoRetriever>()->GetProp(infofetch::kGetConnectingIp, &address));
    SetHeader(bag, "X-Client", address.Text(), result);
    // Must follow SetHeader, whose kModuleModified would otherwise replace the refusal.
    if (address.Text().empty()) *result = kModuleReject;
  }
  return S_OK;
}

bool MTAM_TakesTrials() {
  return true;
}

HRESULT MTAM_UnInitMessage3(void*, VARIANT*, DWORD, IPropertyBag*) {
  return S_OK;
}

HRESULT MTAM_UnInitContext3(void*, VARIANT*, DWORD, DWORD) {
  return S_OK;
}
