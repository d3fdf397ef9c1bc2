// One loaded content module, whichever of the three interfaces it has. Copies share the library; only UnLoadMTAM gives
// it up.
#pragma once

#include <string>

#include "mta/imta_context.h"
#include "mta/module.h"
#include "platform/system/loader.h"

class CMTAModule {
 public:
  CMTAModule(CIMTAContext* log, std::u16string path, std::u16string name);

  const std::u16string& name() const { return name_; }

  bool LoadMTAM();
  void UnLoadMTAM();

  void LookAhead(IPropertyBag* bag) const;  // on any thread
  bool takes_trials() const { return takes_trials_; }
  // Refuse or delay mail. Nobody knows until it has read settings that have changed.
  bool MayTurnAway() const { return needs_refresh || !may_turn_away_ || may_turn_away_(context_); }

  // The module's own results, and whatever it throws.
  HRESULT MTAM_IC(VARIANT* channels);
  HRESULT MTAM_IM(void** message, VARIANT* channels, DWORD flags, IPropertyBag* bag);
  HRESULT MTAM_PM(void* message, DWORD* result, VARIANT* channels, IPropertyBag* bag);
  HRESULT MTAM_UM(void* message, VARIANT* channels, IPropertyBag* bag);
  HRESULT MTAM_UC(VARIANT* channels);

  bool always_runs = false;    // also after an earlier module has stopped the chain
  bool has_context = false;    // its context was initialised and has to be uninitialised
  bool needs_refresh = false;  // it has to read its configuration again with the next message

 private:
  enum Function { kInitContext, kInitMessage, kProcessMessage, kUnInitMessage, kUnInitContext, kFunctionCount };

  bool BindFunctions();
  void ReportError(std::u16string_view text);
  HRESULT RefuseCall(const char16_t* call);
  template <class Function>
  Function* Get(int function) const {
    return reinterpret_cast<Function*>(functions_[size_t(function)]);
  }

  CIMTAContext* log_;
  std::u16string path_;
  std::u16string name_;
  sys::Module library_;
  int interface_ = 0;  // 1, 2 or 3; 0 while no library is loaded
  std::array<void*, kFunctionCount> functions_ = {};
  void* look_ahead_ = nullptr;
  bool takes_trials_ = false;
  decltype(MTAM_MayTurnAway)* may_turn_away_ = nullptr;
  void* context_ = nullptr;  // the module's own
};
