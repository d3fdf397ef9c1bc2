// What a component that stands alone has to begin with: its settings and a debug log of its own. Components differ in
// the names below.
//
//   constexpr context::ModuleNames kNames = {u"software\\orvel\\ql12", "listroute.log", u"QL_LISTROUTE",
//   "listroute_mta"}; context::CModuleContext module(kNames); if (!module.Init()) return E_FAIL;
//   module.Trace(u"refresh[%lu]", counter);
#pragma once

#include "common/context/line_log.h"
#include "common/context/module_settings.h"

namespace context {

struct ModuleNames {
  const char16_t* base_key;  // the product's registry key when registrykey.ini names none
  const char* fallback_log;  // for what happens before the debug log is open
  const char16_t* source;    // in the debug log's lines
  const char* log;           // the debug log's file
};

class CModuleContext {
 public:
  explicit CModuleContext(const ModuleNames& names) : names_(names) {}

  // False without settings; the fallback log then tells why. Without its log a component works in silence.
  bool Init();

  // A setting by its name in module_settings.h.
  std::u16string Text(const char16_t* name) const;

  template <class... T>
  void Error(std::u16string_view format, const T&... values) {
    log_.Write(kLogError, 1, format, values...);
  }
  // These only while the "debug" setting is on.
  template <class... T>
  void Warning(std::u16string_view format, const T&... values) {
    log_.Write(kLogWarning, 2, format, values...);
  }
  template <class... T>
  void Trace(std::u16string_view format, const T&... values) {
    log_.Write(kLogInfo, 2, format, values...);
  }
  void CoLogError(const _com_error& error);

  // Runs a step. What it throws is logged as "<name>...EXCEPTION", with all that is known about it, and its code is the
  // result; else that is S_OK.
  template <class Step>
  HRESULT Attempt(std::u16string_view name, Step step);

 private:
  void WriteStartBanner();

  const ModuleNames names_;
  ModuleSettings settings_;
  LineLog log_;
};

template <class Step>
HRESULT CModuleContext::Attempt(std::u16string_view name, Step step) {
  try {
    step();
    return S_OK;
  } catch (const _com_error& error) {
    CoLogError(error);
    Error(u"%s...EXCEPTION of type _com_error", name);
    return error.Error();
  } catch (const std::exception& error) {
    Error(u"%s...EXCEPTION [%S]", name, error.what());
    return E_FAIL;
  }
}

}  // namespace context
