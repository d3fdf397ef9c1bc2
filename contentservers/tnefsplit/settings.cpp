// How the plug-in comes up: its log, the streams that it needs, the product's settings.
#include "contentservers/tnefsplit/plugin.h"
#include "outside/rillset/rillset.h"
#include "platform/com/activation.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace tnefsplit {

// Keeps a key given by the caller. Init's step InitSettings looks for a key by itself only while
// product_key_ is empty, so a call before Init takes precedence over the installed key. An empty
// text is refused and leaves an earlier key in place.
HRESULT CTnefsplit::SetRegKey(BSTR key) {
  return com::Guard([&] {
    const std::u16string_view text = com::View(key);
    if (text.empty()) return E_INVALIDARG;
    product_key_ = text;
    Log(kCsvLogInfo, "Setting Registry key to: %S", product_key_);
    return S_OK;
  });
}

// Opens the log first so that the later steps can report to it, then makes sure that file streams
// can be created, then reads the settings. The first failure ends the sequence and its code is
// returned.
HRESULT CTnefsplit::Init() {
  return com::Guard([&] {
    // A second Init without a Deinit between them would otherwise lose the handle of the log still
    // open.
    if (log_) CsvLogClose(std::exchange(log_, nullptr));
    CsvLogOpen("TNEFSplit", true, "unpackplg.txt", "", sys::InstallationFolder(), &log_);
    Log(kCsvLogInfo, "Starting Initialziation...");
    HRESULT result = CheckRunnelReg();
    if (FAILED(result)) {
      Log(kCsvLogError, "FAILED: CheckRunnelReg() = %0#010X", result);
    } else {
      result = InitSettings();
      if (FAILED(result)) Log(kCsvLogError, "FAILED: InitSettings() = %0#010X", result);
    }
    if (SUCCEEDED(result)) {
      Log(kCsvLogInfo, "Initialziation Completed");
      return S_OK;
    }
    Log(kCsvLogError, "Initialziation Failed (%0#010X)", result);
    // Comes after the last message because it closes the log. It also clears the product key, so a
    // key from SetRegKey has to be set again before another try.
    Deinit();
    return result;
  });
}

// Can be called repeatedly and after a failed Init: the log handle is nulled as it is closed, and
// clearing empty members does nothing.
HRESULT CTnefsplit::Deinit() {
  if (log_) CsvLogClose(std::exchange(log_, nullptr));
  product_key_.clear();
  temp_folder_.clear();
  plugin_id_.clear();
  return S_OK;
}

// Temporary files are streams of another library, which may have lost its registration.
HRESULT CTnefsplit::CheckRunnelReg() {
  constexpr char kAvailable[] = "rillset.dll availability confirmed.";
  HRESULT result = S_OK;
  // The object is created just as a test and dropped at once.
  if (com::Create<IStreamOnFile>(CLSID_StreamOnFile, &result)) {
    Log(kCsvLogInfo, kAvailable);
    return S_OK;
  }
  Log(kCsvLogError, "FAILED: CoCreateInstance() = %0#010X", result);
  Log(kCsvLogError, "Unable to initialize rillset.dll (attempting recovery)");
  const sys::Module library = sys::Module::Load("rillset.dll");
  if (!library.is_loaded()) {
    result = HRESULT_FROM_WIN32(ERROR_MOD_NOT_FOUND);
    Log(kCsvLogError, "FAILED: QuietLoadLibrary() = %0#010X", result);
    return result;
  }
  auto* const register_classes = library.Find<HRESULT()>("DllRegisterServer");
  if (!register_classes) {
    result = HRESULT_FROM_WIN32(ERROR_PROC_NOT_FOUND);
    Log(kCsvLogError, "FAILED: GetProcAddress('DllRegisterServer') = %0#010X", result);
    return result;
  }
  // Its result is not looked at, since the second creation below shows whether registering helped.
  register_classes();
  if (com::Create<IStreamOnFile>(CLSID_StreamOnFile, &result)) {
    Log(kCsvLogInfo, kAvailable);
    return S_OK;
  }
  Log(kCsvLogError, "FAILED: CoCreateInstance() = %0#010X", result);
  Log(kCsvLogError, "Unable to Recover");
  return result;
}

// Needs the product key before the temp folder, because ConfiguredTempFolder reads from a subkey
// of it. Init undoes what was set here when this fails.
HRESULT CTnefsplit::InitSettings() {
  if (product_key_.empty() && !ReadProductKey()) {
    Log(kCsvLogError, "FAILED: On reading product registry key.");
    Log(kCsvLogError, "FAILED: On initializing registry key");
    return E_FAIL;
  }
  Log(kCsvLogInfo, "Product Registry: %S", product_key_);

  temp_folder_ = ConfiguredTempFolder();
  if (temp_folder_.empty()) {
    Log(kCsvLogWarning, "Unable to retrieve Application Temp dir. Attempting to use windows temp...");
    temp_folder_ = sys::TempFolder();
    if (!sys::FolderExists(temp_folder_)) {
      Log(kCsvLogError, "FAILED: On initializing temp dir.");
      return E_FAIL;
    }
  }
  plugin_id_ = sys::GuidText(CLSID_Tnefsplit);
  Log(kCsvLogInfo, "Temp dir: %s", temp_folder_);
  Log(kCsvLogInfo, "PlugID: %S", plugin_id_);
  return S_OK;
}

// The installed key counts if it can be opened under the local machine root. Otherwise the
// environment variable replaces it, and that value is taken without being opened here.
bool CTnefsplit::ReadProductKey() {
  product_key_ = sys::ProductKey();
  if (!product_key_.empty() && sys::RegKey().Open(sys::RegRoot::kLocalMachine, product_key_) == ERROR_SUCCESS) {
    return true;
  }
  product_key_ = text::FromUtf8(text::View(std::getenv("ORVEL_USEKEY")));
  if (!product_key_.empty()) Log(kCsvLogInfo, "Registry Key read from Environment Variable.");
  return !product_key_.empty();
}

// A folder of the plug-in's own inside the product's; empty when there is none.
std::string CTnefsplit::ConfiguredTempFolder() {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, product_key_ + u"\\Config");
  // A missing value and one of blanks both end up as an empty parent, which sends InitSettings to
  // the system's temp folder.
  const std::string parent(text::Trim(text::ToUtf8(key.Text(kTempPathValue).value_or(u""))));
  if (parent.empty() || !sys::FolderExists(parent)) return {};
  const std::string folder = sys::JoinPath(parent, "tnefsplt");
  if (!sys::FolderExists(folder)) {
    Log(kCsvLogInfo, "Creating dir: %s", folder);
    // Another process may make it at the same moment.
    if (!sys::MakeFolder(folder) && sys::LastError() != ERROR_ALREADY_EXISTS) {
      Log(kCsvLogError, "FAILED: CreateDirectory() = %d", sys::LastError());
      return {};
    }
  }
  // Runs on the plug-in's own subfolder; InitSettings does not do this to the system's temp folder
  // when it falls back to that.
  DeleteOldTempFiles(folder);
  return folder;
}

}  // namespace tnefsplit
