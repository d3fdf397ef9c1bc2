/*
 * Offers the two conversions as a COM class. Each method checks its pointers, sets the source back
 * to its start and hands over to the function that does the work; the formats passed along are not
 * looked at. Exceptions are turned into results at this border.
 */
#include "outside/textconverters/textconverters.h"

#include "outside/textconverters/html_to_text.h"
#include "outside/textconverters/rtf_to_html.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/text/block_decoder.h"
#include "platform/text/charset.h"
#include "platform/text/convert.h"

namespace {

// HTML of a mail is a text of bytes, whatever is said of it.
bool IsWide(const text::Charset& charset) {
  // The prefix also covers names with a byte order, such as utf-16le.
  return charset.name.starts_with("utf-16");
}

// Has no fields, so calls from several threads share nothing here.
class TextConvertersProxy final : public com::Object<ITextConvertersProxy> {
 public:
  HRESULT Open() override { return S_OK; }
  HRESULT Close() override { return S_OK; }

  HRESULT RtfToHtml(IStream* rtf, IStream* html, LONG, LONG) override {
    return com::Guard([&] {
      if (!rtf || !html) return E_POINTER;
      com::Check(rtf->Seek(0, STREAM_SEEK_SET, nullptr));
      textconverters::RtfToHtml(rtf, html);
      return S_OK;
    });
  }

  HRESULT HtmlToText(IStream* html, IStream* text, LONG, LONG, const char16_t* charset, const char16_t*) override {
    return com::Guard([&] {
      if (!html || !text) return E_POINTER;
      const std::string name = text::ToUtf8(text::View(charset));
      const std::optional<text::Charset> known = text::FindCharset(name);
      // An unknown name is refused rather than replaced by a guess. Without a name the text is
      // taken to be in the ANSI code page.
      if (!name.empty() && (!known || IsWide(*known))) return E_INVALIDARG;
      com::Check(html->Seek(0, STREAM_SEEK_SET, nullptr));
      textconverters::HtmlToText(html, text, known ? known->encoding : text::kAnsiText);
      return S_OK;
    });
  }
};

const com::ClassEntry kClasses[] = {{CLSID_TextConvertersProxy, u"TextConvertersProxy Class", nullptr, nullptr,
                                     com::CreateUnknown<TextConvertersProxy>}};

}  // namespace

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(kClasses, id, interface_id, object);
}

// Has to run before the class can be created by its CLSID, as the tests do.
extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(kClasses, u"textconverters.dll");
}
