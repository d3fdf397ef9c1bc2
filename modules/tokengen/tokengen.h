// The token generator: turns a mail into the text that the Bayesian filter learns from and judges. That is a few tokens
// for the mail's shape, the subject, and the mail's texts, in UTF-8:
//
//   bt5$9 bt5$9$1 bt5$9$1.pdf btA.pdf btB.pdf6 Our offer for you today Dear customer, ...
//
// outside/spamcore/mail_text.h tells how links and hidden texts stand in it. A kApart parts the first text,
// the others that people see, and those that only some programs show, such as the texts of files. Each is judged by
// itself.
//
// An object serves one thread at a time; between Init and UnInit any number may hand it an IMimeMessage.
#pragma once

#include <optional>
#include <string>

#include "platform/com/interfaces.h"

struct Worksheet;

// In which form a mail is handed over.
enum class StreamOption : DWORD {
  kStream = 0,       // an IStream with the whole mail
  kAdoStream = 1,    // a _Stream with the whole mail
  kMimeMessage = 2,  // an IMimeMessage
};

class PLATFORM_API CTokengen {
 public:
  CTokengen() = default;
  ~CTokengen();
  CTokengen(const CTokengen&) = delete;
  CTokengen& operator=(const CTokengen&) = delete;

  HRESULT Init();
  HRESULT UnInit();

  // The length counts the final zero. A mail without a text body gives S_OK, null and 0. An object of another kind than
  // the option says gives E_FAIL; what fails while the mail is read raises a _com_error.
  // The worksheet is that of the message in the engine, if it is there.
  HRESULT Generate(IUnknown* message, char** tokens, ULONG* length, StreamOption option, bool includeBody,
                   Worksheet* sheet = nullptr);
  // The only way to free what Generate gave.
  HRESULT FreeBuffer(char* tokens, ULONG length);

 private:
  std::optional<DWORD> mime_context_;
  bool enable_bayesian_check_ = true;  // whether the text has the tokens for the shape
};
