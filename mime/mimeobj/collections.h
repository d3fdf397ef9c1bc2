// The two collections: lists of elements as they were when the collection was made, with one enumeration position each.
#pragma once

#include "mime/mimeobj/objects.h"

namespace mimeobj {

// `Class` is the object made for one `Element`, `Interface` what it is handed out as.
template <class Collection, class Interface, class Class, class Element>
class ElementList : public MimeObject<Collection, IEnumVARIANT> {
 public:
  explicit ElementList(std::vector<Element> elements) : elements_(std::move(elements)) {}

  HRESULT get_Length(LONG* pVal) override {
    return Answer(pVal, [&] {
      *pVal = LONG(elements_.size());
      return S_OK;
    });
  }

  HRESULT get_Item(LONG index, Interface** pVal) override {
    // Two calls with one index give two different objects over the same element, so pointers do
    // not tell whether elements are the same.
    return Answer(pVal, [&] { return Has(index) ? com::Give(new Class(elements_[size_t(index)]), pVal) : S_OK; });
  }

  HRESULT get__NewEnum(IUnknown** ppout) override {
    // The collection is its own enumerator. A second walk therefore goes on where the first
    // stopped, unless Reset is called between them.
    return Answer(ppout, [&] { return com::Give(static_cast<IEnumVARIANT*>(this), ppout); });
  }

  HRESULT Next(ULONG count, VARIANT* values, ULONG* fetched) override {
    if (fetched) *fetched = 0;
    // A null array is fine for a count of 0, which gives S_OK.
    if (!values && count > 0) return E_POINTER;
    return com::Guard([&] {
      ULONG stored = 0;
      for (; stored < count && position_ < elements_.size(); ++stored, ++position_) {
        com::Ptr<IUnknown> element;
        com::Make<Class>(elements_[position_])->QueryInterface(IUnknown::kId, element.OutVoid());
        // Overwrites the slot without releasing what it held, so the caller has to pass empty
        // variants.
        VariantInit(&values[stored]);
        values[stored].vt = VT_UNKNOWN;
        // The reference passes to the variant, and the caller releases it by clearing that.
        values[stored].punkVal = element.Detach();
        // Kept up to date in the loop, so that after a failure halfway the caller knows how many
        // elements to release.
        if (fetched) *fetched = stored + 1;
      }
      return stored == count ? S_OK : S_FALSE;
    });
  }

  HRESULT Skip(ULONG count) override {
    // Cannot wrap, as the position stays within the size. With 3 left, a Skip of 4 stops at the
    // end and gives S_FALSE.
    const size_t left = elements_.size() - position_;
    position_ += std::min<size_t>(count, left);
    return count <= left ? S_OK : S_FALSE;
  }

  HRESULT Reset() override {
    position_ = 0;
    return S_OK;
  }

  HRESULT Clone(IEnumVARIANT**) override { return E_NOTIMPL; }

 protected:
  bool Has(LONG index) const { return index >= 0 && size_t(index) < elements_.size(); }

  std::vector<Element> elements_;
  size_t position_ = 0;
};

class CHeaderCollection final : public ElementList<IHeaderCollection, IHeaderField, CIHeaderField, mime::Header> {
 public:
  using ElementList::ElementList;
};

class CIMimeEntityCollection final
    : public ElementList<IMimeEntityCollection, IMimeEntity, CIMimeEntity, mime::Entity> {
 public:
  using ElementList::ElementList;

  HRESULT Remove(LONG index) override {
    return com::Guard([&] {
      if (!Has(index)) return S_FALSE;
      // Holds the part while the list lets go of it, as it is still needed below.
      const mime::Entity entity = elements_[size_t(index)];
      elements_.erase(elements_.begin() + index);
      // A position behind the shortened list would make the subtraction in Skip wrap.
      position_ = std::min(position_, elements_.size());
      mime::CMimeEntity* parent = entity->GetParent();
      // Removes by identity, since indexes in the mail may have moved since the list was made. The
      // list has lost the element even when this gives S_FALSE.
      return parent && parent->RemoveBodyPart(entity.get()) ? S_OK : S_FALSE;
    });
  }
};

}  // namespace mimeobj
