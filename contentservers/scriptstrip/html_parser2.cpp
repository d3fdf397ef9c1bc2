// The COM class: takes HTML from a file or a string, and keeps the cleaned document for its caller.
#include "contentservers/csvlog/csvlog.h"
#include "contentservers/scriptstrip/parser.h"
#include "contentservers/scriptstrip/scriptstrip.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/system/file.h"

namespace scriptstrip {
namespace {

// CleanFile and CleanString differ only in how they get their text. Both go through Clean, which
// resets the results and turns failures into one code, and then through CleanStream, which runs
// the parser. The caller looks at `removed` and fetches the document with get_CleanedScript.
class CHTMLParser2 final : public com::Object<com::Dual<IHTMLParser2>> {
 public:
  ~CHTMLParser2() override { CHTMLParser2::Uninitialize(); }

  HRESULT CleanFile(BSTR path, SEC level, BSTR text, VARIANT_BOOL* removed) override;
  HRESULT Initialize(BSTR product_folder) override;
  HRESULT CleanString(BSTR html, SEC level, BSTR text, VARIANT_BOOL* removed) override;
  HRESULT Uninitialize() override;
  HRESULT get_CleanedScript(BSTR* html) override;

 private:
  void* FindOther(const IID& id) override { return id == IDispatch::kId ? static_cast<IDispatch*>(this) : nullptr; }

  template <class... T>
  void Info(const char* format, const T&... values) const {
    CsvLogWrite(log_, kCsvLogInfo, format, values...);
  }
  template <class... T>
  void Error(const char* format, const T&... values) const {
    CsvLogWrite(log_, kCsvLogError, format, values...);
  }

  // Cleans what `read` delivers. Every failure is E_FAIL and leaves no cleaned document.
  template <class Read>
  HRESULT Clean(const char* method, SEC level, BSTR text, VARIANT_BOOL* removed, Read read);
  // Expects that Clean has checked `removed` and set it to VARIANT_FALSE.
  HRESULT CleanStream(std::string_view html, SEC level, BSTR text, VARIANT_BOOL* removed);

