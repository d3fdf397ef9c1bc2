// Tries a connection string before the console stores it.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace console {

// It may take as long as a server takes to answer: call it behind ui::Loop::Await.
class CDatabaseHelper {
 public:
  bool TestConnection(std::u16string_view connection_string);
  void SetError(LONG code, std::u16string_view text);

  // Of the last test: the provider's own number where it has one, such as ado::kNativeMissingFile, else a result code.
  LONG m_errorCode = 0;
  std::u16string m_errorText;
};

}  // namespace console
