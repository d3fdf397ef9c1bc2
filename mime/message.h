// A whole message: the root entity, and whether it is saved in MIME form or as plain text.
#pragma once

#include "mime/entity.h"

namespace mime {

class CMimeMessage final : public CMimeEntity {
 public:
  using CMimeEntity::CMimeEntity;

  // From the stream's current position; adds to what the message holds already.
  HRESULT Load(IStream* stream);
  // At the stream's current position. Adds a Date field when there is none. `dot_stuffing` doubles dots at line starts.
  HRESULT Save(IStream* stream, bool dot_stuffing);
  // Likewise, but all that nobody has changed keeps its bytes and its place. `loaded` is the stream that the message
  // came from; only the first call reads it. A message that did not come from one stream is saved as by Save.
  HRESULT SaveChanges(IStream* loaded, IStream* stream);

  bool GetMimeFormatted() const { return mime_formatted_; }
  void SetMimeFormatted(bool mime_formatted);  // adds or removes the MIME-Version field

  DWORD GetDoubts() const { return doubts_; }  // that arose when it was loaded: bits of Doubt

 private:
  void AddDateIfMissing();

  bool has_one_origin_ = false;
  com::Ptr<IStream> original_;  // a copy of the stream that it came from
  bool mime_formatted_ = true;
  // The loaded header had no MIME-Version, yet its structure or encoding was followed: the plain form would destroy it.
  bool needs_mime_form_ = false;
  DWORD doubts_ = 0;
};

}  // namespace mime
