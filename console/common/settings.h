// What all nodes, pages and dialogs of the console know about the installation, and the console's log.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "console/common/product_info.h"
#include "outside/relayproxy/relayproxy.h"
#include "platform/text/format.h"

struct LogContext;

namespace console {

class CSnapinNode;

// The first argument of Log.
constexpr bool kError = false;
constexpr bool kInfo = true;

class CConsoleSettings {
 public:
  // The steps of the start, in their order. One that fails leaves its members as they were.
  bool SetModulePath(std::u16string_view folder = {});  // without one, the installation's
  bool LoadProductKey();
  bool LoadLanguageResources();  // throws without the resource library, for nothing could be shown
  bool ReadUserMode();
  bool ReadExchangeMode();
  bool InitLogging();
  bool LoadProductInfo();
  void EndLogging();

  // From any thread.
  template <class... T>
  void Log(bool is_information, const char16_t* format, const T&... values) const {
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    Write(is_information, format, text::Args(args, sizeof...(T)));
  }

  // Values of a key below the product's, and of the product's key itself.
  std::optional<DWORD> ReadRegDword(std::u16string_view subkey, std::u16string_view name) const;
  std::optional<std::u16string> ReadRegString(std::u16string_view subkey, std::u16string_view name) const;
  std::optional<DWORD> ReadRootDword(std::u16string_view name) const;
  std::optional<std::u16string> ReadRootString(std::u16string_view name) const;
  bool HasMailServer() const;  // which has the mailboxes, in place of this installation

  std::u16string m_logName = u"cfgconsole.txt";
  std::u16string m_moduleFolder;
  std::u16string m_userMode;
  std::u16string m_productKey;
  std::u16string m_language = u"ENGLISH";
  ProductInfo m_productInfo;
  CTriggerRefresh m_refreshTrigger;
  DWORD m_exchangeMode = 0;
  bool m_isExchange2007 = false;  // these three are set by the root node
  bool m_isMailboxServer = false;
  bool m_isExchange2010 = false;
  std::u16string m_productCode = u"QL";
  std::u16string m_systemLanguageId;
  CSnapinNode* m_quarantineWebNode = nullptr;  // the CQuarantineNode, while it lives

 private:
  void Write(bool is_information, const char16_t* format, text::Args values) const;

  LogContext* m_logHandle = nullptr;
};

extern CConsoleSettings g_consoleSettings;

}  // namespace console
