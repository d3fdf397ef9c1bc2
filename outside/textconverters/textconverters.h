// Bodies of mails in another form: the HTML that Outlook has packed into RTF, and the plain text of an HTML body.
//
//   const auto converters = com::Create<ITextConvertersProxy>(CLSID_TextConvertersProxy);
//   com::Check(converters->Open());
//   const HRESULT result = converters->RtfToHtml(rtf.get(), html.get(), kRtfSource, kHtmlTarget);
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_TextConvertersProxy = sys::Guid("{28B57CCB-2D92-461A-8D26-B327283A1A7E}");

// What the callers pass along. It changes nothing: each operation knows one source and one target.
enum TextFormat : LONG { kTextTarget = 1, kHtmlTarget = 2, kHtmlSource = 2, kRtfSource = 3 };

// Both conversions read their source from its start and write at the target's position. Any number of threads may use
// an object.
struct ITextConvertersProxy : IUnknown {
  static constexpr IID kId = sys::Guid("{C2AF3372-F1F4-48AA-B378-05BBCAC90C4D}");
  virtual HRESULT Open() = 0;
  // The HTML is ASCII, so it is right in any charset. Fails, with nothing written, for RTF that holds no HTML.
  virtual HRESULT RtfToHtml(IStream* rtf, IStream* html, LONG source, LONG target) = 0;
  // In the given charset, or in the ANSI code page without one. `reserved` is empty.
  virtual HRESULT HtmlToText(IStream* html, IStream* text, LONG source, LONG target, const char16_t* charset,
                             const char16_t* reserved) = 0;
  virtual HRESULT Close() = 0;
};
