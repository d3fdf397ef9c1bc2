// Making a class callable from another process. The owner of its interface writes a proxy and the list of its methods,
// and links them into every program that calls the class or offers it:
//
//   class ThingProxy final : public com::Proxy<IThing> {
//    public:
//     using Proxy::Proxy;
//     HRESULT Do(BSTR what, DWORD* result) override { return Call(0, what, result); }
//     HRESULT Undo() override { return Call(1); }
//   };
//   const com::RemoteClass kThing(CLSID_Thing, com::MakeProxy<ThingProxy>, IThing::kId,
//                                 {com::Serve<&IThing::Do>, com::Serve<&IThing::Undo>});
//
// com::Argument tells how a type of argument travels. There are numbers, pointers to numbers, whose value goes there
// and comes back, texts and streams; an owner may add others.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <tuple>
#include <vector>

#include "platform/com/bstr.h"
#include "platform/com/error.h"
#include "platform/com/interfaces.h"

namespace com {

class Connection;
class HostProcess;

// Values on their way to another process, taken in the order in which they were added.
class PLATFORM_API Parcel {
 public:
  void AddNumber(ULONGLONG number);
  void AddBytes(std::string_view bytes);
  void AddText(std::u16string_view text) {
    AddBytes({reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)});
  }
  void AddGuid(const GUID& id) { AddBytes({reinterpret_cast<const char*>(&id), sizeof id}); }
  void AddAll(const Parcel& other) { bytes_ += other.bytes_; }
  ULONGLONG TakeNumber();  // these raise E_UNEXPECTED when nothing is left
  std::string_view TakeBytes();
  std::u16string TakeText();
  GUID TakeGuid();
  bool is_empty() const { return taken_ == bytes_.size(); }

 private:
  friend Connection;
  std::string bytes_;
  size_t taken_ = 0;
};

// Does for the other process what its request says. Both parcels may hold anything.
using CallBack = std::function<HRESULT(Parcel* request, Parcel* answer)>;
constexpr ULONGLONG kNoCallBack = 0;  // in place of a call-back's number: a null pointer

// A call as the caller sees it.
struct OutgoingCall {
  // The call-back can be used until the call returns, and runs on the caller's thread.
  void AddCallBack(CallBack call_back) {
    call_backs.push_back(std::move(call_back));
    arguments.AddNumber(call_backs.size());
  }

  Parcel arguments;
  std::vector<CallBack> call_backs;
  Parcel results;  // empty when the call died
};

// The process that waits for a call. Any thread may ask it.
class PLATFORM_API Caller {
 public:
  explicit Caller(const Connection* connection) : connection_(connection) {}
  // Runs the call-back whose number the request begins with. After the call it is RPC_E_DISCONNECTED.
  HRESULT Ask(const Parcel& request, Parcel* answer);
  void TellLongWait(bool waits);
  // Ends the call, unless it has ended. False when nobody hears of it.
  bool Answer(HRESULT result, const Parcel& results = {});
  bool has_ended();

 private:
  std::mutex lock_;
  const Connection* connection_;
};

// The same call as the class sees it.
struct IncomingCall {
  Parcel arguments;
  std::shared_ptr<Caller> caller;
  Parcel results;
};

// An object in another process. It is released there when this one goes.
class PLATFORM_API RemoteObject {
 public:
  RemoteObject(std::shared_ptr<HostProcess> host, ULONGLONG id);
  RemoteObject(RemoteObject&& other) noexcept = default;
  ~RemoteObject();
  HRESULT Call(DWORD method, OutgoingCall* call) const;

 private:
  std::shared_ptr<HostProcess> host_;
  ULONGLONG id_;
};

// How an argument of type T travels. `Send` and `Finish` run on the caller's side before and after the call. On the
// other side an object is made of what was sent; `value` is what the method gets, and `Return` sends back what it wrote
// there. A failure of `Return` or `Finish` is the call's.
template <class T>
struct Argument;

// Of several steps the first failure is the result.
inline void TakeFailure(HRESULT step, HRESULT* result) {
  if (SUCCEEDED(*result) && FAILED(step)) *result = step;
}

template <>
struct Argument<DWORD> {
  static void Send(DWORD number, OutgoingCall* call) { call->arguments.AddNumber(number); }
  static HRESULT Finish(DWORD, OutgoingCall*) { return S_OK; }

