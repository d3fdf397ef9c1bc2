// The information retriever. What it finds out about a message is kept until the message is unloaded.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "contentservers/infofetch/infofetch.h"
#include "contentservers/infofetch/perimeter.h"

namespace infofetch {

class CInfoRetriever final : public com::Object<IInfoRetriever> {
 public:
  // By which another one knows it.
  static constexpr IID kId = sys::Guid("{6D0C3B52-8E1F-4B7A-A2C4-57F09B1E3D68}");

  CInfoRetriever();

  HRESULT Init(IPropertyBag* bag) override;
  HRESULT UnInit(IPropertyBag* bag) override;
  HRESULT LoadMessage(IUnknown* source, IPropertyBag* bag) override;
  HRESULT UnLoadMessage() override;
  HRESULT RefreshContext(IPropertyBag* bag) override;
  HRESULT GetProp(const char16_t* name, VARIANT* value) override;

 private:
  struct Message {
    com::Ptr<IStream> stream;
    std::string received_lines;        // as ReadReceivedLines brings them
    std::vector<std::string> servers;  // the addresses in them; "" for one that is unknown
    std::string client;                // "" without a connection
    std::string connecting_ip;
  };

  void* FindOther(const IID& id) override { return id == kId ? this : nullptr; }
  HRESULT LoadSource(IUnknown* source, IPropertyBag* bag);
  bool IsAdoStream(IPropertyBag* bag);
  HRESULT LoadAdoStream(IUnknown* source);

  HRESULT Answer(std::u16string_view name, VARIANT* value);
  HRESULT GetReceivedLines(VARIANT* value);
  HRESULT GetAllIPs(VARIANT* value);
  HRESULT GetConnectingIP(VARIANT* value);
  HRESULT GetPerimeterMachine(VARIANT* value);

  // Each does nothing when its answer is there already.
  HRESULT ExtractReceivedLines();
  HRESULT ExtractIPs();
  HRESULT FindConnectingIP();

  const std::shared_ptr<Shared> shared_;
  const Log& log_;
  Perimeter perimeter_;
  Message message_;
  bool is_lacking_ = false;  // the message has nothing of what was last asked for, which is no error
};

}  // namespace infofetch
