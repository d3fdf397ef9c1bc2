// The COM class around the scrubbing engine.
#include "contentservers/htmlclean/htmlclean.h"

#include "contentservers/htmlclean/log.h"
#include "contentservers/htmlclean/scrubber.h"
#include "contentservers/htmlclean/stream_text.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/error_info.h"
#include "platform/com/stream.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/module_record.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/trace.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

// Offers the scrubbing engine as a COM class and registers it. Config opens the log and loads the
// rules; until that has succeeded, Scrub and ScrubSpec return without touching the input. Text
// goes straight to the engine. Streams go through ScrubStream, which checks them and chooses
// between copying to a second stream and rewriting a single one; both ways meet in ScrubContent,
// which decodes, scrubs and encodes again. Inside the stream code failures may travel as
// exceptions, which ScrubStream turns into result codes.
extern "C" const sys::ModuleRecord quillon_module;

// Declared here so that the class can be asked for this interface; its one method answers
// E_NOTIMPL.
struct IProvideClassInfo : IUnknown {
  static constexpr IID kId = sys::Guid("{B196B283-BAB4-101A-B69C-00AA00341D07}");
  virtual HRESULT GetClassInfo(IUnknown** info) = 0;
};

namespace htmlclean {
namespace {

// 10,485,760 bytes. A stream of exactly this size is still accepted.
constexpr ULONGLONG kLargestStream = 10 * 1024 * 1024;
constexpr HRESULT kBadData = HRESULT(0x8007000D);
constexpr char16_t kProgId[] = u"Htmlclean.scrubber.1";

HRESULT Fail(HRESULT code, std::u16string_view description) {
  return com::Fail(code, description, kProgId);
}

// A value that isn't a string counts as empty, so in the stream calls a banner of another type
// leaves no room. The view points into the variant and must not outlive it.
std::u16string_view TextOf(const VARIANT& value) {
  return value.vt == VT_BSTR ? com::View(value.bstrVal) : std::u16string_view();
}

// The swap moves the old content into `value`, which takes it along when it goes. `to` must
// therefore hold a valid variant on entry, even where it is only an output.
void SetValue(VARIANT* to, com::Variant value) {
  std::swap(*to, static_cast<VARIANT&>(value));
}

std::string ReadContent(IStream* stream) {
  std::string content;
  com::Check(com::ReadAll(stream, &content));
  LogInformation("%u bytes read", content.size());
  return content;
}

// The order matters: rewinding makes the new content overwrite the old, and setting the size last
// cuts off what remains, such as the last 40 bytes when 60 replace 100. It returns its failure
// instead of throwing, so that ScrubInPlace can still put the old content back.
HRESULT ReplaceContent(IStream* stream, std::string_view content) {
  HRESULT result = stream->Seek(0, STREAM_SEEK_SET, nullptr);
  if (SUCCEEDED(result)) result = com::WriteAll(stream, content);
  return SUCCEEDED(result) ? stream->SetSize(content.size()) : result;
}

class CHtmlclean final : public com::Object<com::Dual<IHtmlclean>, ISupportErrorInfo, IProvideClassInfo> {
 public:
  HRESULT Version(VARIANT* ver) override;
  HRESULT Scrub(VARIANT dirty, VARIANT* clean, VARIANT banner, VARIANT* cleaned) override;
  HRESULT ScrubSpec(IStream* dirty, IStream* clean, BSTR banner, LONG* cleaned) override;
  HRESULT Config(VARIANT filepath, VARIANT registrykeyinipath) override;

  // S_OK tells callers that a failure of this interface comes with an error description.
  HRESULT InterfaceSupportsErrorInfo(const IID& id) override { return id == IHtmlclean::kId ? S_OK : S_FALSE; }
  HRESULT GetClassInfo(IUnknown**) override { return E_NOTIMPL; }

 private:
  // IDispatch is only a base of IHtmlclean and not in the list of interfaces above, so a query for
  // it is answered here.
  void* FindOther(const IID& id) override { return id == IDispatch::kId ? static_cast<IDispatch*>(this) : nullptr; }

