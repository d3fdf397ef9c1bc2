// Modules as they were written for the two older interfaces. Which functions a library exports decides what it is.
#include "mta/module.h"
#include "platform/ado/stream.h"

namespace {

// A module's context and message are the addresses of these.
int context, message;

HRESULT Expect(bool is_given) {
  return is_given ? S_OK : E_FAIL;
}

}  // namespace

extern "C" {

PLATFORM_API HRESULT MTAM_InitContext(void** made) {
  *made = &context;
  return S_OK;
}
PLATFORM_API HRESULT MTAM_InitMessage(void* given, IMessage* mail, void** made, BOOL refresh) {
  *made = &message;
  return Expect(given == &context && mail && !refresh);
}
PLATFORM_API HRESULT MTAM_ProcessMessage(void* given, DWORD* result) {
  *result = kModuleDelete;
  return Expect(given == &message);
}
PLATFORM_API HRESULT MTAM_UnInitMessage(void* given) {
  return Expect(given == &message);
}
PLATFORM_API HRESULT MTAM_UnInitContext(void*) {
  return S_OK;
}

PLATFORM_API HRESULT MTAM_InitContext2(void** made, VARIANT*) {
  return MTAM_InitContext(made);
}
PLATFORM_API HRESULT MTAM_InitMessage2(void* given, IMessage* mail, void** made, BOOL refresh, VARIANT* channels) {
  *made = &message;
  return Expect(given == &context && mail && !refresh && channels[QLCHAN_ENGINE_ID].vt == VT_UI4);
}
PLATFORM_API HRESULT MTAM_ProcessMessage2(void* given, DWORD* result, VARIANT*) {
  *result = kModuleReject;
  return Expect(given == &message);
}
PLATFORM_API HRESULT MTAM_UnInitMessage2(void* given, VARIANT*) {
  return MTAM_UnInitMessage(given);
}
PLATFORM_API HRESULT MTAM_UnInitContext2(void*, VARIANT*) {
  return S_OK;
}
}

HRESULT MTAM_InitContext3(void**, VARIANT*, DWORD, DWORD) {
  return S_OK;
}
