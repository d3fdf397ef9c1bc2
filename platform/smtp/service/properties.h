// Values under 32-bit ids, as a mail and each of its recipients have them.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "platform/com/interfaces.h"
#include "platform/smtp/message.h"

namespace smtp {

// Result codes are those of the message object.
class Properties {
 public:
  using Values = std::map<DWORD, std::string>;  // texts with their closing zero

  void Put(DWORD id, std::string_view value) { values_[id] = value; }
  void PutText(DWORD id, std::string_view text) { values_[id].assign(text).append(1, '\0'); }
  void PutText(DWORD id, std::u16string_view text);
  void PutNumber(DWORD id, DWORD value);

  HRESULT Get(DWORD id, DWORD size, DWORD* length, void* value) const;
  // Only what ends as a text of these letters does.
  template <class Char>
  HRESULT GetText(DWORD id, DWORD length, Char* text) const;
  HRESULT GetNumber(DWORD id, DWORD* value) const;

  // The text, or "" without one.
  std::string Text(DWORD id) const;

  const Values& values() const { return values_; }

 private:
  Values values_;
};

}  // namespace smtp
