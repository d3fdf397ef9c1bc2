/*
 * Asks the info retriever from the property bag first, and falls back to the connection property
 * of the same bag.
 */
#include "modules/framework/connecting_ip.h"

#include "contentservers/infofetch/infofetch.h"
#include "modules/framework/exception.h"
#include "mta/properties.h"
#include "platform/com/error.h"

namespace framework {

std::u16string ExtractConnectingIPW(IPropertyBag* bag) {
  constexpr char16_t kFunction[] = u"ExtractConnectingIPW";
  com::Variant retriever, address;
  HRESULT result = bag->Read(ORVEL_MTA_InfoRetriever, &retriever, nullptr);
  if (FAILED(result)) throw HResultException(u"Failed to get InfoRetriever", result, kFunction);
  // Only S_OK counts here: any other result, even a success code such as S_FALSE, leads on to the
  // connection's address.
  if (retriever.Object<IInfoRetriever>()->GetProp(infofetch::kGetConnectingIp, &address) == S_OK) return address.Text();

  result = bag->Read(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, address.Out(), nullptr);
  if (SUCCEEDED(result)) return address.Text();
  throw HResultException(u"Failed to get connecting IP address from 'Received' headers", result, kFunction);
}

}  // namespace framework
