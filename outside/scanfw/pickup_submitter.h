// The class behind IPickupSubmitter.
#pragma once

#include "outside/scanfw/pickup.h"

namespace scanfw {

// Keeps nothing between calls but the registry key, which Init must set before GetProperty can
// read below it. Submissions work without it, and UnInit has nothing to release.
class PickupSubmitter final : public com::Object<IPickupSubmitter> {
 public:
  HRESULT Init(IPropertyBag* bag) override;
  HRESULT UnInit(IPropertyBag*) override { return S_OK; }
  HRESULT Reserved3() override { return E_NOTIMPL; }
  HRESULT SubmitPickupStreamEx(IPropertyBag* bag, IUnknown* message) override;
  HRESULT Reserved5() override { return E_NOTIMPL; }
  HRESULT GetProperty(const char16_t* name, VARIANT* value) override;

 private:
  std::u16string product_key_;
};

}  // namespace scanfw