  explicit Argument(IncomingCall* call) : number_(DWORD(call->arguments.TakeNumber())) {}
  DWORD value() const { return number_; }
  HRESULT Return(Parcel*) const { return S_OK; }

 private:
  DWORD number_;
};

template <>
struct Argument<DWORD*> {
  static void Send(DWORD* number, OutgoingCall* call) {
    call->arguments.AddNumber(number != nullptr);
    call->arguments.AddNumber(number ? *number : 0);
  }
  static HRESULT Finish(DWORD* number, OutgoingCall* call) {
    const ULONGLONG result = call->results.is_empty() ? 0 : call->results.TakeNumber();
    if (number) *number = DWORD(result);
    return S_OK;
  }

  explicit Argument(IncomingCall* call)
      : is_given_(call->arguments.TakeNumber() != 0), number_(DWORD(call->arguments.TakeNumber())) {}
  DWORD* value() { return is_given_ ? &number_ : nullptr; }
  HRESULT Return(Parcel* results) const {
    results->AddNumber(number_);
    return S_OK;
  }

 private:
  bool is_given_;
  DWORD number_;
};

template <>
struct PLATFORM_API Argument<BSTR> {
  static void Send(BSTR text, OutgoingCall* call);
  static HRESULT Finish(BSTR, OutgoingCall*) { return S_OK; }

  explicit Argument(IncomingCall* call);
  BSTR value() const { return text_.get(); }
  HRESULT Return(Parcel*) const { return S_OK; }

 private:
  Bstr text_;
};

template <>
struct PLATFORM_API Argument<IStream*> {
  static void Send(IStream* stream, OutgoingCall* call);
  static HRESULT Finish(IStream* stream, OutgoingCall* call);

  explicit Argument(IncomingCall* call);
  IStream* value() const { return stream_.get(); }
  HRESULT Return(Parcel* results) const;

 private:
  Ptr<IStream> stream_;
};

// The caller's end of an object. Calls by name don't work.
template <class Interface>
class Proxy : public Object<Dual<Interface>> {
 public:
  explicit Proxy(RemoteObject object) : object_(std::move(object)) {}

 protected:
  template <class... T>
  HRESULT Call(DWORD method, T... arguments) {
    OutgoingCall call;
    HRESULT result = Guard([&] {
      (Argument<T>::Send(arguments, &call), ...);
      return object_.Call(method, &call);
    });
    (TakeFailure(Argument<T>::Finish(arguments, &call), &result), ...);
    return result;
  }
  void* FindOther(const IID& id) override { return id == IDispatch::kId ? static_cast<IDispatch*>(this) : nullptr; }

 private:
  const RemoteObject object_;
};

template <class Class>
Ptr<IUnknown> MakeProxy(RemoteObject object) {
  return Ptr<IUnknown>(Make<Class>(std::move(object)).get());
}

// Runs a method with the arguments of a call.
using ServeMethod = HRESULT (*)(IUnknown* object, IncomingCall* call);

template <class Interface, class... T>
HRESULT ServeCall(HRESULT (Interface::*method)(T...), IUnknown* object, IncomingCall* call) {
  std::tuple<Argument<T>...> arguments{Argument<T>(call)...};
  return std::apply(
      [&](auto&... argument) {
        HRESULT result = (static_cast<Interface*>(object)->*method)(argument.value()...);
        (TakeFailure(argument.Return(&call->results), &result), ...);
        return result;
      },
      arguments);
}
template <auto Method>
HRESULT Serve(IUnknown* object, IncomingCall* call) {
  return ServeCall(Method, object, call);
}

// Known to the process as long as it exists.
class PLATFORM_API RemoteClass {
 public:
  using ProxyMaker = Ptr<IUnknown> (*)(RemoteObject object);

  RemoteClass(const CLSID& id, ProxyMaker make_proxy, const IID& interface_id, std::vector<ServeMethod> methods);
  ~RemoteClass();
  RemoteClass(const RemoteClass&) = delete;
  RemoteClass& operator=(const RemoteClass&) = delete;
  static const RemoteClass* Find(const CLSID& id);

  const CLSID id;
  const ProxyMaker make_proxy;
  const IID interface_id;
  const std::vector<ServeMethod> methods;
};

}  // namespace com
