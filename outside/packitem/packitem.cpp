/*
 * Keeps unpacked items as a tree of COM objects. Each PackedFile holds its properties, its data
 * stream and counted references to its children, which AddFile makes. PackedFileEnum walks over a
 * copy of such a list of children. The exports at the end create and register the class through
 * one table.
 */
#include "outside/packitem/packitem.h"

#include <map>
#include <vector>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"

namespace {

using Items = std::vector<com::Ptr<IPackedFile>>;

// Has its own list, so children added later don't appear in it, and those in it live on without
// their parent.
class PackedFileEnum final : public com::Object<IPackedFileEnum> {
 public:
  PackedFileEnum(Items items, size_t next) : items_(std::move(items)), next_(next) {}

  HRESULT Next(ULONG count, IPackedFile** items, ULONG* fetched) override {
    if (fetched) *fetched = 0;
    if (!items) return E_POINTER;
    // A count of 0 gives S_FALSE, even with items left.
    ULONG done = 0;
    for (; done < count && next_ < items_.size(); ++done) com::Give(items_[next_++].get(), &items[done]);
    if (fetched) *fetched = done;
    return done > 0 ? S_OK : S_FALSE;
  }
  HRESULT Skip(ULONG count) override {
    const size_t left = items_.size() - next_;
    // next_ never passes the end, so `left` can't wrap around: at 2 of 3 items, Skip(5) goes to 3
    // and returns S_FALSE.
    next_ += std::min<size_t>(count, left);
    return count <= left ? S_OK : S_FALSE;
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }
  HRESULT Clone(IPackedFileEnum** copy) override {
    return com::Guard([&] { return com::Give(com::Make<PackedFileEnum>(items_, next_).get(), copy); });
  }

 private:
  const Items items_;
  size_t next_;
};

class PackedFile final : public com::Object<IPackedFile> {
 public:
  HRESULT GetProp(ULONG id, VARIANT* value) override {
    if (!value) return E_POINTER;
    const auto property = properties_.find(id);
    // VariantCopy releases what `value` held before, as VariantClear does below.
    if (property != properties_.end()) return VariantCopy(value, &property->second);
    VariantClear(value);
    return E_INVALIDARG;
  }
  HRESULT SetProp(ULONG id, const VARIANT& value) override {
    return com::Guard([&] {
      properties_[id] = com::Variant(value);
      return S_OK;
    });
  }
  HRESULT GetFileEnum(IPackedFileEnum** children) override {
    return com::Guard([&] { return com::Give(com::Make<PackedFileEnum>(children_, 0).get(), children); });
  }
  HRESULT GetFlatFileEnum(IPackedFileEnum**) override { return E_NOTIMPL; }
  HRESULT AddFile(IPackedFile** child) override {
    if (!child) return E_POINTER;
    return com::Guard([&] { return com::Give(children_.emplace_back(com::Make<PackedFile>()).get(), child); });
  }
  HRESULT GetData(IStream** data) override {
    const HRESULT result = com::Give(data_.get(), data);
    // Success without a stream becomes E_FAIL, while a failure of Give itself is passed on.
    return FAILED(result) || data_ ? result : E_FAIL;
  }
  HRESULT SetData(IStream* data) override {
    // Keeps the caller's stream itself, not a copy of its bytes, so both share one position.
    data_ = data;
    return S_OK;
  }

 private:
  std::map<ULONG, com::Variant> properties_;
  Items children_;
  com::Ptr<IStream> data_;
};

const com::ClassEntry kClasses[] = {
    {CLSID_PackedFile, u"PackedFile Class", nullptr, nullptr, com::CreateUnknown<PackedFile>}};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"packitem.dll");
}
