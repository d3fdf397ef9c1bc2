/*
 * Keeps named values in a map behind one lock, for reading and writing, saving and loading, and an
 * enumeration. A value that is displaced moves to a local, which dies after the lock is released.
 * The enumeration remembers the name to go on with and not a place in the map, so entries may come
 * and go between its steps. Reset has to come first, then SetPrefix, then Next. The stream form is
 * left to SaveEntries and LoadEntries, whose exceptions com::Guard turns into result codes.
 */
#include "msgobjects/valuebag/property_bag.h"

#include "msgobjects/valuebag/bag_format.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"

namespace valuebag {
namespace {

// Counts what a save would write.
class CDummyStream final : public com::StreamBase {
 protected:
  HRESULT ReadAt(ULONGLONG, void*, ULONG, ULONG*) override { return E_NOTIMPL; }
  HRESULT WriteAt(ULONGLONG position, const void*, ULONG size) override {
    // The furthest end counts and not the sum, so writing again at an earlier place adds nothing.
    size_ = std::max(size_, position + size);
    return S_OK;
  }
  HRESULT Resize(ULONGLONG size) override {
    size_ = size;
    return S_OK;
  }
  ULONGLONG Size() override { return size_; }

 private:
  ULONGLONG size_ = 0;
};

// Gives a value to a caller, in place of what the caller's VARIANT held.
HRESULT Hand(com::Variant value, VARIANT* to) {
  const HRESULT result = VariantClear(to);
  if (SUCCEEDED(result)) std::swap(static_cast<VARIANT&>(value), *to);
  return result;
}

// In the order of UTF-16 code units; null when there is no such name.
const Entry* FirstFrom(std::u16string_view start, const Entries& entries) {
  const Entry* first = nullptr;
  // Goes through the whole map, because its own order is that of text::LessBySize and not the one
  // wanted here.
  for (const Entry& entry : entries) {
    if (entry.first >= start && (!first || entry.first < first->first)) first = &entry;
  }
  return first;
}

void CopyName(std::u16string_view name, char16_t* buffer, ULONG size) {
  if (!buffer || !size) return;
  const size_t length = name.copy(buffer, size - 1);
  buffer[length] = 0;
}

}  // namespace

HRESULT CPropertyBag::Read(const char16_t* name, VARIANT* value, IErrorLog*) {
  if (!name || !value) return E_POINTER;
  return com::Guard([&] {
    com::Variant found;
    HRESULT result;
    {
      std::lock_guard guard(lock_);
      const auto entry = entries_.find(std::u16string_view(name));
      if (entry == entries_.end()) return E_INVALIDARG;
      if (value->vt == VT_EMPTY) return VariantCopy(value, &entry->second);
      // Converts into a local, so that the caller's old value is released by Hand after the lock.
      // If the conversion fails, `found` is empty, and the caller's VARIANT ends empty too.
      result = VariantChangeType(&found, &entry->second, 0, value->vt);
    }
    const HRESULT handed = Hand(std::move(found), value);
    return FAILED(result) ? result : handed;
  });
}

HRESULT CPropertyBag::Write(const char16_t* name, VARIANT* value) {
  if (!name) return E_POINTER;
  return com::Guard([&] {
    // Declared before the guard and so destroyed after it: the old value that is swapped into it
    // is released without the lock.
    com::Variant changed;
    if (value) {
      const HRESULT result = VariantCopy(&changed, value);
      if (FAILED(result)) return result;
    }
    std::lock_guard guard(lock_);
    if (value) {
      std::swap(entries_[name], changed);
    } else {
      const auto entry = entries_.find(std::u16string_view(name));
      if (entry == entries_.end()) return S_FALSE;
      std::swap(entry->second, changed);
      entries_.erase(entry);
    }
    dirty_ = true;
    return S_OK;
  });
}

HRESULT CPropertyBag::GetClassID(CLSID* id) {
  if (!id) return E_POINTER;
  *id = {};
  return S_OK;
}

HRESULT CPropertyBag::IsDirty() {
  std::lock_guard guard(lock_);
  return dirty_ ? S_OK : S_FALSE;
}

HRESULT CPropertyBag::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return com::Guard([&] {
    Entries replaced;
    std::lock_guard guard(lock_);
    // The old entries go before the reading starts, so a load that fails does not bring them back.
    std::swap(entries_, replaced);
    return LoadEntries(stream, &entries_);
  });
}

