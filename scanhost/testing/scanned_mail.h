// What the scan host's tests share: a mail with its properties, as callers hand them over.
#pragma once

#include <string>
#include <vector>

#include "msgobjects/valuebag/testing/filled_bag.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "scanhost/scanhost.h"

namespace scanhost_testing {

using valuebag_testing::Bag;
using valuebag_testing::Properties;

// The cast to LONG makes the value a VT_I4, the type that CONTEXT_SOURCEID is declared with.
inline com::Ptr<IPropertyBag> Source(DWORD id) {
  return Bag({{CONTEXT_SOURCEID, com::Variant(LONG(id))}});
}

// A mail on its way through one scan.
struct ScannedMail {
  explicit ScannedMail(const std::string& text, const std::u16string& sender = u"ann@example.com",
                       const std::u16string& recipients = u"[SMTP:bob@localhost];")
      : ScannedMail(text,
                    {{CSEC_PROP_SENDER_EMAIL, com::Variant(sender)}, {CSEC_PROP_ADDR_TO, com::Variant(recipients)}}) {}
  // The members are initialized before this body runs, so the stream that Save writes to is
  // already there.
  ScannedMail(const std::string& text, const Properties& given) : mail(com::NewMemoryStream(text)) {
    com::Check(Bag(given).As<IPersistStream>()->Save(properties.get(), false));
  }

  // The same streams are passed each time: a second call works on the mail and properties that the
  // first one left.
  HRESULT Scan(const com::Ptr<IScanEngine>& engine, DWORD source) {
    return engine->Scan(properties.get(), mail.get(), source, &flags);
  }
  std::string Text() const { return ContentOf(mail); }
  std::string SavedProperties() const { return ContentOf(properties); }
  // Loads the saved properties into an empty bag. The seek is needed because saving leaves the
  // stream at its end. The result of Read is not checked, so a property that is missing comes back
  // as an empty variant.
  com::Variant Property(const char16_t* name) const {
    com::Ptr<IPropertyBag> bag = Bag({});
    com::Check(properties->Seek(0, STREAM_SEEK_SET, nullptr));
    com::Check(bag.As<IPersistStream>()->Load(properties.get()));
    com::Variant value;
    bag->Read(name, &value, nullptr);
    return value;
  }

  static std::string ContentOf(const com::Ptr<IStream>& stream) {
    std::string content;
    com::Check(com::ReadAll(stream.get(), &content));
    return content;
  }

  com::Ptr<IStream> mail;
  com::Ptr<IStream> properties = com::NewMemoryStream();
  // Starts with every ScanFlag bit set, so a scan that never wrote its flags cannot pass for one
  // without a verdict, which gives 0.
  DWORD flags = 0xFFFF;
};

}  // namespace scanhost_testing
