#include "outside/scanfw/middleman_tx.h"

#include "outside/scanfw/bag.h"
#include "outside/scanfw/submission.h"
#include "platform/com/error.h"

namespace scanfw {
namespace {

constexpr DWORD kLogSize = 5 * 1024 * 1024;

}  // namespace

HRESULT MiddleManTx::Init(IPropertyBag* bag) {
  if (!bag) return E_POINTER;
  return com::Guard([&] {
    UnInit();
    product_key_ = ReadText(bag, MIDDLEMAN_PROP_CONFIG_REG_ROOT);
    const std::u16string product = u"HKLM\\" + product_key_;
    // Several accounts may write it.
    if (!LogInitW(&log_, u"%Source; %CSV Log Name; %Product Registry; %Locking; %CSV Limit", u"QL_ACTIONS", u"actions",
                  product, 2, kLogSize)) {
      log_ = nullptr;
    }
    return S_OK;
  });
}

HRESULT MiddleManTx::Submit(IPropertyBag* actions, IStream* message) {
  if (!actions || !message) return E_POINTER;
  return com::Guard([&] {
    try {
      Submission(actions, message, product_key_, log_).CarryOut();
      return S_OK;
    } catch (const _com_error& error) {
      if (log_) LogWriteW(log_, kLogError, 1, nullptr, 0, u"%s [0x%08X]", error.Description(), error.Error());
      return error.Error();
    }
  });
}

HRESULT MiddleManTx::UnInit() {
  if (log_) LogClose(std::exchange(log_, nullptr));
  return S_OK;
}

}  // namespace scanfw