  CCsvFileLog* log_ = nullptr;
  // Empty unless the last run found something to change.
  std::u16string cleaned_script_;
};

HRESULT CHTMLParser2::Initialize(BSTR product_folder) {
  return com::Guard([&] {
    // Closes the log of an earlier call, whose handle would otherwise be lost. A log that can't be
    // opened is no failure: the answer is still S_OK.
    Uninitialize();
    if (CsvLogOpen("scriptremover", true, "scriptremover.txt", {}, com::View(product_folder), &log_)) {
      Info("HTML Script Remover Logging Engine Started");
      Info("Product Folder: %S", com::View(product_folder));
    }
    return S_OK;
  });
}

HRESULT CHTMLParser2::Uninitialize() {
  // The member is null before the log is closed, so a further call, such as the destructor's, does
  // nothing.
  if (log_) CsvLogClose(std::exchange(log_, nullptr));
  return S_OK;
}

HRESULT CHTMLParser2::get_CleanedScript(BSTR* html) {
  if (!html) return E_POINTER;
  return com::Guard([&] {
    *html = com::NewBstr(cleaned_script_);
    return S_OK;
  });
}

template <class Read>
HRESULT CHTMLParser2::Clean(const char* method, SEC level, BSTR text, VARIANT_BOOL* removed, Read read) {
  // This is the one failure that keeps its own code. It returns before the earlier document is
  // cleared.
  if (!removed) return E_POINTER;
  *removed = VARIANT_FALSE;
  const HRESULT result = com::Guard([&] {
    Info("CHTMLParser2::%s", method);
    // Cleared before reading, so that a run that fails or finds nothing can't hand out the
    // document of the run before.
    cleaned_script_.clear();
    const std::optional<std::string> html = read();
    if (!html) return E_FAIL;
    const HRESULT cleaned = CleanStream(*html, level, text, removed);
    if (FAILED(cleaned)) Error("Failed to clean stream (0x%X)", cleaned);
    if (SUCCEEDED(cleaned)) Info("CHTMLParser2::%s - Success", method);
    return cleaned;
  });
  // The body itself returns only S_OK or E_FAIL, so another failure code comes from com::Guard. It
  // is logged here and then becomes E_FAIL for the caller.
  if (FAILED(result) && result != E_FAIL) Error("critical failure, parsing failed.");
  return FAILED(result) ? E_FAIL : result;
}

HRESULT CHTMLParser2::CleanFile(BSTR path, SEC level, BSTR text, VARIANT_BOOL* removed) {
  return Clean("CleanFile", level, text, removed, [&] {
    Info("CHTMLParser2::Reading %S", com::View(path));
    Info("Opening...");
    std::optional<std::string> html = sys::ReadWholeFile(text::ToUtf8(com::View(path)));
    if (html) {
      Info("Input opened");
      Info("Read %ld chars...", html->size());
    } else {
      Error("input file fail.");
    }
    return html;
  });
}

HRESULT CHTMLParser2::CleanString(BSTR html, SEC level, BSTR text, VARIANT_BOOL* removed) {
  return Clean("CleanString", level, text, removed, [&]() -> std::optional<std::string> {
    std::string ansi = text::ToAnsi(com::View(html));
    // An empty string ends here too, so CleanString answers E_FAIL for it.
    if (ansi.empty()) {
      Error("Failed to convert input buffer to ansi");
      return std::nullopt;
    }
    Info("Converted %ld bytes to ansi", ansi.size());
    return ansi;
  });
}

HRESULT CHTMLParser2::CleanStream(std::string_view html, SEC level, BSTR text, VARIANT_BOOL* removed) {
  Info("CHTMLParser2::CleanStream");
  // Checked before the parser exists, since the choice below would take every level but LOW for
  // HIGH.
  if (level != LOW && level != HIGH) {
    Info("CHTMLParser2:: Unsupported security level [%ld]", level);
    return E_FAIL;
  }
  CParser parser(html, log_);
  Info("CHTMLParser2::Parser created");
  const bool found = parser.Filter(level == LOW ? FilterLevel::kElements : FilterLevel::kAll);
  Info("CHTMLParser2::Filtering done...");
  // Success with `removed` still VARIANT_FALSE and no cleaned document: the caller goes on with
  // its own input.
  if (!found) {
    Info("CHTMLParser2::No scripts found.");
    return S_OK;
  }
  Info("CHTMLParser2::Script removed, saving changes.");
  // The caller's text is put in front of the cleaned document.
  const std::string cleaned = parser.Rebuild(text::ToAnsi(com::View(text)));
  // The size is logged as its low and high 32 bits: 5368709120 bytes appear as 1073741824 (1).
  Info("CHTMLParser2::Stream size: %ld (%ld)", DWORD(cleaned.size()), DWORD(cleaned.size() >> 32));
  // Stored before `removed` is set, so if the conversion throws, the caller is not told of a
  // document that isn't there.
  cleaned_script_ = text::FromAnsi(cleaned);
  *removed = VARIANT_TRUE;
  Info("CHTMLParser2::Done filtering");
  return S_OK;
}

// Class lookup, registration and removal all read this table, so a change to an id or a name
// reaches all three.
constexpr com::ClassEntry kClasses[] = {{CLSID_HTMLParser2, u"HTMLParser2 Class", u"scriptstrip.HTMLParser2.1",
                                         u"scriptstrip.HTMLParser2", com::CreateUnknown<CHTMLParser2>,
                                         u"{D3E8FA94-0421-4CAC-9756-C53EDB20FA2A}", u"Apartment"}};

}  // namespace
}  // namespace scriptstrip

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(scriptstrip::kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(scriptstrip::kClasses, u"scriptstrip.dll");
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(scriptstrip::kClasses);
  return S_OK;
}