  HRESULT ScrubText(const VARIANT& dirty, VARIANT* clean, const VARIANT& banner) const;
  HRESULT ScrubStream(const VARIANT& dirty, const VARIANT& clean, std::u16string_view banner, bool* cleaned) const;
  HRESULT ScrubAcross(IStream* from, IStream* to, size_t banner_length, bool* cleaned) const;
  HRESULT ScrubInPlace(IStream* stream, size_t banner_length, bool* cleaned) const;
  HRESULT ScrubContent(std::string* content, size_t banner_length, bool* cleaned) const;

  // Declared before the scrubber, so it is built first and destroyed last.
  LogUser log_user_;
  CScrubber scrubber_;
  // Set by each load of the rules. A failed load clears it again, while a log that can't be opened
  // leaves it as it was.
  bool configured_ = false;
};

HRESULT CHtmlclean::Version(VARIANT* ver) {
  if (!ver) return E_POINTER;
  return com::Guard([&] {
    const WORD* const version = quillon_module.version;
    SetValue(ver, com::Variant(text::Format(u"Quillon HTML scrubber %d.%d", version[0], version[1])));
    return S_OK;
  });
}

HRESULT CHtmlclean::Config(VARIANT filepath, VARIANT registrykeyinipath) {
  if (filepath.vt != VT_BSTR || registrykeyinipath.vt != VT_BSTR) return E_INVALIDARG;
  return com::Guard([&] {
    const std::u16string path(TextOf(filepath));
    std::string ini_path = text::ToUtf8(TextOf(registrykeyinipath));
    // Callers write its name in several ways.
    if (text::EqualNoCaseAscii(sys::FileNameOf(ini_path), sys::kRegistryKeyFile)) {
      // Only the spelling changes, not the folder: registryKey.ini becomes registrykey.ini, which
      // matters where file names are case-sensitive. A name such as other.ini is used as given.
      ini_path = sys::JoinPath(sys::FolderOf(ini_path), sys::kRegistryKeyFile);
    }
    sys::Trace(ini_path);
    // The log comes before the rules so that loading them can already write to it. If it can't be
    // opened, the rules and configured_ stay unchanged.
    const HRESULT opened = OpenLog(ini_path, "Htmlclean");
    if (FAILED(opened)) {
      sys::Trace("failed to open registry key");
      return Fail(kBadData, text::Format(u"Error opening the log that %S names: %s", ini_path, sys::ErrorText(opened)));
    }
    LogInformation("logging started - %s", ini_path);
    const HRESULT loaded = scrubber_.LoadConfig(path);
    configured_ = SUCCEEDED(loaded);
    if (!configured_) {
      // Not every failed load leaves a reason, so a general text stands in for an empty one.
      const std::u16string& reason = scrubber_.LastError();
      return Fail(kBadData,
                  u"Error loading: " + path + u" - " + (reason.empty() ? u"Error loading configuration file" : reason));
    }
    LogInformation("config set: 0x%X <%S>", loaded, path);
    return loaded;
  });
}

HRESULT CHtmlclean::Scrub(VARIANT dirty, VARIANT* clean, VARIANT banner, VARIANT* cleaned) {
  // The value is 1610, a positive number, so FAILED() is false for it and callers must compare
  // with the constant. The outputs are not touched.
  if (!configured_) return ERROR_BAD_CONFIGURATION;
  if (!clean || !cleaned) return E_POINTER;
  return com::Guard([&] {
    // What `clean` holds on entry decides between text and stream, so the caller must initialize
    // it, even for text.
    if (clean->vt != VT_UNKNOWN) {
      // For text there is no answer whether anything was removed: `cleaned` becomes empty.
      SetValue(cleaned, com::Variant());
      return ScrubText(dirty, clean, banner);
    }
    bool is_cleaned = false;
    const HRESULT result = ScrubStream(dirty, *clean, TextOf(banner), &is_cleaned);
    SetValue(cleaned, com::Variant(is_cleaned));
    return result;
  });
}

HRESULT CHtmlclean::ScrubSpec(IStream* dirty, IStream* clean, BSTR banner, LONG* cleaned) {
  // Comes before the other checks, so that a caller without a configuration also finds 0 here.
  if (cleaned) *cleaned = 0;
  if (!configured_) return ERROR_BAD_CONFIGURATION;
  if (!cleaned) return E_POINTER;
  return com::Guard([&] {
    bool is_cleaned = false;
    // Both pointers are wrapped as objects, so `dirty` is never an empty variant and the in-place
    // way is not taken, even if both are the same stream. The flag is then stored as VARIANT_TRUE,
    // which is -1, not 1.
    const HRESULT result = ScrubStream(com::Variant(dirty), com::Variant(clean), com::View(banner), &is_cleaned);
    *cleaned = is_cleaned ? VARIANT_TRUE : VARIANT_FALSE;
    return result;
  });
}

HRESULT CHtmlclean::ScrubText(const VARIANT& dirty, VARIANT* clean, const VARIANT& banner) const {
  // The banner isn't used for text, but it must still be a string.
  if (dirty.vt != VT_BSTR || banner.vt != VT_BSTR) {
    SetValue(clean, com::Variant(u""));
    return Fail(E_INVALIDARG, u"Variant passed is not of type VT_BSTR");
  }
  std::u16string text;
  const HRESULT result = scrubber_.scrub(Form::kText, TextOf(dirty), &text);
  // Stored even when the engine failed, so the caller gets the text as far as it came, together
  // with the error.
  SetValue(clean, com::Variant(text));
  return FAILED(result) ? Fail(result, scrubber_.LastError()) : result;
}

// Scrubs one stream into another, or a single one in its place.
HRESULT CHtmlclean::ScrubStream(const VARIANT& dirty, const VARIANT& clean, std::u16string_view banner,
                                bool* cleaned) const {
  // An empty `dirty` is valid and means that `clean` is both source and target.
  if (clean.vt != VT_UNKNOWN || (dirty.vt != VT_UNKNOWN && dirty.vt != VT_EMPTY)) {
    return Fail(E_INVALIDARG, u"Invalid argument passed - either 1|2 streams or 2 bstrs");
  }
  HRESULT result;
  try {
    const auto to = com::Ptr<IUnknown>(clean.punkVal).As<IStream>();
    const auto from = dirty.vt == VT_EMPTY ? to : com::Ptr<IUnknown>(dirty.punkVal).As<IStream>();
    // An object that offers no IStream ends here too. The exception is caught below, so the case
    // is logged and returned as E_POINTER.
    if (!from || !to) throw _com_error(E_POINTER);
    ULONGLONG size = 0;
    // The size is checked before anything is read, so a stream over the limit never gets into
    // memory.
    com::Check(com::SizeOf(from.get(), &size));
    if (size > kLargestStream) {
      LogWarning("Input stream is too large: %I64d. Skipping processing.", size);
      return Fail(E_OUTOFMEMORY, u"Stream passed is too large!");
    }
    result = dirty.vt == VT_EMPTY ? ScrubInPlace(to.get(), banner.size(), cleaned)
                                  : ScrubAcross(from.get(), to.get(), banner.size(), cleaned);
  } catch (const _com_error& error) {
    LogError("[ScrubStream] com exception 0x%X <%S>", error.Error(), error.ErrorMessage());
    result = error.Error();
  } catch (const std::exception& error) {
    LogError("[ScrubStream] std::runtime_error <%s>", error.what());
    result = E_UNEXPECTED;
  }
  // Reached by failure codes from the engine as well as by the exceptions caught above; the early
  // returns don't come here.
  if (FAILED(result)) {
    LogError("[ScrubStream] calling debug");
    LogError("[ScrubStream] we shouldnt see this");
  }
  return result;
}

// What the engine left is written also after its failure: the input is still there.
HRESULT CHtmlclean::ScrubAcross(IStream* from, IStream* to, size_t banner_length, bool* cleaned) const {
  // The input is read completely before anything is written, so both arguments may be the same
  // stream.
  std::string content = ReadContent(from);
  const HRESULT result = ScrubContent(&content, banner_length, cleaned);
  // Written without a rewind before it or a cut after it, unlike ScrubInPlace.
  com::Check(com::WriteAll(to, content));
  return result;
}

HRESULT CHtmlclean::ScrubInPlace(IStream* stream, size_t banner_length, bool* cleaned) const {
  // Kept to restore the stream if writing the new content fails halfway.
  const std::string before = ReadContent(stream);
  std::string content = before;
  LogInformation("InputStream == OutputStream - rewinding...");
  // The caller's flag is set only at the very end, so after a failure it still says false.
  bool is_cleaned = false;
  const HRESULT result = ScrubContent(&content, banner_length, &is_cleaned);
  // Nothing has been written yet, so after a failure of the engine the stream keeps its content.
  // This differs from ScrubAcross, whose input is a separate one.
  if (FAILED(result)) return result;
  const HRESULT replaced = ReplaceContent(stream, content);
  // The result is ignored because the first failure is the one to report.
  if (FAILED(replaced)) ReplaceContent(stream, before);
  com::Check(replaced);
  // Back to the start, where the caller can write the banner over the blanks. Without a banner, or
  // when nothing was removed, there is no such rewind.
  if (is_cleaned && banner_length > 0) com::Check(stream->Seek(0, STREAM_SEEK_SET, nullptr));
  *cleaned = is_cleaned;
  return result;
}

// Leaves room for the banner in front of the scrubbed content.
HRESULT CHtmlclean::ScrubContent(std::string* content, size_t banner_length, bool* cleaned) const {
  // Decided once and used for decoding and encoding, so the output keeps the encoding of the
  // input.
  const bool is_unicode = IsUnicode(*content);
  LogInformation(is_unicode ? "emitter set to UNICODE" : "emitter set to ASCII");
  const std::u16string html = DecodeContent(*content, is_unicode);
  LogInformation("brace yourself...");
  const DWORD start = sys::TickCount();
  // The length counts UTF-16 characters, not bytes: 5 blanks take 10 bytes in a UTF-16 stream. The
  // engine appends its output after them, which is why the comparison below skips them.
  std::u16string clean(banner_length, u' ');
  const HRESULT result = scrubber_.scrub(Form::kStream, html, &clean);
  // Unsigned, so the difference is right even when the counter wraps: from 0xFFFFFFF0 to 0x10 it
  // is 32.
  const DWORD time = sys::TickCount() - start;
  // With 7 bytes of UTF-16 the last one belongs to no character, so comparing the texts can't show
  // its loss and it is counted here. The comparison itself ignores ASCII case: a tag written in
  // another case is not a removal.
  const bool is_cut = is_unicode && content->size() % 2 != 0;
  *cleaned = is_cut || !text::EqualNoCaseAscii(std::u16string_view(clean).substr(banner_length), html);
  // Taken before the content is replaced, since the log line gives both sizes.
  const size_t size = content->size();
  *content = EncodeContent(clean, is_unicode);
  LogInformation("%s time: %d f:%d b:%u", *cleaned ? "cleaned" : "n/c", time, size, content->size());
  return result;
}

constexpr char16_t kTypeLibrary[] = u"{D1761C4C-B847-4699-8304-12378B0FE0AD}";
// The one table that creation, registration and removal share, so the three can't disagree. "both"
// is the COM threading model that lets objects live in either kind of apartment.
constexpr com::ClassEntry kClasses[] = {{CLSID_Htmlclean, u"CHtmlclean Object", kProgId, u"Htmlclean.scrubber",
                                         com::CreateUnknown<CHtmlclean>, kTypeLibrary, u"both"}};

}  // namespace
}  // namespace htmlclean

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(htmlclean::kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  const HRESULT result = com::RegisterClasses(htmlclean::kClasses, u"htmlclean.dll");
  if (FAILED(result)) return result;
  sys::RegKey key;
  const DWORD error = key.Create(sys::RegRoot::kClassesRoot, u"CLSID\\" + sys::GuidText(CLSID_Htmlclean));
  // The value is set only if the key could be created. Either error becomes an HRESULT, and
  // ERROR_SUCCESS becomes S_OK.
  return HRESULT_FROM_WIN32(error != ERROR_SUCCESS ? error : key.SetText(u"AppID", u""));
}

// Reports success in each case; how the removal went is not looked at.
extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(htmlclean::kClasses);
  return S_OK;
}
