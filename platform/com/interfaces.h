// The interfaces of the old platform that several components share. All others are declared by their owners.
#pragma once

#include <algorithm>
#include <iterator>

#include "platform/com/unknown.h"
#include "platform/com/variant.h"
#include "platform/text/date.h"
#include "platform/text/types.h"

// The root of all message property names; a path such as "/cdo/mtasmtpenvelope/sender" follows.
constexpr char16_t PropertyNamespace[] = u"http://schemas.quillon/mail";

// A whole name, for IPropertyBag and its like: constexpr PropertyName kSender = u"/cdo/mtasmtpenvelope/sender";
template <size_t PathSize>
struct PropertyName {
  // Room for the root without its terminator and the path with its own: 27 + 28 = 55 units for
  // "/cdo/mtasmtpenvelope/sender".
  char16_t text[std::size(PropertyNamespace) - 1 + PathSize] = {};

  // Not explicit, so that a constant can be initialised from a literal with `=`; the reference to
  // an array lets PathSize be deduced.
  constexpr PropertyName(const char16_t (&path)[PathSize]) {
    char16_t* const end = std::copy(PropertyNamespace, std::end(PropertyNamespace) - 1, text);
    // The path's range includes its terminating zero, which closes the whole name.
    std::copy(path, std::end(path), end);
  }
  // Points into this object, so the pointer is good only as long as the PropertyName lives.
  constexpr operator const char16_t*() const { return text; }
};

constexpr DWORD STREAM_SEEK_SET = 0;
constexpr DWORD STREAM_SEEK_CUR = 1;
constexpr DWORD STREAM_SEEK_END = 2;
constexpr DWORD STATFLAG_DEFAULT = 0;
// Tells Stat to leave out pwcsName, so that there is no name to free.
constexpr DWORD STATFLAG_NONAME = 1;
constexpr DWORD STGTY_STREAM = 2;

struct STATSTG {
  char16_t* pwcsName;  // CoTaskMemFree it; null without a name
  DWORD type;
  ULONGLONG cbSize;
  text::FileTime mtime;
  text::FileTime ctime;
  text::FileTime atime;
  DWORD grfMode;
};

// Callers reach the methods of an interface by their place in the virtual table, so the order of
// declarations and the base must not change.
struct ISequentialStream : IUnknown {
  static constexpr IID kId = sys::Guid("{0C733A30-2A1C-11CE-ADE5-00AA0044773D}");
  // Brings less than was asked for only at the end, and is S_OK then too.
  virtual HRESULT Read(void* data, ULONG size, ULONG* read) = 0;
  virtual HRESULT Write(const void* data, ULONG size, ULONG* written) = 0;
};

struct IStream : ISequentialStream {
  // Without an id of its own the name would resolve to the inherited one, and a query for IStream
  // would ask for ISequentialStream. The same holds for the other derived interfaces.
  static constexpr IID kId = sys::Guid("{0000000C-0000-0000-C000-000000000046}");
  // The distance is signed because it may lead backwards from the current position or the end.
  virtual HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) = 0;
  virtual HRESULT SetSize(ULONGLONG size) = 0;
  // Starts at the current positions of both streams. Bytes read and written are counted apart,
  // since the two can differ when a write fails.
  virtual HRESULT CopyTo(IStream* to, ULONGLONG size, ULONGLONG* read, ULONGLONG* written) = 0;
  virtual HRESULT Commit(DWORD flags) = 0;
  virtual HRESULT Revert() = 0;
  virtual HRESULT LockRegion(ULONGLONG offset, ULONGLONG size, DWORD type) = 0;
  virtual HRESULT UnlockRegion(ULONGLONG offset, ULONGLONG size, DWORD type) = 0;
  virtual HRESULT Stat(STATSTG* status, DWORD flags) = 0;
  virtual HRESULT Clone(IStream** stream) = 0;
};

// For f(1, 2, 3) cArgs is 3, rgvarg[0] holds the 3 and rgvarg[2] the 1: argument i, counted from
// 0, stands at cArgs - 1 - i.
struct DISPPARAMS {
  VARIANT* rgvarg;  // the last argument first
  LONG* rgdispidNamedArgs;
  UINT cArgs;
  // These are included in cArgs and come first in rgvarg, in the order of rgdispidNamedArgs.
  UINT cNamedArgs;
};

