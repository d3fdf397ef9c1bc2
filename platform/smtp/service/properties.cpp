#include "platform/smtp/service/properties.h"

namespace smtp {

void Properties::PutText(DWORD id, std::u16string_view text) {
  std::u16string closed(text);
  closed += u'\0';
  Put(id, {reinterpret_cast<const char*>(closed.data()), closed.size() * sizeof(char16_t)});
}

void Properties::PutNumber(DWORD id, DWORD value) {
  Put(id, {reinterpret_cast<const char*>(&value), sizeof value});
}

HRESULT Properties::Get(DWORD id, DWORD size, DWORD* length, void* value) const {
  const auto found = values_.find(id);
  if (length) *length = found == values_.end() ? 0 : DWORD(found->second.size());
  if (found == values_.end()) return STG_E_UNKNOWN;
  const std::string& stored = found->second;
  if (stored.size() > size) return HRESULT_FROM_WIN32(ERROR_INSUFFICIENT_BUFFER);
  if (!value && !stored.empty()) return E_POINTER;
  std::copy(stored.begin(), stored.end(), static_cast<char*>(value));
  return S_OK;
}

template <class Char>
HRESULT Properties::GetText(DWORD id, DWORD length, Char* text) const {
  const auto found = values_.find(id);
  if (found == values_.end()) return STG_E_UNKNOWN;
  const std::string& stored = found->second;
  const bool is_text = stored.size() % sizeof(Char) == 0 && stored.ends_with(std::string(sizeof(Char), '\0'));
  if (!is_text) return DISP_E_TYPEMISMATCH;
  if (stored.size() / sizeof(Char) > length) return HRESULT_FROM_WIN32(ERROR_INSUFFICIENT_BUFFER);
  if (!text) return E_POINTER;
  std::memcpy(text, stored.data(), stored.size());
  return S_OK;
}

template HRESULT Properties::GetText(DWORD id, DWORD length, char* text) const;
template HRESULT Properties::GetText(DWORD id, DWORD length, char16_t* text) const;

HRESULT Properties::GetNumber(DWORD id, DWORD* value) const {
  const auto found = values_.find(id);
  if (found == values_.end()) return STG_E_UNKNOWN;
  return found->second.size() == sizeof *value ? Get(id, sizeof *value, nullptr, value) : DISP_E_TYPEMISMATCH;
}

std::string Properties::Text(DWORD id) const {
  const auto found = values_.find(id);
  return found == values_.end() ? "" : found->second.c_str();
}

}  // namespace smtp
