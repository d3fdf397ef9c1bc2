/*
 * Gives the reporting code its log, its error border, its string tables and some text formatting.
 * The constructor reads the registry and opens the log; without the settings, log lines are
 * dropped and work goes on. Code below the border raises exceptions, and Guard turns them into an
 * HRESULT with error information. The functions for string tables are looked up when a section is
 * first opened, and a section stays open until the destructor, so strings can be read only after
 * OpenSection.
 */
#include "reports/helper.h"

#include "common/log/com_error_lines.h"
#include "outside/scanfw/product_info.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/com/error_info.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/escape.h"
#include "platform/text/user_number.h"

namespace reports {
namespace {

constexpr DWORD kLogSizeLimit = 0x500000;
constexpr size_t kLongestLine = 2047;
// Indexed by CHelper::Section, so the order must match that enum.
constexpr const char16_t* kSectionNames[] = {u"m_reports", u"m_datalog_antispam_strings"};
constexpr char16_t kSource[] = u"MERGE.ORVELMerge.1";

}  // namespace

CHelper::CHelper(const char16_t* log_name) {
  ReadSettings(log_name);
}

// The sections are closed before the log, because a failure to close is still logged. An open
// section implies that close_section_ was found, as LoadScanfwLibrary looks for it before
// open_section_.
CHelper::~CHelper() {
  for (StringTable* section : sections_) {
    if (section && !close_section_(section)) Error(u"Vesk API cannot uninitialize. [%u]", section);
  }
  if (log_) LogClose(log_);
}

void CHelper::ReadSettings(const char16_t* log_name) {
  registry_root_ = sys::ProductKey();
  sys::RegKey config;
  if (config.Open(sys::RegRoot::kLocalMachine, registry_root_ + u"\\CONFIG") != 0) return;
  const std::optional<std::u16string> folder = config.Text(u"LOGDIR");
  const std::optional<DWORD> debug = config.Number(u"DEBUG");
  // With either value missing, log_ stays null and the level 0, so Info does not even format its
  // text.
  if (!folder || !debug) return;
  // Info needs level 3, so its lines appear only when DEBUG is 1; warnings and errors do not
  // depend on the level here.
  debug_level_ = debug == 1u ? 3 : 2;
  const std::u16string path = text::Format(u"path://%s/%s", *folder, log_name);
  if (!LogInitExW(log_name, path.c_str(), kLogToFile, debug_level_, kLogSizeLimit, nullptr, 1, &log_)) return;
  LogSetLevel(log_, debug_level_);
  Info(u"Settings retrieved from the registry");
}

void CHelper::Log(LogEntryType type, const std::u16string& line) const {
  if (log_) LogWriteW(log_, type, debug_level_, nullptr, 0, u"%s", std::u16string_view(line).substr(0, kLongestLine));
}

void CHelper::LogComError(const _com_error& error) const {
  logging::WriteComError(*this, error);
}

void CHelper::Fail(const std::u16string& reason, HRESULT code) const {
  Log(kLogError, reason);
  throw Failure{reason, code};
}

void CHelper::FailOnFile(const char16_t* format, const std::string& path) const {
  // Read first, since formatting or logging could change the system's last error.
  const std::u16string cause = sys::ErrorText(sys::LastError());
  Fail(text::Format(format, path) + u" " + cause);
}

HRESULT CHelper::Guard(const std::function<void()>& body) const {
  return com::Guard([&] {
    // Clears what an earlier call left, so that a success does not carry an old reason.
    SetErrorInfo(0, nullptr);
    try {
      body();
      return S_OK;
    } catch (const Failure& failure) {
      // Not logged here, because Fail did so before throwing. The two handlers below log for
      // themselves.
      return com::Fail(failure.code, failure.reason, kSource);
    } catch (const _com_error& error) {
      LogComError(error);
      return com::Fail(E_FAIL, com::ReasonOf(error), kSource);
    } catch (const std::exception& error) {
      Error(u"%S", error.what());
      return com::Fail(E_FAIL, text::FromUtf8(error.what()), kSource);
    }
  });
}

bool CHelper::LoadScanfwLibrary() {
  const std::string path = InProductFolder("scanfw.dll");
  const sys::Module library = sys::Module::Load("scanfw.dll");
  if (!library.is_loaded()) {
    Error(u"[%S] library could not be loaded [%u]", path, sys::LastError());
    return false;
  }
  Info(u"[%S] library loaded successfully", path);
  load_string_ = library.Find<decltype(VeskLoadStringW)>("VeskLoadStringW");
  close_section_ = library.Find<decltype(VeskUninit)>("VeskUninit");
  // Looked up last and only if the other two exist. A non-null open_section_ therefore means that
  // all three can be called, which is what OpenSection tests.
  if (load_string_ && close_section_) open_section_ = library.Find<decltype(VeskInitW)>("VeskInitW");
  if (!open_section_) Error(u"Cannot get function addresses");
  return open_section_;
}

void CHelper::OpenSection(Section section) {
  if (!open_section_ && !LoadScanfwLibrary()) Fail(u"m_CHelper.LoadScanfwLibrary failed.");
  const std::u16string folder = text::FromUtf8(sys::InstallationFolder());
  // A section that is already open is kept, so repeated calls do no harm.
  if (sections_[section] || open_section_(&sections_[section], kSectionNames[section], folder.c_str())) return;
  Fail(text::Format(u"Vesk API cannot initialize. [%u] [%s] [%s]", 0, kSectionNames[section], folder));
}

// The buffer has one unit more than `most` for the terminator: Label asks for 31 and gets 32. It
// starts as zeros, so a section that is not open gives an empty string.
std::u16string CHelper::GetResourceStringVesk(const std::u16string& id, size_t most, Section section) const {
  std::u16string buffer(most + 1, u'\0');
  if (!sections_[section]) {
    Error(u"GetResourceStringVesk :: Vesk_Handle is null [%u]", 0);
  } else if (!load_string_(sections_[section], id.c_str(), buffer.data(), DWORD(buffer.size()))) {
    Error(u"GetResourceStringVesk :: VeskLoadString failed [%s], [%s], [%u]", id, u"", buffer.size());
  }
  return buffer.c_str();
}

// The callback is not called when the text is empty. It gets a pointer to this call's own copy of
// `step`, which is gone after the return.
void CHelper::Progress(int string_number, LONG step) const {
  if (!progress_) return;
  const std::u16string text = GetResourceStringVesk(text::Format(u"ids_string%d", string_number), kLongestLine);
  if (!text.empty()) progress_(text.c_str(), &step);
}

// Needs registry_root_, which the constructor has set. A COM error is only logged; names read
// before it are kept, and the rest stay empty.
void CHelper::ReadProductStrings() {
  try {
    HRESULT result = S_OK;
    const com::Ptr<IProductInfo> source = com::Create<IProductInfo>(CLSID_REGDB, &result);
    com::Check(result);
    com::Check(source->Initialize(kProductInfoMode, (kRegRootSetting + registry_root_).c_str()));
    const com::Ptr<IProductRules> rules = source.As<IProductRules>();
    brand_.copyright = scanfw::RuleValue(*rules, kCompanyRule, u"COPYRIGHT").Text();
    brand_.company = scanfw::RuleValue(*rules, kCompanyRule, u"SHORT").Text();
    brand_.product = scanfw::RuleValue(*rules, kProductRule, u"SHORT").Text() + u" Reporter";
  } catch (const _com_error& error) {
    Info(u"Product settings from registry :: [%s] [0x%.8x]", error.ErrorMessage(), error.Error());
  }
}

std::string CHelper::InProductFolder(std::string_view name) {
  return sys::JoinPath(sys::InstallationFolder(), name);
}

// Starts at KBytes and divides while the size is above 1023: 1572864 bytes are 1536 KBytes, hence
// 1.5 MBytes. GBytes is the last unit, so larger sizes just get larger numbers.
std::u16string CHelper::FormatSize(LONGLONG bytes) {
  constexpr const char16_t* kUnits[] = {u" KBytes", u" MBytes", u" GBytes"};
  double size = double(bytes) / 1024;
  size_t unit = 0;
  for (; size > 1023 && unit + 1 < std::size(kUnits); ++unit) size /= 1024;
  return text::FormatNumberForUser(size) + kUnits[unit];
}

std::u16string CHelper::FormatDay(text::OleDate date) {
  return text::FormatDateForUser(text::FromOleDate(date));
}

std::u16string CHelper::FormatMoment(text::OleDate date) {
  return FormatDay(date) + u' ' + text::FormatTimeForUser(text::FromOleDate(date));
}

// For text that goes between single quotes in SQL: o'neil becomes o''neil.
std::u16string CHelper::EscapeQuotes(std::u16string_view text) {
  return text::Doubled(text, u"'");
}

// Expects text from EscapeQuotes: it keeps a quote and skips the unit after it, so o''neil becomes
// o'neil.
std::u16string CHelper::UnescapeQuotes(std::u16string_view text) {
  std::u16string single;
  for (size_t at = 0; at < text.size(); at += text[at] == u'\'' ? 2 : 1) single += text[at];
  return single;
}

// Tabs and line breaks become spaces too, one for one, so the length does not change.
std::u16string CHelper::CleanText(std::u16string text) {
  std::ranges::replace_if(
      text, [](char16_t unit) { return unit < u' '; }, u' ');
  return text;
}

}  // namespace reports
