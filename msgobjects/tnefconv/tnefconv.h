// The TNEF converter: a mail whose content is packed in Outlook's own format ("winmail.dat") becomes an ordinary MIME
// mail with the same header, the texts, the attachments and the messages inside it.
//
//   tnefconv::CTnefconv2 converter;
//   converter.SetMode(TCVMODE_EXCHANGE);
//   const HRESULT result = converter.Convert(mail.get(), converted.get());
//
// After a failure the original mail is what the caller goes on with. Building a converter loads settings and decoders;
// a failure then is the result of each conversion. Any number of threads may use one converter, in turn.
#pragma once

#include <memory>

#include "outside/packitem/packitem.h"

// How attachments are found to belong into the HTML body, and so where they stand in the mail.
enum TCVMODE : LONG {
  TCVMODE_IIS = 0,       // as Exchange 2003 and the SMTP service do: those with a content id
  TCVMODE_EXCHANGE = 1,  // as Exchange 2007 and 2010 do: hidden ones that are marked as referenced
};

namespace tnefconv {

class CTnefconvImpl;

class PLATFORM_API CTnefconv {
 public:
  CTnefconv();
  ~CTnefconv();
  CTnefconv(const CTnefconv&) = delete;
  CTnefconv& operator=(const CTnefconv&) = delete;

  // Reads `mail` from its start and writes from the start of `converted`, which should be empty. E_INVALIDARG for a
  // mail without a TNEF part, and then nothing is written.
  HRESULT Convert(IStream* mail, IStream* converted);
  // S_FALSE for a mail without a TNEF part, which needs no conversion. Reads it from its start.
  HRESULT HasTnef(IStream* mail);

 protected:
  const std::unique_ptr<CTnefconvImpl> converter_;
};

class PLATFORM_API CTnefconv2 : public CTnefconv {
 public:
  HRESULT SetMode(TCVMODE mode);  // TCVMODE_IIS unless set
};

}  // namespace tnefconv

// The two halves of a conversion, for callers that look at the unpacked items in between.
namespace tnef2packitem {

class PLATFORM_API CTnef2Packitem {
 public:
  CTnef2Packitem();
  ~CTnef2Packitem();
  CTnef2Packitem(const CTnef2Packitem&) = delete;
  CTnef2Packitem& operator=(const CTnef2Packitem&) = delete;

  // The root item also has the main fields of the mail's header. When unpacking fails, it holds what was unpacked.
  // Damage that a conversion refuses is passed over, as lenient mail programs do: their readers see what is behind it.
  HRESULT GetPackitem(IStream* mail, IPackedFile** root);
  // Writes at the stream's position.
  HRESULT GetMime(IPackedFile* root, IStream* mail);

 private:
  const std::unique_ptr<tnefconv::CTnefconvImpl> converter_;
};

}  // namespace tnef2packitem
