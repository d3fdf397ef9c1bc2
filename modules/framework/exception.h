// What the parts of a content module throw. The module's exports catch it and log where it came from.
#pragma once

#include <exception>
#include <string>

#include "platform/text/types.h"

namespace framework {

class Exception : public std::exception {
 public:
  // `function` is the name that the log shows, such as "CMessageWrapper::SmtpSender".
  Exception(std::u16string text, const char16_t* function, int line = __builtin_LINE())
      : text_(std::move(text)), function_(function), line_(line) {}

  const std::u16string& text() const { return text_; }
  const std::u16string& function() const { return function_; }
  int line() const { return line_; }
  virtual std::string GetDescription() const;

 private:
  std::u16string text_;
  std::u16string function_;
  int line_;
};

class HResultException : public Exception {
 public:
  // Without a text of its own it has the system's text for the code.
  HResultException(HRESULT code, const char16_t* function, int line = __builtin_LINE());
  HResultException(std::u16string text, HRESULT code, const char16_t* function, int line = __builtin_LINE())
      : Exception(std::move(text), function, line), code_(code) {}

  HRESULT code() const { return code_; }
  std::string GetDescription() const override;

 private:
  HRESULT code_;
};

}  // namespace framework
