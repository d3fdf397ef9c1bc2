// The bag behind the exported functions.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "msgobjects/valuebag/valuebag.h"
#include "platform/com/variant.h"
#include "platform/text/less_by_size.h"

namespace valuebag {

using Entries = std::map<std::u16string, com::Variant, text::LessBySize>;
using Entry = Entries::value_type;

class CPropertyBag final : public com::Object<IPropertyBag, IPersistStream, IEnumProperties> {
 public:
  HRESULT Read(const char16_t* name, VARIANT* value, IErrorLog* errors) override;
  HRESULT Write(const char16_t* name, VARIANT* value) override;

  HRESULT GetClassID(CLSID* id) override;
  HRESULT IsDirty() override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clear_dirty) override;
  HRESULT GetSizeMax(ULONGLONG* size) override;

  HRESULT Reset() override;
  HRESULT Clone(IPropertyBag** copy) override;
  HRESULT Next(char16_t* name, ULONG size, VARIANT* value) override;
  HRESULT SetPrefix(const char16_t* prefix) override;

 private:
  // Guards all that follows. A value that leaves the bag is released after the lock: it may be another bag or a whole
  // message.
  std::recursive_mutex lock_;
  Entries entries_;
  bool dirty_ = false;
  std::u16string prefix_;
  std::optional<std::u16string> next_;  // where the enumeration goes on; none at the end
};

}  // namespace valuebag
