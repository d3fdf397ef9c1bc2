/*
 * Loads the status texts once at the start and looks up module names on demand, both from one
 * string table that stays open from init to uninit. A text that cannot be loaded is logged and
 * comes out empty; only a table that cannot be opened makes init fail.
 */
#include "mta/context_strings.h"

#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace {

constexpr DWORD kTextRoom = 260;

constexpr std::pair<MessageResult, const char16_t*> kStatusTexts[] = {
    {kResultOk, u"ids_dashboard_processing_ok"},
    {kResultFailed, u"ids_dashboard_processing_failed"},
    {kResultBlocked, u"ids_dashboard_processing_blocked"},
    {kResultWhitelisted, u"ids_dashboard_processing_whitelisted"},
};

}  // namespace

HRESULT CContextStrings::init() {
  if (!VeskInitW(&table_, u"m_mta", text::FromUtf8(sys::InstallationFolder()).c_str())) {
    context_->Error(u"CContextStrings::init, ZORInit FAILED.");
    table_ = nullptr;
    return E_FAIL;
  }
  for (const auto& [result, key] : kStatusTexts) {
    char16_t text[kTextRoom] = {};
    if (!VeskLoadStringW(table_, key, text, kTextRoom)) {
      context_->Error(u"CContextStrings::init, ZORLoadString FAILED loading [%s].", key);
    }
    items_[result] = text;
  }
  return S_OK;
}

void CContextStrings::uninit() {
  // The pointer is cleared before the result is known, so the destructor's call after an earlier
  // uninit finds nothing to close.
  if (table_ && !VeskUninit(std::exchange(table_, nullptr))) {
    context_->Error(u"CContextStrings::uninit, ZORUninit FAILED.");
  }
}

std::u16string CContextStrings::GetAlternatePluginName(std::u16string_view definition) {
  const size_t separator = definition.find(u';');
  if (!table_ || separator == definition.npos) return {};
  // For "20;hdrcheck.dll" the key is "id_plugin_hdrcheck.dll".
  const std::u16string key = u"id_plugin_" + std::u16string(definition.substr(separator + 1));
  char16_t name[kTextRoom];
  if (VeskLoadStringW(table_, key.c_str(), name, kTextRoom)) return name;
  context_->Error(u"CContextStrings::GetAlternatePluginName, ZORLoadString FAILED loading [%s].", definition);
  return {};
}
