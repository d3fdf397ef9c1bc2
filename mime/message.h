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

  bool GetMimeFormatted() const { return mime_formatted_; }
  void SetMimeFormatted(bool mime_formatted);  // adds or removes the MIME-Version field

 private:
  void AddDateIfMissing();

  bool mime_formatted_ = true;
  // The loaded header had no MIME-Version, yet its structure or encoding was followed: the plain form would destroy it.
  bool needs_mime_form_ = false;
};

}  // namespace mime