HRESULT CPropertyBag::Save(IStream* stream, BOOL clear_dirty) {
  if (!stream) return E_POINTER;
  return com::Guard([&] {
    std::lock_guard guard(lock_);
    const HRESULT result = SaveEntries(entries_, stream);
    if (FAILED(result)) return result;
    if (clear_dirty) dirty_ = false;
    return S_OK;
  });
}

HRESULT CPropertyBag::GetSizeMax(ULONGLONG* size) {
  if (!size) return E_POINTER;
  return com::Guard([&] {
    // A real save into the counting stream gives the exact size, and with clear_dirty false
    // IsDirty keeps its answer.
    const auto counter = com::Make<CDummyStream>();
    const HRESULT result = Save(counter.get(), false);
    return FAILED(result) ? result : com::SizeOf(counter.get(), size);
  });
}

HRESULT CPropertyBag::Reset() {
  return com::Guard([&] {
    std::lock_guard guard(lock_);
    prefix_.clear();
    next_.reset();
    if (const Entry* const first = FirstFrom(u"", entries_)) next_ = first->first;
    return S_OK;
  });
}

HRESULT CPropertyBag::SetPrefix(const char16_t* prefix) {
  if (!prefix) return E_POINTER;
  return com::Guard([&] {
    std::lock_guard guard(lock_);
    // The place of the enumeration stays as it is: Next skips ahead to the prefix but does not go
    // back for it.
    prefix_ = prefix;
    return S_OK;
  });
}

HRESULT CPropertyBag::Next(char16_t* name, ULONG size, VARIANT* value) {
  return com::Guard([&] {
    com::Variant found;
    {
      std::lock_guard guard(lock_);
      if (!next_) return S_FALSE;
      // With the place at "abcdef" and the prefix "x.", the search starts at "x.". Names with one
      // prefix lie together in this order, so the first one without it ends the enumeration.
      const Entry* const entry = FirstFrom(std::max(*next_, prefix_), entries_);
      if (!entry || !entry->first.starts_with(prefix_)) {
        next_.reset();
        return S_FALSE;
      }
      if (value) {
        const HRESULT result = VariantCopy(&found, &entry->second);
        if (FAILED(result)) return result;
      }
      CopyName(std::u16string_view(entry->first).substr(prefix_.size()), name, size);
      // The name with a zero added is the smallest one above it, so the search finds the next
      // entry and not the same again.
      const Entry* const following = FirstFrom(entry->first + u'\0', entries_);
      next_ = following ? std::optional(following->first) : std::nullopt;
    }
    return value ? Hand(std::move(found), value) : S_OK;
  });
}

HRESULT CPropertyBag::Clone(IPropertyBag** copy) {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  return com::Guard([&] {
    auto bag = com::Make<CPropertyBag>();
    {
      std::lock_guard guard(lock_);
      // Only the entries go over: the copy is not dirty, and its Next gives S_FALSE until Reset is
      // called.
      bag->entries_ = entries_;
    }
    *copy = bag.Detach();
    return S_OK;
  });
}

}  // namespace valuebag

HRESULT CreatePropertyHolder(IPropertyBag** bag) {
  if (!bag) return E_POINTER;
  *bag = nullptr;
  return com::Guard([&] {
    *bag = com::Make<valuebag::CPropertyBag>().Detach();
    return S_OK;
  });
}

HRESULT CopyPropertyHolder(IUnknown* source, IPropertyBag** bag) {
  if (!source || !bag) return E_POINTER;
  *bag = nullptr;
  return com::Guard([&] {
    com::Ptr<IEnumProperties> properties;
    const HRESULT result = source->QueryInterface(IEnumProperties::kId, properties.OutVoid());
    return FAILED(result) ? result : properties->Clone(bag);
  });
}
