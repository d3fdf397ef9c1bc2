// DatalogPropertyBag: one record on its way from its producer to the log.
#include <map>

#include "datalog/com_class.h"

namespace datalog {
namespace {

// Each name can be written once and read many times. The bag holds copies of its own, so producer
// and reader may free their values independently.
class CDatalogPropertyBag final : public ComClass<IDatalogPropertyBag> {
 public:
  CDatalogPropertyBag() : ComClass(u"DatalogPropertyBag") {}

  HRESULT Read(const char16_t* pszPropName, VARIANT* pVar, IErrorLog**) override {
    if (const HRESULT result = CheckPointers(pszPropName, pVar); FAILED(result)) return result;
    return Method([&] {
      // ByEnd is transparent, so the lookup needs no temporary string.
      const auto found = values_.find(std::u16string_view(pszPropName));
      if (found == values_.end())
        throw Failure{E_INVALIDARG, u"Property name specified does not exist in property bag."};
      // The caller's VARIANT may be uninitialized, so it is not cleared but overwritten; what it
      // held before is not freed. The copy belongs to the caller.
      VariantInit(pVar);
      com::Check(VariantCopy(pVar, &found->second));
    });
  }

  HRESULT Write(const char16_t* pszPropName, VARIANT* pVar) override {
    if (const HRESULT result = CheckPointers(pszPropName, pVar); FAILED(result)) return result;
    return Method([&] {
      com::Variant value;
      // Follows a VT_BYREF to its value, so that the bag keeps no pointer into the producer's
      // memory.
      com::Check(VariantCopyInd(&value, pVar));
      // A duplicate leaves the first value untouched and fails.
      if (values_.try_emplace(pszPropName, std::move(value)).second) return;
      throw Failure{E_FAIL, u"Property name specified already exists in property bag."};
    });
  }

 private:
  HRESULT CheckPointers(const char16_t* name, const VARIANT* value) const {
    return Method([&] {
      if (!name) throw Failure{E_POINTER, u"Property name pointer is null."};
      if (!value) throw Failure{E_POINTER, u"Property value pointer is null."};
    });
  }

  // All names begin alike, so their ends tell them apart sooner.
  struct ByEnd {
    using is_transparent = void;
    // Of ".../Body" and ".../To", the first characters compared are 'y' and 'o', so "To" comes
    // first. Case counts.
    bool operator()(std::u16string_view a, std::u16string_view b) const {
      return std::lexicographical_compare(a.rbegin(), a.rend(), b.rbegin(), b.rend());
    }
  };
  std::map<std::u16string, com::Variant, ByEnd> values_;
};

}  // namespace

com::Ptr<IUnknown> NewDatalogPropertyBag() {
  return com::Make<CDatalogPropertyBag>().As<IUnknown>();
}

}  // namespace datalog
