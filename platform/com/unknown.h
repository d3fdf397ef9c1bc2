// Interfaces and reference counts: what every object of the suite that crosses a library boundary is built on.
//
//   struct IThing : IUnknown {
//     static constexpr IID kId = sys::Guid("{...}");
//     virtual HRESULT Do(const char16_t* what) = 0;
//   };
//   class CThing final : public com::Object<IThing, IPersist> { ... };
//   com::Ptr<IThing> thing = com::Make<CThing>(arguments);
#pragma once

#include <atomic>
#include <type_traits>
#include <utility>

#include "platform/system/error.h"
#include "platform/system/guid.h"
#include "platform/text/types.h"

struct IUnknown {
  static constexpr IID kId = sys::Guid("{00000000-0000-0000-C000-000000000046}");
  virtual HRESULT QueryInterface(const IID& id, void** object) = 0;
  virtual ULONG AddRef() = 0;
  virtual ULONG Release() = 0;

 protected:
  ~IUnknown() = default;
};

namespace com {

// Raises E_POINTER as a _com_error.
[[noreturn]] PLATFORM_API void RaiseNullPointer();

// Owns one reference. Using an empty one raises a COM error instead of crashing.
template <class T>
class Ptr {
 public:
  Ptr() = default;
  Ptr(std::nullptr_t) {}
  Ptr(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  Ptr(const Ptr& other) : Ptr(other.object_) {}
  Ptr(Ptr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires(!std::is_same_v<U, T> && std::is_convertible_v<U*, T*>) Ptr(const Ptr<U>& other)
      : Ptr(static_cast<T*>(other.get())) {}
  ~Ptr() { Reset(); }
  Ptr& operator=(Ptr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  // Takes over a reference that the caller owns.
  static Ptr Adopt(T* object) {
    Ptr ptr;
    ptr.object_ = object;
    return ptr;
  }

  T* get() const { return object_; }
  T* operator->() const {
    if (!object_) RaiseNullPointer();
    return object_;
  }
  T& operator*() const { return *operator->(); }
  explicit operator bool() const { return object_ != nullptr; }
  bool operator==(const Ptr& other) const { return object_ == other.object_; }

  void Reset() {
    if (T* object = std::exchange(object_, nullptr)) object->Release();
  }
  T* Detach() { return std::exchange(object_, nullptr); }

  // For out parameters: gives up what is held.
  T** Out() {
    Reset();
    return &object_;
  }
  void** OutVoid() { return reinterpret_cast<void**>(Out()); }

  // Another interface of the same object; empty when it has none.
  template <class U>
  Ptr<U> As() const {
    Ptr<U> other;
    if (object_) object_->QueryInterface(U::kId, other.OutVoid());
    return other;
  }

 private:
  T* object_ = nullptr;
};

// Puts one more reference into an out parameter.
template <class T, class U>
HRESULT Give(U* object, T** out) {
  if (!out) return E_POINTER;
  *out = object;
  if (object) object->AddRef();
  return S_OK;
}

// Counts references and answers QueryInterface for exactly the interfaces listed, the first of which is the identity.
// An interface that a listed one inherits from is answered only through `FindOther`.
template <class First, class... Others>
class Object : public First, public Others... {
 public:
  HRESULT QueryInterface(const IID& id, void** object) override {
    if (!object) return E_POINTER;
    *object = id == IUnknown::kId ? static_cast<First*>(this) : Find<First, Others...>(id);
    if (!*object) *object = FindOther(id);
    if (!*object) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  ULONG AddRef() override { return ++references_; }
  ULONG Release() override {
    const ULONG left = --references_;
    if (left == 0) delete this;
    return left;
  }

 protected:
  Object() = default;
  virtual ~Object() = default;
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;

  // For inherited interfaces: a pointer to the base that answers for `id`, or null.
  virtual void* FindOther(const IID&) { return nullptr; }

 private:
  template <class Interface, class... Rest>
  void* Find(const IID& id) {
    if (id == Interface::kId) return static_cast<Interface*>(this);
    if constexpr (sizeof...(Rest) > 0) return Find<Rest...>(id);
    return nullptr;
  }

  std::atomic<ULONG> references_{0};
};

// A new object with one reference, owned by the result.
template <class Class, class... T>
Ptr<Class> Make(T&&... arguments) {
  return Ptr<Class>(new Class(std::forward<T>(arguments)...));
}

}  // namespace com
