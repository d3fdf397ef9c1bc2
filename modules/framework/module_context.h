// A content module on this framework consists of a class derived from CModuleContext and of the two definitions at the
// end of this file. It links the static library module_framework and is declared in CMake by quillon_content_module.
// The framework has the functions that the engine calls, and does with each message what modules have in common.
//
//   class Context final : public CModuleContext {
//     using CModuleContext::CModuleContext;
//     bool RefreshConfig() override { return settings_.Load(db_config()); }
//     bool ProcessMessage(IPropertyBag*, VARIANT*, ModuleVerdict* verdict) override { ... }
//   };
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "modules/framework/db_config.h"
#include "modules/framework/message_wrapper.h"
#include "modules/framework/module_form.h"
#include "modules/framework/module_object.h"
#include "modules/framework/reg_config.h"

namespace framework {

// Why a module acts on a message.
struct ModuleVerdict {
  std::u16string block_report;  // for people

  // For the data log, as far as the module's RecordForm names them.
  DWORD reason_id = 0;
  LONG reason_details = 0;
  LONG neutral_list_type = 0;
  std::vector<std::u16string> neutral_list = {};  // not written when it is empty
};

// One for each engine that runs the module. The functions are called for one message at a time; what they throw is
// logged, and the message goes on without a verdict.
class CModuleContext {
 public:
  explicit CModuleContext(CModuleObject& module) : module_(module) {}
  virtual ~CModuleContext() = default;
  CModuleContext(const CModuleContext&) = delete;
  CModuleContext& operator=(const CModuleContext&) = delete;

  void Init(VARIANT* channels);

  // The module's own part of the start. The channels stay in their place as long as the context lives.
  virtual void CustomInit(VARIANT*) {}
  // Reads the module's settings, at the start and when they changed. False when the database itself could not be read:
  // it is then tried again before the next message.
  virtual bool RefreshConfig() = 0;

  // Gives the wrapper what the module looks at: the mail and the envelope.
  virtual void BindMessage(IPropertyBag* bag);
  // True when neither of the next three is to be called for the message, and their lines stay out of the log.
  virtual bool SkipsMessage() { return false; }
  // True for a hit.
  virtual bool ProcessMessage(IPropertyBag* bag, VARIANT* channels, ModuleVerdict* verdict) = 0;
  // Tells the engine of a hit, by properties and by the bits of ModuleResult that it returns, as the form says.
  virtual DWORD WriteVerdict(IPropertyBag* bag, const ModuleVerdict& verdict);
  // What stands in the properties of every message afterwards.
  virtual void MarkMessage(IPropertyBag* bag, bool is_hit);
  // Forgets the message. The wrapper does so by itself.
  virtual void ResetMessage() {}

  // A text of the module's string table, or the fallback when that has none, with the values put into it.
  template <class... T>
  std::u16string ReportString(const char16_t* section, const char16_t* key, const char16_t* fallback,
                              const T&... values) const {
    std::u16string report;
    return module_.LoadReportString(&report, section, key, values...) ? report : text::Format(fallback, values...);
  }

  CModuleObject& module() const { return module_; }
  OrvelQlDbConfig& db_config() { return *db_config_; }
  const OrvelRegConfig& reg_config() const { return *reg_config_; }
  CMessageWrapper& message() { return message_; }
  const CMessageWrapper& message() const { return message_; }

 protected:
  // A helper for verdicts: a failure is a COM error.
  static void Write(IPropertyBag* bag, const char16_t* name, com::Variant value);
  static com::Variant Number(VARTYPE type, LONG value);  // of VT_INT and its like

 private:
  CModuleObject& module_;
  std::optional<OrvelQlDbConfig> db_config_;
  std::optional<OrvelRegConfig> reg_config_;
  CMessageWrapper message_;
};

template <class... T>
void LogInfo(const CModuleContext& context, const char16_t* format, const T&... values) {
  context.module().logger().WriteInfoF(format, values...);
}
template <class... T>
void LogWarning(const CModuleContext& context, const char16_t* format, const T&... values) {
  context.module().logger().WriteWarningF(format, values...);
}
template <class... T>
void LogError(const CModuleContext& context, const char16_t* format, const T&... values) {
  context.module().logger().WriteErrorF(format, values...);
}

// Each module defines these.
extern const ModuleForm kModule;
std::unique_ptr<CModuleContext> NewModuleContext(CModuleObject& module);

}  // namespace framework
