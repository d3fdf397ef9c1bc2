// An engine's context: what a caller of MTA_Init holds. It runs one message at a time through its engine and writes the
// engine's log lines.
#pragma once

#include "common/context/line_log.h"
#include "mta/context_strings.h"
#include "mta/engine.h"
#include "mta/imta_context.h"
#include "mta/turnstile.h"

class CMTAContext final : public CIMTAContext {
 public:
  CMTAContext();
  CMTAContext(const CMTAContext&) = delete;
  CMTAContext& operator=(const CMTAContext&) = delete;

  // `engine_path` is the registry key with the engine's modules.
  HRESULT InitContext(const std::u16string& engine_path, DWORD engine_id);
  HRESULT UnInitContext();  // when no message is in work

  // Whatever fails inside is E_FAIL, and the next message finds everything in order.
  HRESULT ProcessMessage(IPropertyBag* bag, DWORD mode, DWORD* flags);

  // With the administrator's tag, where his filters tag accepted mail.
  bool TagUnreadable(IStream* mail);

  DWORD GetEngineId() const override { return engine_id_; }
  CContextStrings& strings() { return strings_; }
  DWORD mime_context() const { return engine_.mime_context(); }

 protected:
  bool LogsLevel(DWORD level) const override;
  void WriteLogArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) override;
  void WriteAdminLogArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) override;

 private:
  DWORD engine_id_ = 0;
  LineLog admin_log_;
  CContextStrings strings_;
  CMTAEngine engine_;
  bool is_initialised_ = false;
  Turnstile turnstile_;  // before the engine
};
