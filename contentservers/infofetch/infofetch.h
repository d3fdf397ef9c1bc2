// The information retriever: where the message being processed came from, by its Received lines. It is created by its
// class id or as "infofetch.InfoRetriever", and one caller at a time uses it.
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_InfoRetriever = sys::Guid("{C64DBCB6-6549-46FE-AD93-87B7A055DEE8}");

namespace infofetch {

// In the bags that the retriever is given.
constexpr PropertyName kDbConnection = u"/contentsecurity/infofetcher/config/dbconnection";  // VT_DISPATCH, config.mdb
constexpr PropertyName kStreamType = u"/contentsecurity/infofetcher/streams/streamtype";
constexpr LONG kAdoStream = 1;  // any other type means an IStream
// The address from which this installation got the message, where it came over a connection. Of who had connected to
// a server in front only own servers are believed.
constexpr PropertyName kClient = u"/contentsecurity/infofetcher/streams/client";  // VT_BSTR

// What GetProp answers. Without an answer its result is not S_OK. In lists the newest comes first, and each line ends
// with CR LF, each address with ";".
constexpr PropertyName kGetReceivedLines = u"/contentsecurity/infofetcher/operations/getreceivedlines";
constexpr PropertyName kGetAllIps = u"/contentsecurity/infofetcher/operations/getallips";
constexpr PropertyName kGetConnectingIp = u"/contentsecurity/infofetcher/operations/getconnectingip";
constexpr PropertyName kPerimeterMachine = u"/contentsecurity/infofetcher/info/perimetermachine";  // VT_UI4, 1 or 0

}  // namespace infofetch

// LoadMessage also takes another retriever, with the message that this has and what it has read of it.
struct IInfoRetriever : IUnknown {
  static constexpr IID kId = sys::Guid("{5234B819-A8B7-4224-A905-CB3823C66BE6}");
  virtual HRESULT Init(IPropertyBag* bag) = 0;
  virtual HRESULT UnInit(IPropertyBag* bag) = 0;
  virtual HRESULT LoadMessage(IUnknown* source, IPropertyBag* bag) = 0;
  virtual HRESULT UnLoadMessage() = 0;
  virtual HRESULT RefreshContext(IPropertyBag* bag) = 0;  // reads the configuration again
  virtual HRESULT GetProp(const char16_t* name, VARIANT* value) = 0;
};
