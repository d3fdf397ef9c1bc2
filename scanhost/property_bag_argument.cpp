/*
 * Lets code in one process use a property bag that lives in another. Send leaves the bag where it
 * is and passes the number of a call-back, from which the receiving Argument makes a RemoteBag.
 * Each Read or Write on that travels back as a request, which ServeBag carries out on the real
 * bag. Both sides must agree on the order of the parts: call-back number, operation, name, then
 * the wanted type or the saved value.
 */
#include "scanhost/property_bag_argument.h"

#include "msgobjects/valuebag/valuebag.h"
#include "platform/com/stream.h"

namespace {

using com::Parcel;
using com::Ptr;

// These numbers travel, so both processes must give them the same meaning.
enum Operation : ULONGLONG { kRead, kWrite, kRemove };

// Puts the value alone into a new holder and adds the bytes that this saves. TakeValue has to read
// it under the same name.
void AddValue(const char16_t* name, VARIANT* value, Parcel* parcel) {
  Ptr<IPropertyBag> holder;
  com::Check(CreatePropertyHolder(holder.Out()));
  com::Check(holder->Write(name, value));
  const Ptr<IStream> stream = com::NewMemoryStream();
  com::Check(holder.As<IPersistStream>()->Save(stream.get(), false));
  std::string saved;
  com::Check(com::ReadAll(stream.get(), &saved));
  parcel->AddBytes(saved);
}

// E_INVALIDARG for a value that couldn't travel.
HRESULT TakeValue(const char16_t* name, VARIANT* value, Parcel* parcel) {
  Ptr<IPropertyBag> holder;
  com::Check(CreatePropertyHolder(holder.Out()));
  com::Check(holder.As<IPersistStream>()->Load(com::NewMemoryStream(parcel->TakeBytes()).get()));
  return holder->Read(name, value, nullptr);
}

// The caller's side.
HRESULT ServeBag(IPropertyBag* bag, Parcel* request, Parcel* answer) {
  const ULONGLONG operation = request->TakeNumber();
  const std::u16string name = request->TakeText();
  // Writing a null value removes the property. It has an operation of its own because there is no
  // value to save.
  if (operation == kRemove) return bag->Write(name.c_str(), nullptr);
  com::Variant value;
  if (operation == kWrite) {
    const HRESULT result = TakeValue(name.c_str(), &value, request);
    return FAILED(result) ? result : bag->Write(name.c_str(), &value);
  }
  // Read takes the type that the reader wants from the variant, so the type must come along with
  // the request.
  value.vt = VARTYPE(request->TakeNumber());
  const HRESULT result = bag->Read(name.c_str(), &value, nullptr);
  // After a failure the answer stays empty, and RemoteBag::Read then takes nothing from it.
  if (SUCCEEDED(result)) AddValue(name.c_str(), &value, answer);
  return result;
}

class RemoteBag final : public com::Object<IPropertyBag> {
 public:
  RemoteBag(std::shared_ptr<com::Caller> caller, ULONGLONG call_back)
      : caller_(std::move(caller)), call_back_(call_back) {}

  HRESULT Read(const char16_t* name, VARIANT* value, IErrorLog*) override {
    if (!name || !value) return E_POINTER;
    return com::Guard([&] {
      Parcel request = NewRequest(kRead, name), answer;
      request.AddNumber(value->vt);
      const HRESULT result = caller_->Ask(request, &answer);
      return FAILED(result) ? result : TakeValue(name, value, &answer);
    });
  }
  HRESULT Write(const char16_t* name, VARIANT* value) override {
    if (!name) return E_POINTER;
    return com::Guard([&] {
      Parcel request = NewRequest(value ? kWrite : kRemove, name), answer;
      if (value) AddValue(name, value, &request);
      return caller_->Ask(request, &answer);
    });
  }

 private:
  Parcel NewRequest(Operation operation, const char16_t* name) const {
    Parcel request;
    request.AddNumber(call_back_);
    request.AddNumber(operation);
    request.AddText(name);
    return request;
  }

  const std::shared_ptr<com::Caller> caller_;
  const ULONGLONG call_back_;
};

}  // namespace

void com::Argument<IPropertyBag*>::Send(IPropertyBag* bag, OutgoingCall* call) {
  if (!bag) return call->arguments.AddNumber(kNoCallBack);
  // The lambda holds the plain pointer without a reference, so the bag must stay alive until the
  // call is over.
  call->AddCallBack([bag](Parcel* request, Parcel* answer) { return ServeBag(bag, request, answer); });
}

com::Argument<IPropertyBag*>::Argument(IncomingCall* call) {
  const ULONGLONG call_back = call->arguments.TakeNumber();
  if (call_back != kNoCallBack) bag_ = Make<RemoteBag>(call->caller, call_back);
}
