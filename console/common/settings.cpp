/*
 * Holds the one g_consoleSettings object, which the steps of the start fill one after the other.
 * The module folder leads to the product key, and the registry values are then read from that key
 * or below it. InitLogging passes the same folder to the log; lines written before it or after
 * EndLogging are dropped. Each registry read opens its key anew, so it sees a change made since
 * the last one.
 */
#include "console/common/settings.h"

#include "common/log/log.h"
#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/ui/resources.h"

namespace console {
namespace {

constexpr char kResourceLibrary[] = "cfgconsoleres.dll";
constexpr char16_t kConfig[] = u"config";
// 5 MB: 5 * 1024 * 1024.
constexpr DWORD kMostLogBytes = 5242880;
constexpr char16_t kEnglish[] = u"1033";  // the one language that the texts have

// One that is not open reads nothing.
sys::RegKey OpenKey(const std::u16string& product_key, std::u16string_view subkey) {
  sys::RegKey key;
  // Without a product key nothing is opened, so a read that comes too early gives an empty
  // optional and not a value from some other key.
  if (!product_key.empty())
    key.Open(sys::RegRoot::kLocalMachine, subkey.empty() ? product_key : product_key + u"\\" + std::u16string(subkey));
  return key;
}

}  // namespace

CConsoleSettings g_consoleSettings;

bool CConsoleSettings::SetModulePath(std::u16string_view folder) {
  m_moduleFolder = folder.empty() ? text::FromUtf8(sys::InstallationFolder()) : folder;
  return !m_moduleFolder.empty();
}

bool CConsoleSettings::LoadProductKey() {
  // Must follow SetModulePath, whose folder decides the key.
  m_productKey = sys::ProductKey(text::ToUtf8(m_moduleFolder));
  return !m_productKey.empty();
}

bool CConsoleSettings::LoadLanguageResources() {
  // The texts are set first, so they can be shown even when the language value is missing and this
  // returns false.
  ui::SetDefaultResources(&ui::Resources::Of(kResourceLibrary));
  const std::optional<std::u16string> language = ReadRegString(kConfig, u"LANGUAGE");
  if (!language) return false;
  m_language = *language;
  m_systemLanguageId = kEnglish;
  return true;
}

bool CConsoleSettings::ReadUserMode() {
  const std::optional<std::u16string> mode = ReadRegString(kConfig, u"usermode");
  if (mode) m_userMode = *mode;
  return mode.has_value();
}

bool CConsoleSettings::ReadExchangeMode() {
  const std::optional<DWORD> mode = ReadRegDword(kConfig, u"modexch");
  m_exchangeMode = mode.value_or(0);
  return mode.has_value();
}

bool CConsoleSettings::InitLogging() {
  return LogInitW(&m_logHandle, u"%Source;%Product Directory;%CSV Log Name;%CSV Limit", u"cfgconsole", m_moduleFolder,
                  m_logName, kMostLogBytes);
}

bool CConsoleSettings::LoadProductInfo() {
  return SUCCEEDED(m_productInfo.Query(m_productKey));
}

void CConsoleSettings::EndLogging() {
  // The exchange clears the member before the log is closed, so a second call does nothing.
  if (m_logHandle) LogClose(std::exchange(m_logHandle, nullptr));
}

void CConsoleSettings::Write(bool is_information, const char16_t* format, text::Args values) const {
  if (!m_logHandle) return;
  LogWriteVW(m_logHandle, is_information ? kLogInfo : kLogError, is_information ? 3 : 1, nullptr, 0, format, values);
}

std::optional<DWORD> CConsoleSettings::ReadRegDword(std::u16string_view subkey, std::u16string_view name) const {
  return OpenKey(m_productKey, subkey).Number(name);
}

std::optional<std::u16string> CConsoleSettings::ReadRegString(std::u16string_view subkey,
                                                              std::u16string_view name) const {
  return OpenKey(m_productKey, subkey).Text(name);
}

bool CConsoleSettings::HasMailServer() const {
  // A missing value and an empty one both mean that there is none.
  return !ReadRegString(u"Smtp", u"MailServer").value_or(u"").empty();
}

std::optional<DWORD> CConsoleSettings::ReadRootDword(std::u16string_view name) const {
  // The empty subkey makes OpenKey take the product's key itself.
  return ReadRegDword({}, name);
}

std::optional<std::u16string> CConsoleSettings::ReadRootString(std::u16string_view name) const {
  return ReadRegString({}, name);
}

}  // namespace console
