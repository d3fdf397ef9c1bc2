// The message that a module works on: its envelope, as the engine's properties give it, and the mail itself. What was
// read is kept until another message comes. One thread at a time uses it.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "mime/mimeobj/mimeobj.h"
#include "platform/text/address.h"

namespace framework {

class CMessageWrapper {
 public:
  void SetMimeMessage(IUnknown* message);
  void SetPropertyBag(IPropertyBag* bag);
  void Clear();
  IPropertyBag* bag() const { return envelope_.bag.get(); }

  // The envelope. Without a bag there are no recipients, and the others are null. Failures are exceptions.
  const std::vector<text::Address>& SmtpRecipients();  // nobody for one that is no address
  const text::Address* SmtpSender();                   // nobody for a bounce
  const std::u16string* HeloDomain();                  // "" when it isn't known
  const std::u16string* ConnectingIP();                // see ExtractConnectingIPW

  // The mail, as IMimeEntity or IMimeMessage; empty when there is none.
  template <class Interface = IMimeEntity>
  com::Ptr<Interface> MimeMessage() const {
    return com::Ptr<Interface>::Adopt(static_cast<Interface*>(QueryMessage(Interface::kId)));
  }
  // The first field of that name: empty when there is none, null without a mail.
  const text::Address* MimeFrom();
  const std::u16string* Subject();
  // The addresses of the first To, Cc and Bcc field, each once.
  std::vector<text::Address> MimeRecipients();

  // Whether the mail reports on the delivery of another one. Without a mail that is a COM error.
  bool IsDeliveryStatusReport() const;
  // The mail that such a report returns; empty when it has none.
  com::Ptr<IMimeEntity> EmbeddedMessage() const;

  // The texts that people see, and their other forms behind them; see mta/shown_texts.h. Pages are those in HTML.
  using Parts = std::vector<com::Ptr<IMimeEntity>>;
  const Parts& texts() { return FindBodies().texts; }
  const Parts& pages() { return FindBodies().pages; }

 private:
  struct Bodies {
    Parts texts;
    Parts pages;
  };
  struct Mail {
    com::Ptr<IUnknown> message;
    std::optional<text::Address> from;
    std::optional<std::u16string> subject;
    std::optional<std::set<text::Address>> recipients;
    std::optional<Bodies> bodies;
  };
  struct Envelope {
    com::Ptr<IPropertyBag> bag;
    std::optional<text::Address> sender;
    std::optional<std::u16string> helo_domain;
    std::optional<std::u16string> connecting_ip;
    std::optional<std::vector<text::Address>> recipients;
  };

  void* QueryMessage(const IID& id) const;
  const Bodies& FindBodies();
  void ParseMimeAddresses();

  Mail mail_;
  Envelope envelope_;
};

// The message of an engine's bag. Without a mail that is a COM error.
CMessageWrapper MessageIn(IPropertyBag* bag);

}  // namespace framework
