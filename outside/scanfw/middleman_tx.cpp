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
    const std::u16string product = u"HKLM\\" + ReadText(bag, MIDDLEMAN_PROP_CONFIG_REG_ROOT);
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
    Submission submission(actions, message, log_);
    com::Variant failed(submission.CarryOut());
    if (failed.ulVal) com::Check(actions->Write(QLS_ACTIONS_PROP_FAILED_ACTIONS, &failed));
    return submission.result();
  });
}

HRESULT MiddleManTx::UnInit() {
  if (log_) LogClose(std::exchange(log_, nullptr));
  return S_OK;
}

}  // namespace scanfw
