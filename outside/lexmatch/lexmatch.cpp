/*
 * Offers the word list and its scanner as COM objects, with the functions by which the library is
 * registered and its classes are created. A list keeps entries in a WordList and hands them out
 * one at a time. A scan finds the object behind the caller's interface, lets its WordList judge
 * the text, and on a hit exchanges the caller's list for a new one that holds the marked entries.
 */
#include "outside/lexmatch/lexmatch.h"

#include "outside/lexmatch/word_list.h"
#include "platform/com/activation.h"

namespace lexmatch {
namespace {

template <class Interface>
class DualObject : public com::Object<com::Dual<Interface>> {
 protected:
  void* FindOther(const IID& id) override { return id == IDispatch::kId ? static_cast<IDispatch*>(this) : nullptr; }
};

template <class Make>
HRESULT GiveText(BSTR* out, Make make) {
  // Checked before the text is made, so a null `word` does not move the walk on.
  if (!out) return E_POINTER;
  return com::Guard([&] {
    *out = com::NewBstr(make());
    return S_OK;
  });
}

class Expression final : public DualObject<LexmatchExpression> {
 public:
  // By which the scanner finds the object behind the interface.
  static constexpr IID kId = sys::Guid("{5B0E7C44-19D2-4A6B-9E37-C1F08A6D2B95}");

  HRESULT GetFirstWord(DWORD* flags, BSTR* word) override {
    next_ = 0;
    return GetNextWord(flags, word);
  }
  HRESULT GetNextWord(DWORD* flags, BSTR* word) override {
    if (!flags) return E_POINTER;
    return GiveText(word, [&]() -> std::u16string_view {
      while (next_ < list_.size() && IsBlank(list_.word(next_))) ++next_;
      *flags = 0;
      // The position stays at the end, so further calls give the empty word again.
      if (next_ >= list_.size()) return u"";
      *flags = list_.operand(next_);
      return list_.word(next_++);
    });
  }
  HRESULT Add(DWORD operand, BSTR word) override {
    return com::Guard([&] {
      // A caller cannot mark an entry: the flag is taken out here, and only Marked() sets it.
      list_.Add(operand & ~kFound, com::View(word));
      return S_OK;
    });
  }
  HRESULT GetID(BSTR* id) override {
    return GiveText(id, [&] { return sys::GuidText(id_); });
  }
  HRESULT Clear() override {
    list_.Clear();
    return S_OK;
  }
  HRESULT Reserved() override { return E_NOTIMPL; }
  HRESULT ExpressionResult(BSTR separator, BSTR* result) override {
    return GiveText(result, [&] { return list_.JoinMarked(com::View(separator)); });
  }

  // Those that a scan has marked, as a list of their own.
  com::Ptr<Expression> Marked(std::span<const Index> entries) const {
    const auto marked = com::Make<Expression>();
    // Goes to the inner list directly, because Add() would remove the flag.
    for (const Index entry : entries) marked->list_.Add(list_.operand(entry) | kFound, list_.word(entry));
    return marked;
  }
  const WordList& list() const { return list_; }

 private:
  void* FindOther(const IID& id) override { return id == kId ? this : DualObject::FindOther(id); }

  const GUID id_ = sys::NewGuid();
  WordList list_;
  // The position belongs to the object, so all who walk one list share it. A scan does not touch
  // it.
  size_t next_ = 0;  // of the walk
};

class Scanner final : public DualObject<LexmatchScanner> {
 public:
  HRESULT Scan(LexmatchExpression** list, LONG content, VARIANT text, SHORT whole_words, SHORT* found) override {
    if (!list || !*list || !found) return E_POINTER;
    *found = 0;
    const com::Ptr<Expression> expression = com::Ptr<LexmatchExpression>(*list).As<Expression>();
    // A list of another class does not answer to Expression's own identifier and is refused.
    if (!expression) return E_INVALIDARG;
    return com::Guard([&] {
      const Judgement judgement = expression->list().Scan(content, text, whole_words != 0);
      // Without a hit the call succeeds, `found` stays 0 and the caller keeps its list.
      if (!judgement.is_hit) return S_OK;
      // Made before the caller's reference is released, so a failure here leaves that reference as
      // it was.
      com::Ptr<Expression> marked = expression->Marked(judgement.marked);
      (*list)->Release();
      *list = marked.Detach();
      *found = 1;
      return S_OK;
    });
  }
};

// One table serves both creation and registration, so a class added here gets both.
const com::ClassEntry kClasses[] = {
    {CLSID_LexmatchExpression, u"LexmatchExpression Class", nullptr, nullptr, com::CreateUnknown<Expression>},
    {CLSID_LexmatchScanner, u"LexmatchScanner Class", nullptr, nullptr, com::CreateUnknown<Scanner>},
};

}  // namespace
}  // namespace lexmatch

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(lexmatch::kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(lexmatch::kClasses, u"lexmatch.dll");
}
