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

// An object inside another one: whoever holds the inner one holds both.
template <class Interface>
class InnerObject : public com::Dual<Interface> {
 public:
  explicit InnerObject(IUnknown& outer) : outer_(outer) {}
  InnerObject(const InnerObject&) = delete;
  InnerObject& operator=(const InnerObject&) = delete;

  HRESULT QueryInterface(const IID& id, void** object) override {
    if (!object) return E_POINTER;
    const bool known = id == Interface::kId || id == IDispatch::kId || id == IUnknown::kId;
    *object = known ? this : nullptr;
    if (!known) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  ULONG AddRef() override { return outer_.AddRef(); }
  ULONG Release() override { return outer_.Release(); }

 private:
  IUnknown& outer_;
};

}  // namespace ado
