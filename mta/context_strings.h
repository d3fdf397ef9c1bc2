// Texts for people, from the string table of the engine: what the monitor shows for a message, and the modules' names.
#pragma once

#include <string>

#include "mta/imta_context.h"
#include "mta/message_info.h"
#include "outside/scanfw/strings.h"

class CContextStrings {
 public:
  explicit CContextStrings(CIMTAContext* context) : context_(context) {}
  ~CContextStrings() { uninit(); }
  CContextStrings(const CContextStrings&) = delete;
  CContextStrings& operator=(const CContextStrings&) = delete;

  HRESULT init();
  void uninit();

  const std::u16string& GetItem(MessageResult result) const { return items_[result]; }  // empty without a table
  // The name for the definition of a module, which is "20;hdrcheck.dll"; empty when the table has none.
  std::u16string GetAlternatePluginName(std::u16string_view definition);

 private:
  CIMTAContext* const context_;
  StringTable* table_ = nullptr;
  std::array<std::u16string, kResultFailed + 1> items_;
};
