// What the objects of this folder are made of.
#pragma once

#include "platform/com/interfaces.h"

namespace ado {

// An object that answers for its own interface and for IDispatch.
template <class Interface>
class Object : public com::Object<com::Dual<Interface>> {
 protected:
  void* FindOther(const IID& id) override { return id == IDispatch::kId ? static_cast<IDispatch*>(this) : nullptr; }
};

// An object inside another one: whoever holds the part holds the whole.
template <class Interface>
class Part : public com::Dual<Interface> {
 public:
  explicit Part(IUnknown& whole) : whole_(whole) {}
  Part(const Part&) = delete;
  Part& operator=(const Part&) = delete;

  HRESULT QueryInterface(const IID& id, void** object) override {
    if (!object) return E_POINTER;
    const bool known = id == Interface::kId || id == IDispatch::kId || id == IUnknown::kId;
    *object = known ? this : nullptr;
    if (!known) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  ULONG AddRef() override { return whole_.AddRef(); }
  ULONG Release() override { return whole_.Release(); }

 private:
  IUnknown& whole_;
};

}  // namespace ado
