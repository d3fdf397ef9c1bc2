// A mail in a training folder, as the handlers see it on either road.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "mime/mimeobj/library.h"

namespace training {

// Decoded. A field that is absent is empty.
struct MailFields {
  std::optional<std::u16string> from;  // nothing when the header could not be had
  std::u16string to;
  std::u16string cc;
  std::u16string subject;
  bool is_report = false;  // on the delivery of another mail, or the like
};

// Raises a _com_error.
MailFields ReadFields(const MimeLibrary& mime, std::string_view header);

struct Mail {
  MailFields fields;
  // The whole mail, at its start. Where it cannot be had, this logs why under the handler's name, leaves the stream
  // empty and gives the handler's result.
  std::function<HRESULT(const std::string& handler, com::Ptr<IStream>* content)> open_content;
};

}  // namespace training
