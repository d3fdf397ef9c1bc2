// A content module on this framework consists of a class derived from CModuleContext and of the two definitions at the
// end of this file. It links the static library module_framework and is declared in CMake by quillon_content_module.
// The framework has the five functions that the engine calls, and does with each message what modules have in common.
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
#include "modules/framework/module_object.h"
#include "modules/framework/reg_config.h"

namespace framework {

// Lines of the module's log. Where modules have different ones, header checking's stand here; an empty text is not
// written.
using Lines = std::vector<const char16_t*>;
constexpr const char16_t* kEqualSigns =
    u"============================================================================================";
constexpr const char16_t* kDashes = u"--------------------------------------------------------------------------";
constexpr const char16_t* kShortDashes = u"-------------------------------------------------------";

struct ModuleForm {
  const char* log_name;
  const char16_t* display_name;
  const char16_t* module_id = u"";  // under which its actions are configured
  INT plugin_id = 0;                // of the data log

  // These get the display name and the version.
  Lines start = {kEqualSigns, u">> Init [%s version: %s]"};
  Lines started = {u"<< Init"};
  Lines end = {u">> UnInit Context", u"Unloading %s module ...", u"<< UnInit Context", kEqualSigns};
  Lines ended = {};  // when the module's own objects are gone
  const char16_t* database = u"Initializing db configuration...";
  const char16_t* registry = u"Initializing registry configuration...";

  Lines message = {};
  const char16_t* message_id = u">> Init Message [%s]";
  const char16_t* no_message_id = u">> Init Message";
  const char16_t* refreshed = u"Context Refreshed: Yes";
  const char16_t* not_refreshed = u"Context Refreshed: No";
  const char16_t* message_ready = u"<< Init Message";
  const char16_t* processing = u">> Process Message";
  const char16_t* processed = u"<< Process Message";
};

// The other lines in use: dashes in place of equal signs, and words of their own for the steps of a message.
inline ModuleForm WithDashes(ModuleForm form) {
  form.start = {kShortDashes, u"%s Version: %s"};
  form.started = {u"Initialization complete ...", kShortDashes};
  form.end = {kShortDashes, u"Unloading %s module ..."};
  form.ended = {kShortDashes};
  form.database = u"Initializing config db configuration ...";
  form.registry = u"Initializing registry configuration ...";
  form.message = {kDashes};
  form.message_id = u">> Message Initialization";
  form.message_ready = u"<< Message Initialization";
  form.processing = u">> Message Processing Block";
  form.processed = u"<< Message Processing Block";
  return form;
}

// Why a module acts on a message.
struct ModuleVerdict {
  std::u16string block_report;  // for people
  DWORD reason_id = 0;          // for the data log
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
  // True for a hit.
  virtual bool ProcessMessage(IPropertyBag* bag, VARIANT* channels, ModuleVerdict* verdict) = 0;
  // Tells the engine of a hit, by properties and by the bits of ModuleResult that it returns.
  virtual DWORD WriteVerdict(IPropertyBag* bag, const ModuleVerdict& verdict);
  // What stands in the properties of every message afterwards.
  virtual void MarkMessage(IPropertyBag* bag, bool is_hit);
  // Forgets the message. The wrapper does so by itself.
  virtual void ResetMessage() {}

  CModuleObject& module() const { return module_; }
  OrvelQlDbConfig& db_config() { return *db_config_; }
  const OrvelRegConfig& reg_config() const { return *reg_config_; }
  CMessageWrapper& message() { return message_; }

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
