// The converter object: the way of a mail through the stages, each of which stands in a file of its own.
#pragma once

#include <mutex>

#include "msgobjects/tnefconv/building.h"
#include "msgobjects/tnefconv/settings.h"
#include "msgobjects/tnefconv/unpacking.h"

namespace tnefconv {

class CTnefconvImpl {
 public:
  CTnefconvImpl();
  ~CTnefconvImpl();

  HRESULT SetMode(TCVMODE mode);
  HRESULT Convert(IStream* source, IStream* target);
  HRESULT HasTnef(IStream* source) const;
  HRESULT GetPackitem(IStream* source, IPackedFile** root);
  HRESULT GetMime(IPackedFile* root, IStream* target);

 private:
  void LoadTnefDecoder();
  void LoadTextConverters();
  void CheckLoaded() const;
  void Archive(const char* kind, IStream& stream, const std::string& file) const;  // when the archive is on

  std::mutex in_use_;  // for a whole conversion: the plug-in serves one thread at a time
  HRESULT load_status_ = S_OK;
  std::string host_;  // the program that uses the converter, for the log
  Settings settings_;
  com::Ptr<IUnpackingPlugin> decoder_;
  MimeBuilder builder_;
};

}  // namespace tnefconv