struct IDispatch : IUnknown {
  static constexpr IID kId = sys::Guid("{00020400-0000-0000-C000-000000000046}");
  virtual HRESULT GetTypeInfoCount(UINT* count) = 0;
  virtual HRESULT GetTypeInfo(UINT index, DWORD locale, IUnknown** info) = 0;
  // The first half of a call by name: the ids it fills in are what Invoke takes.
  virtual HRESULT GetIDsOfNames(const IID& reserved, char16_t** names, UINT count, DWORD locale, LONG* ids) = 0;
  virtual HRESULT Invoke(LONG id, const IID& reserved, DWORD locale, WORD flags, DISPPARAMS* arguments, VARIANT* result,
                         void* exception, UINT* argument_error) = 0;
};

struct IErrorLog : IUnknown {
  static constexpr IID kId = sys::Guid("{3127CA40-446E-11CE-8135-00AA004BB851}");
  virtual HRESULT AddError(const char16_t* property, void* exception) = 0;
};

struct IPropertyBag : IUnknown {
  static constexpr IID kId = sys::Guid("{55272A00-42CB-11CE-8135-00AA004BB851}");
  // The type set in `value` beforehand says what the caller wants, so it has to be initialised
  // before the call.
  virtual HRESULT Read(const char16_t* name, VARIANT* value, IErrorLog* errors) = 0;
  virtual HRESULT Write(const char16_t* name, VARIANT* value) = 0;
};

struct IPersist : IUnknown {
  static constexpr IID kId = sys::Guid("{0000010C-0000-0000-C000-000000000046}");
  virtual HRESULT GetClassID(CLSID* id) = 0;
};

struct IPersistStream : IPersist {
  static constexpr IID kId = sys::Guid("{00000109-0000-0000-C000-000000000046}");
  virtual HRESULT IsDirty() = 0;
  virtual HRESULT Load(IStream* stream) = 0;
  virtual HRESULT Save(IStream* stream, BOOL clear_dirty) = 0;
  virtual HRESULT GetSizeMax(ULONGLONG* size) = 0;
};

// Repeats the methods of IPersistStream without deriving from it, so a pointer to one doesn't
// convert to the other, and an object that offers both must answer to both ids.
struct IPersistStreamInit : IPersist {
  static constexpr IID kId = sys::Guid("{7FD52380-4E07-101B-AE2D-08002B2EC713}");
  virtual HRESULT IsDirty() = 0;
  virtual HRESULT Load(IStream* stream) = 0;
  virtual HRESULT Save(IStream* stream, BOOL clear_dirty) = 0;
  virtual HRESULT GetSizeMax(ULONGLONG* size) = 0;
  // Used in place of Load when there is no saved state to start from.
  virtual HRESULT InitNew() = 0;
};

struct IEnumVARIANT : IUnknown {
  static constexpr IID kId = sys::Guid("{00020404-0000-0000-C000-000000000046}");
  // S_FALSE says that fewer than `count` came; `fetched` then tells how many values are filled and
  // have to be cleared.
  virtual HRESULT Next(ULONG count, VARIANT* values, ULONG* fetched) = 0;
  virtual HRESULT Skip(ULONG count) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumVARIANT** copy) = 0;
};

struct ISupportErrorInfo : IUnknown {
  static constexpr IID kId = sys::Guid("{DF0B3D60-548F-101B-8E65-08002B2BD119}");
  virtual HRESULT InterfaceSupportsErrorInfo(const IID& id) = 0;
};

struct IClassFactory : IUnknown {
  static constexpr IID kId = sys::Guid("{00000001-0000-0000-C000-000000000046}");
  // The interface comes with a reference that the caller must release. A non-null `outer` asks for
  // aggregation.
  virtual HRESULT CreateInstance(IUnknown* outer, const IID& id, void** object) = 0;
  virtual HRESULT LockServer(BOOL lock) = 0;
};

namespace com {

// IDispatch for a dual interface without type information: calls go through the interface itself, by name they fail.
template <class Interface>
struct Dual : Interface {
  // Zero agrees with GetTypeInfo, which has nothing to give for any index.
  HRESULT GetTypeInfoCount(UINT* count) override { return count ? (*count = 0, S_OK) : E_POINTER; }
  HRESULT GetTypeInfo(UINT, DWORD, IUnknown**) override { return E_NOTIMPL; }
  HRESULT GetIDsOfNames(const IID&, char16_t**, UINT, DWORD, LONG*) override { return E_NOTIMPL; }
  // Fails for every id and writes neither `result` nor `argument_error`, so a caller must not read
  // them.
  HRESULT Invoke(LONG, const IID&, DWORD, WORD, DISPPARAMS*, VARIANT*, void*, UINT*) override { return E_NOTIMPL; }
};

}  // namespace com
