// A context of the MIME library for whoever composes a mail. It has to outlive its messages. Raises _com_errors.
#pragma once

#include "mime/mimeobj/mimeobj.h"
#include "platform/com/error.h"
#include "platform/system/installation.h"

class MimeLibrary {
 public:
  MimeLibrary() { com::Check(InitA(sys::TempFolder().c_str(), &context_)); }
  ~MimeLibrary() { Uninit(context_); }
  MimeLibrary(const MimeLibrary&) = delete;
  MimeLibrary& operator=(const MimeLibrary&) = delete;

  com::Ptr<IMimeMessage> NewMessage() const {
    com::Ptr<IMimeMessage> message;
    com::Check(CreateMimeMessage(context_, message.Out()));
    return message;
  }

 private:
  DWORD context_ = 0;
};
