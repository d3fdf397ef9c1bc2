/*
 * Serves rules straight from the registry, with no cache. Initialize settles the Rules key, and
 * SectionKey builds on it the path from which GetRule opens one rule and RuleList walks through a
 * section. Both end in OpenRule, which wraps the opened key in a Rule object that reads its values
 * on demand.
 */
#include "outside/scanfw/product_rules.h"

#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace scanfw {
namespace {

constexpr std::u16string_view kScheme = u"Rule://";

class Rule final : public com::Object<IProductRule> {
 public:
  Rule(sys::RegKey key, std::u16string_view name) : key_(std::move(key)), name_(name) {}

  HRESULT Reserved1() override { return E_NOTIMPL; }
  HRESULT GetValue(const char16_t* name, VARIANT* value) override {
    if (!value) return E_POINTER;
    return com::Guard([&] {
      const com::Variant found = Read(text::View(name));
      return VariantCopy(value, &found);
    });
  }

 private:
  com::Variant Read(std::u16string_view name) const {
    // Answered from the object, before the registry is asked, so a stored value of this name would
    // not be seen.
    if (text::EqualNoCaseAscii(name, kRuleNameValue)) return com::Variant(name_);
    // Text is tried before a number. If neither exists, the exception becomes GetValue's failure
    // code.
    if (const auto words = key_.Text(name)) return com::Variant(*words);
    if (const auto number = key_.Number(name)) return com::Variant(LONG(*number));
    throw _com_error(HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND));
  }

  const sys::RegKey key_;
  const std::u16string name_;
};

// Leaves `rule` untouched when the key cannot be opened, so callers must have set it to null
// before.
HRESULT OpenRule(const std::u16string& section_key, std::u16string_view name, IProductRule** rule) {
  sys::RegKey key;
  const DWORD error = key.Open(sys::RegRoot::kLocalMachine, section_key + u"\\" + std::u16string(name));
  if (error != ERROR_SUCCESS) return error == ERROR_FILE_NOT_FOUND ? S_FALSE : HRESULT_FROM_WIN32(error);
  return com::Give(com::Make<Rule>(std::move(key), name).get(), rule);
}

class RuleList final : public com::Object<IProductRuleEnum> {
 public:
  explicit RuleList(std::u16string section_key) : section_key_(std::move(section_key)) {}

  HRESULT Reserved1() override { return E_NOTIMPL; }
  HRESULT Next(ULONG count, IProductRule** rule, ULONG* fetched) override {
    if (!rule) return E_POINTER;
    *rule = nullptr;
    const HRESULT result = count == 1 ? com::Guard([&] { return OpenNext(rule); }) : E_INVALIDARG;
    // Taken from the pointer and not from the result, so that it is 0 at the end of the list and
    // on failures, too.
    if (fetched) *fetched = *rule ? 1 : 0;
    return result;
  }

 private:
  HRESULT OpenNext(IProductRule** rule) {
    sys::RegKey section;
    std::u16string name;
    DWORD error = section.Open(sys::RegRoot::kLocalMachine, section_key_);
    // The index moves on only once the section has been opened. The section is opened anew for
    // each rule, so a list holds no key open between calls.
    if (error == ERROR_SUCCESS) error = section.EnumKey(next_++, &name);
    // A section that does not exist counts as an empty one.
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_NO_MORE_ITEMS) return S_FALSE;
    return error == ERROR_SUCCESS ? OpenRule(section_key_, name, rule) : HRESULT_FROM_WIN32(error);
  }

  const std::u16string section_key_;
  DWORD next_ = 0;
};

}  // namespace

HRESULT ProductRules::Initialize(LONG mode, const char16_t* settings) {
  const std::u16string_view given = text::View(settings);
  if (mode != kProductInfoMode || !given.starts_with(kRegRootSetting)) return E_INVALIDARG;
  return com::Guard([&] {
    // The first "=" is the one in the prefix, so the key itself may hold others:
    // "REGROOT=SOFTWARE\Test" gives "SOFTWARE\Test\Rules".
    const std::u16string path = std::u16string(given.substr(given.find(u'=') + 1)) + u"\\Rules";
    const DWORD error = sys::RegKey().Open(sys::RegRoot::kLocalMachine, path);
    if (error != ERROR_SUCCESS) return HRESULT_FROM_WIN32(error);
    // Set only after the key was opened, so a failed call keeps the earlier state.
    rules_key_ = path;
    return S_OK;
  });
}

HRESULT ProductRules::GetRule(const char16_t* address, IProductRule** rule) {
  if (!rule) return E_POINTER;
  *rule = nullptr;
  std::u16string_view path = text::View(address);
  if (!path.starts_with(kScheme)) return E_INVALIDARG;
  path.remove_prefix(kScheme.size());
  const size_t slash = path.find(u'/');
  if (slash == path.npos || slash + 1 == path.size()) return E_INVALIDARG;
  return com::Guard([&] { return OpenRule(SectionKey(path.substr(0, slash)), path.substr(slash + 1), rule); });
}

// Does not look whether the section exists; that shows only in the first Next.
HRESULT ProductRules::GetRuleList(const char16_t*, const char16_t* section, IProductRuleEnum** rules) {
  return com::Guard([&] { return com::Give(com::Make<RuleList>(SectionKey(text::View(section))).get(), rules); });
}

// Throws before Initialize has succeeded, so it has to be called inside com::Guard.
std::u16string ProductRules::SectionKey(std::u16string_view section) const {
  if (rules_key_.empty()) throw _com_error(E_UNEXPECTED);
  return rules_key_ + u"\\" + std::u16string(section);
}

}  // namespace scanfw
