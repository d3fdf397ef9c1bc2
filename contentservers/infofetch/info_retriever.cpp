/*
 * Answers named questions about one loaded message: its Received lines, the addresses in them and
 * the address that connected. GetProp picks a handler, and a handler calls an extraction step that
 * first runs the step before it: stream to lines, lines to addresses, addresses to the connecting
 * one. What a step finds stays in message_, so later questions need no second read, and unloading
 * clears it all at once. These questions need a loaded message, whereas the one about the
 * perimeter machine needs the configuration alone. The steps set is_lacking_ on the way, and
 * GetProp reads it at the end to choose how the result is logged.
 */
#include "contentservers/infofetch/info_retriever.h"

#include "contentservers/infofetch/received_lines.h"
#include "contentservers/infofetch/sending_ip.h"
#include "outside/rillset/rillset.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/system/error.h"
#include "platform/text/convert.h"

namespace infofetch {
namespace {

// A bag without the value gives no connection. Reading the configuration fails then, and the log tells.
HRESULT ReadConnection(IPropertyBag* bag, com::Ptr<_Connection>* connection) {
  com::Variant value;
  if (bag) bag->Read(kDbConnection, &value, nullptr);
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return S_OK;
  if (value.vt != VT_DISPATCH && value.vt != VT_UNKNOWN) return DISP_E_TYPEMISMATCH;
  // Both accepted types can be read through punkVal, since IDispatch derives from IUnknown and the
  // pointers share the union.
  if (!value.punkVal) return S_OK;
  const HRESULT result = value.punkVal->QueryInterface(_Connection::kId, connection->OutVoid());
  // An object that is no connection counts as none given, while another failure of the query goes
  // back to the caller.
  return result == E_NOINTERFACE ? S_OK : result;
}

// Headers are ASCII with few exceptions, and may be large: such a text is copied once only.
void PutText(std::string_view text, VARIANT* value) {
  // Without the cast a signed char such as 0xE9 would be negative and pass for ASCII.
  const bool is_ascii = std::all_of(text.begin(), text.end(), [](char c) { return BYTE(c) < 0x80; });
  // With a null source the string is allocated with its length and terminator but without content.
  // The copy below fills it, one UTF-16 unit for each byte.
  BSTR result = is_ascii ? SysAllocStringLen(nullptr, UINT(text.size())) : com::NewBstr(text::FromAnsi(text));
  if (!result) throw std::bad_alloc();
  if (is_ascii) std::copy(text.begin(), text.end(), result);
  // The string now belongs to the caller. Whatever the variant held before is overwritten, not
  // released.
  value->bstrVal = result;
  value->vt = VT_BSTR;
}

}  // namespace

// Members are initialised in the order of their declaration, so shared_ is there before log_ and
// perimeter_, which both refer into it.
CInfoRetriever::CInfoRetriever() : shared_(TheShared()), log_(shared_->log), perimeter_(*shared_) {}

HRESULT CInfoRetriever::Init(IPropertyBag* bag) {
  log_.Info(">> Init");
  const HRESULT result = RefreshContext(bag);
  log_.Info("<< Init [0x%X]", result);
  return result;
}

// The message and the configuration stay as they are, and questions are still answered afterwards.
HRESULT CInfoRetriever::UnInit(IPropertyBag*) {
  log_.Info(">> UnInit");
  log_.Info("<< UnInit [0x%X]", S_OK);
  return S_OK;
}

HRESULT CInfoRetriever::RefreshContext(IPropertyBag* bag) {
  return com::Guard([&] {
    com::Ptr<_Connection> connection;
    const HRESULT result = ReadConnection(bag, &connection);
    if (SUCCEEDED(result)) return perimeter_.Refresh(connection);
    // perimeter_ has not been touched on this path, so the earlier configuration goes on to count.
    log_.Error("The database connection cannot be used: %S [0x%X]", sys::ErrorText(result), result);
    return result;
  });
}

HRESULT CInfoRetriever::LoadMessage(IUnknown* source, IPropertyBag* bag) {
  log_.Info(">> LoadMessage");
  // The steps take a filled field for an answer, so what was found for the earlier message has to
  // go before the new one comes in.
  if (message_.stream) {
    log_.Warning("Load message while other message is loaded. Now Unloading");
    UnLoadMessage();
  }
  const HRESULT result = com::Guard([&] {
    const HRESULT loaded = source ? LoadSource(source, bag) : E_POINTER;
    com::Variant client;
    // This comes after the source is loaded, so that a client in the bag replaces one taken over
    // from another retriever. Without one in the bag the latter stays.
    if (bag && bag->Read(kClient, &client, nullptr) == S_OK) message_.client = text::ToUtf8(client.Text());
    return loaded;
  });
  log_.Result("<< LoadMessage [0x%X]", result);
  return result;
}

HRESULT CInfoRetriever::LoadSource(IUnknown* source, IPropertyBag* bag) {
  if (com::Ptr<CInfoRetriever> other; SUCCEEDED(source->QueryInterface(CInfoRetriever::kId, other.OutVoid()))) {
    // The message is moved, not shared: the other retriever is left without stream and answers, as
    // after unloading.
    message_ = std::exchange(other->message_, {});
    return S_OK;
  }
  if (IsAdoStream(bag)) return LoadAdoStream(source);
  log_.Info("Input stream is IStream");
  return source->QueryInterface(IStream::kId, message_.stream.OutVoid());
}

bool CInfoRetriever::IsAdoStream(IPropertyBag* bag) {
  com::Variant type;
  if (!bag || bag->Read(kStreamType, &type, nullptr) != S_OK) {
    log_.Warning("No Stream type specified. Using default type: IStream");
    return false;
  }
  // Types as wide as lVal share its bytes in the union. Of a narrower one the remaining bytes
  // would mean nothing.
  return com::SizeOfType(type.vt) == sizeof type.lVal && type.lVal == kAdoStream;
}

HRESULT CInfoRetriever::LoadAdoStream(IUnknown* source) {
  log_.Info("Input stream is ADO Stream");
  HRESULT result;
  const com::Ptr<IStreamOnAdo> copy = com::Create<IStreamOnAdo>(CLSID_StreamOnAdo, &result);
  // When no object could be created, result still holds the reason for that, so the one check
  // below covers both failures.
  if (copy) result = copy->Load(source, kLoadAdoStream);
  // The loaded object is not closed here, because message_.stream is another reference to it and
  // is read later.
  if (SUCCEEDED(result)) return copy->QueryInterface(IStream::kId, message_.stream.OutVoid());
  log_.Error("Error processing input stream: %S", sys::ErrorText(result));
  log_.Error("This may be due to incorrect stream format supplied in PropertyBag");
  if (copy) copy->Close();
  return result;
}

HRESULT CInfoRetriever::UnLoadMessage() {
  log_.Info(">> UnLoadMessage");
  message_ = {};
  log_.Info("<< UnLoadMessage [0x%X]", S_OK);
  return S_OK;
}

HRESULT CInfoRetriever::GetProp(const char16_t* name, VARIANT* value) {
  log_.Info(">> GetProp");
  // The flag may be left over from the question before, and not every path sets it.
  is_lacking_ = false;
  const HRESULT result = com::Guard([&] { return value ? Answer(text::View(name), value) : E_POINTER; });
  // Failures are negative, so this line tells only of success codes such as S_FALSE.
  if (result > S_OK) log_.Info("Property could not be retreived");
  constexpr char kLeaving[] = "<< GetProp [0x%X]";
  // A failure that only means that the message lacks the thing is logged as plain information.
  is_lacking_ ? log_.Info(kLeaving, result) : log_.Result(kLeaving, result);
  return result;
}

HRESULT CInfoRetriever::Answer(std::u16string_view name, VARIANT* value) {
  static constexpr struct {
    const char16_t* name;
    const char* line;
    HRESULT (CInfoRetriever::*answer)(VARIANT*);
  } kQuestions[] = {
      {kGetReceivedLines, "Get property: Received lines", &CInfoRetriever::GetReceivedLines},
      {kGetAllIps, "Get property: IPs from received lines", &CInfoRetriever::GetAllIPs},
      {kGetConnectingIp, "Get Property: Connecting IP", &CInfoRetriever::GetConnectingIP},
      {kPerimeterMachine, "Get Property: Is Perimeter Machine", &CInfoRetriever::GetPerimeterMachine},
  };
  for (const auto& question : kQuestions) {
    // The comparison is exact, with upper and lower case told apart.
    if (name != question.name) continue;
    log_.Info(question.line);
    return (this->*question.answer)(value);
  }
  return E_FAIL;
}

HRESULT CInfoRetriever::GetReceivedLines(VARIANT* value) {
  if (!message_.stream) return E_POINTER;
  const HRESULT result = ExtractReceivedLines();
  // The caller gets this one code whatever made the read fail.
  if (FAILED(result)) return E_INVALIDARG;
  VariantInit(value);
  is_lacking_ = message_.received_lines.empty();
  // The code is the same as without a message; is_lacking_ makes the difference for the log.
  if (is_lacking_) return E_POINTER;
  PutText(message_.received_lines, value);
  return result;
}

HRESULT CInfoRetriever::GetAllIPs(VARIANT* value) {
  if (!message_.stream) return E_POINTER;
  if (FAILED(ExtractIPs())) return E_INVALIDARG;
  VariantInit(value);
  std::string addresses;
  for (const std::string& address : message_.servers) {
    if (!address.empty()) addresses.append(address).append(";");
  }
  PutText(addresses, value);
  return S_OK;
}

HRESULT CInfoRetriever::GetConnectingIP(VARIANT* value) {
  if (!message_.stream) return E_POINTER;
  const HRESULT result = FindConnectingIP();
  if (result != S_OK) return result;
  VariantInit(value);
  PutText(message_.connecting_ip, value);
  log_.Info("Match Found: %s", message_.connecting_ip);
  return S_OK;
}

HRESULT CInfoRetriever::GetPerimeterMachine(VARIANT* value) {
  VariantInit(value);
  value->vt = VT_UI4;
  value->ulVal = perimeter_.IsThisMachine();
  return S_OK;
}

HRESULT CInfoRetriever::ExtractReceivedLines() {
  if (!message_.received_lines.empty()) {
    log_.Info("Received lines already available");
    return S_OK;
  }
  // A failed read leaves the lines empty, so the next question reads the stream again from its
  // start.
  const HRESULT result = ReadReceivedLines(message_.stream.get(), &message_.received_lines);
  for (std::string_view lines = message_.received_lines; !lines.empty();) {
    log_.Info("Received Header: %s", TakeReceivedLine(&lines));
  }
  return result;
}

// S_OK when there is an address.
HRESULT CInfoRetriever::ExtractIPs() {
  if (!message_.servers.empty()) {
    log_.Info("IPs from received lines already available");
    return S_OK;
  }
  if (message_.received_lines.empty() && FAILED(ExtractReceivedLines())) {
    log_.Error("Failed to extract received lines");
    return E_FAIL;
  }
  std::vector<std::string> servers;
  for (std::string_view lines = message_.received_lines; !lines.empty();) {
    if (auto address = FindSendingIP(TakeReceivedLine(&lines), log_)) servers.push_back(std::move(*address));
  }
  // This is also true of an empty list. So servers is stored only with at least one known address,
  // and Perimeter::FindConnectingIP can rely on a first element.
  is_lacking_ = std::all_of(servers.begin(), servers.end(), [](const auto& ip) { return ip.empty(); });
  if (is_lacking_) return E_FAIL;
  message_.servers = std::move(servers);
  return S_OK;
}

HRESULT CInfoRetriever::FindConnectingIP() {
  if (!message_.connecting_ip.empty()) {
    log_.Info("Connecting IP already available");
    return S_OK;
  }
  const HRESULT result = message_.servers.empty() ? ExtractIPs() : S_OK;
  if (FAILED(result)) {
    constexpr char kFailed[] = "Failed to extract received lines";
    is_lacking_ ? log_.Info(kFailed) : log_.Error(kFailed);
    return result;
  }
  message_.connecting_ip = perimeter_.FindConnectingIP(message_.servers, message_.client);
  // Nothing found is not remembered, so the next question searches again with the configuration of
  // that time. An address once found stays until the message is unloaded, even after
  // RefreshContext.
  if (message_.connecting_ip.empty()) return S_FALSE;
  log_.Info("IP: %s", message_.connecting_ip);
  return S_OK;
}

}  // namespace infofetch
