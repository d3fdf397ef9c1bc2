// The public face of the MIME library: raw mail in, header fields, parts and decoded bodies to look at and change, raw
// mail out. Objects may be released in any order; each request makes a new object over the same element. A message and
// what was made from it are used by one thread at a time.
#pragma once

#include "platform/com/interfaces.h"

struct IHeaderField : IUnknown {
  static constexpr IID kId = sys::Guid("{8052EFCB-1AAD-4372-9283-AABBE040F615}");
  virtual HRESULT get_Name(BSTR* pVal) = 0;
  virtual HRESULT get_Value(BSTR* pVal) = 0;  // decoded
  virtual HRESULT put_Value(const char16_t* newVal) = 0;
  virtual HRESULT get_ValueOutsideWords(BSTR* pVal) = 0;  // without its encoded words
};

// A snapshot of fields. An index out of range gives S_OK and null.
struct IHeaderCollection : IUnknown {
  static constexpr IID kId = sys::Guid("{A21AEBFB-2B98-45F3-AB32-8990E4CFF12E}");
  virtual HRESULT get_Length(LONG* pVal) = 0;
  virtual HRESULT get_Item(LONG index, IHeaderField** pVal) = 0;
  virtual HRESULT get__NewEnum(IUnknown** ppout) = 0;  // the collection's one enumeration position
};

struct IMimeEntityCollection;

struct IMimeEntity : IUnknown {
  static constexpr IID kId = sys::Guid("{01F22852-0C09-4A4C-B41C-BBC6153078DB}");
  virtual HRESULT AddBodyPart(const char* ContentType, IMimeEntity** ppout) = 0;
  virtual HRESULT AddHeader(const char* Name, const char16_t* Value) = 0;
  virtual HRESULT get_Charset(BSTR* pVal) = 0;      // empty without one
  virtual HRESULT get_ContentType(BSTR* pVal) = 0;  // "text/plain" without one
  virtual HRESULT get_FileName(BSTR* pVal) = 0;     // null without one
  virtual HRESULT get_IsMultipart(VARIANT_BOOL* pVal) = 0;
  virtual HRESULT SetHeader(const char* Header, const char16_t* Value) = 0;
  virtual HRESULT RemoveHeader(const char* Header) = 0;  // S_FALSE when there is none
  virtual HRESULT get_Parent(IMimeEntity** pVal) = 0;    // S_OK and null for the root
  virtual HRESULT RemoveBodyPart(LONG index) = 0;        // S_FALSE when there is none
  virtual HRESULT GetHeader(const char* Name, IHeaderCollection** ppout) = 0;
  virtual HRESULT GetHeaders(IHeaderCollection** ppout) = 0;
  virtual HRESULT get_Children(IMimeEntityCollection** pVal) = 0;
  virtual HRESULT GetData(IUnknown** ppout) = 0;  // the decoded body as a stream at its start; S_FALSE for a multipart
};

// A snapshot of an entity's children.
struct IMimeEntityCollection : IUnknown {
  static constexpr IID kId = sys::Guid("{B098C457-B274-498A-BB7C-B12CF713081C}");
  virtual HRESULT get_Length(LONG* pVal) = 0;
  virtual HRESULT get_Item(LONG index, IMimeEntity** pVal) = 0;
  virtual HRESULT get__NewEnum(IUnknown** ppout) = 0;
  virtual HRESULT Remove(LONG index) = 0;  // from the list and from the mail; S_FALSE when it had left the mail already
};

struct IMimeMessage : IUnknown {
  static constexpr IID kId = sys::Guid("{ABEFDB43-5A60-4FE4-948D-D1D058BA8392}");
  virtual HRESULT Load(IUnknown* pStream) = 0;
  virtual HRESULT Save(IUnknown* pStream, VARIANT_BOOL bStuffDot) = 0;
  virtual HRESULT AddAttachment(const char* ContentType, const char16_t* FileName, VARIANT_BOOL bInline,
                                IMimeEntity** ppEntity) = 0;
  virtual HRESULT get_MimeFormatted(VARIANT_BOOL* pVal) = 0;
  virtual HRESULT put_MimeFormatted(VARIANT_BOOL newVal) = 0;
};

extern "C" {
// A library context is an id that fits into 32 bits. Large bodies go to the temporary folder.
PLATFORM_API HRESULT InitA(const char* temporary_folder, DWORD* context);
PLATFORM_API HRESULT InitW(const char16_t* temporary_folder, DWORD* context);
PLATFORM_API HRESULT Uninit(DWORD context);
PLATFORM_API HRESULT CreateMimeMessage(DWORD context, IMimeMessage** message);
}
