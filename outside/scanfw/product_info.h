// What the product knows about itself: its name, its maker, its version, its web addresses. The facts are rules with
// named values, which lie in the registry: "Rule://SECTION/name" is the key Rules\SECTION\name below the product's.
//
//   com::Ptr<IProductInfo> source = com::Create<IProductInfo>(CLSID_REGDB);
//   com::Check(source->Initialize(kProductInfoMode, (kRegRootSetting + product_key).c_str()));
//   const std::u16string name = scanfw::RuleValue(*source.As<IProductRules>(), kProductRule, u"SHORT").Text();
#pragma once

#include "platform/com/error.h"
#include "platform/com/interfaces.h"

constexpr CLSID CLSID_REGDB = sys::Guid("{C2D21D08-01C1-425B-B9D5-6506FCDA0733}");

constexpr LONG kProductInfoMode = 1;
constexpr char16_t kRegRootSetting[] = u"REGROOT=";

constexpr char16_t kCompanyRule[] = u"Rule://COMPANYNAME/<default>";
constexpr char16_t kProductRule[] = u"Rule://PRODUCTNAME/<default>";
constexpr char16_t kRuleNameValue[] = u"$INSTANCEID";  // every rule has it: its name within its section

struct IProductInfo : IUnknown {
  static constexpr IID kId = sys::Guid("{99E763FC-5D3F-461D-B4BB-2E32763D2DDF}");
  // `settings` is kRegRootSetting and the product's registry key. Fails when that key has no rules.
  virtual HRESULT Initialize(LONG mode, const char16_t* settings) = 0;
};

struct IProductRule : IUnknown {
  static constexpr IID kId = sys::Guid("{99E763FE-5D3F-461D-B4BB-2E32763D2DDF}");
  virtual HRESULT Reserved1() = 0;  // E_NOTIMPL
  // VT_BSTR or VT_I4. An unknown name is a failure.
  virtual HRESULT GetValue(const char16_t* name, VARIANT* value) = 0;
};

struct IProductRuleEnum : IUnknown {
  static constexpr IID kId = sys::Guid("{99E763FF-5D3F-461D-B4BB-2E32763D2DDF}");
  virtual HRESULT Reserved1() = 0;                                             // E_NOTIMPL
  virtual HRESULT Next(ULONG count, IProductRule** rule, ULONG* fetched) = 0;  // one at a time; S_FALSE at the end
};

// The same object answers it. Both calls fail before Initialize.
struct IProductRules : IUnknown {
  static constexpr IID kId = sys::Guid("{99E763FD-5D3F-461D-B4BB-2E32763D2DDF}");
  virtual HRESULT GetRule(const char16_t* address, IProductRule** rule) = 0;  // an unknown one is S_FALSE and null
  // The rules of a section in their order. The first text is empty.
  virtual HRESULT GetRuleList(const char16_t*, const char16_t* section, IProductRuleEnum** rules) = 0;
};

namespace scanfw {

// An unknown rule or value raises a _com_error.
inline com::Variant RuleValue(IProductRules& rules, const char16_t* address, const char16_t* name) {
  com::Ptr<IProductRule> rule;
  com::Check(rules.GetRule(address, rule.Out()));
  com::Variant value;
  com::Check(rule->GetValue(name, &value));
  return value;
}

}  // namespace scanfw
