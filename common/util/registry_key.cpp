#include "common/util/registry_key.h"

#include <algorithm>
#include <cstring>

#include "platform/system/error.h"
#include "platform/text/convert.h"

namespace util {
namespace {

bool IsText(DWORD type) {
  return type == REG_SZ || type == REG_EXPAND_SZ || type == REG_MULTI_SZ;
}

// The value's bytes. Another process can make the value longer between two reads.
bool Read(const sys::RegKey& key, std::u16string_view name, DWORD& type, std::string& bytes) {
  DWORD size = 0;
  DWORD result = ERROR_SUCCESS;
  do {
    bytes.resize(size);
    result = key.Query(name, &type, bytes.data(), &size);
  } while (result == ERROR_MORE_DATA);
  if (result != ERROR_SUCCESS) return false;
  bytes.resize(size);
  return true;
}

std::u16string ToUnits(const std::string& bytes, DWORD type) {
  std::u16string units((bytes.size() + 1) / 2, u'\0');
  std::memcpy(units.data(), bytes.data(), bytes.size());
  while (IsText(type) && units.ends_with(u'\0')) units.pop_back();
  return units;
}

// A subkey's path that is none would name the whole root.
bool NamesSubkey(std::u16string_view path) {
  return path.find_first_not_of(u'\\') != path.npos;
}

}  // namespace

int CHlpRegKey::OpenW(std::u16string_view subkey, DWORD access, std::u16string_view machine) {
  if (key_.is_open() || subkey.empty() || access > kAllAccess) return 0;
  std::u16string host(machine);
  std::erase_if(host, [](char16_t c) { return c == ' ' || c == '\\' || c == '/'; });
  if (!host.empty()) host.insert(0, u"\\\\");
  const DWORD result = access == kRead ? key_.Open(root_, subkey, host) : key_.Create(root_, subkey, host);
  return result == ERROR_SUCCESS;
}

int CHlpRegKey::QueryValueA(std::string_view name, std::string& data) const {
  DWORD type = REG_NONE;
  if (!Read(key_, text::FromAnsi(name), type, data)) return 0;
  if (IsText(type)) data = text::ToAnsi(ToUnits(data, type));
  return 1;
}
int CHlpRegKey::QueryValueW(std::u16string_view name, std::u16string& data) const {
  DWORD type = REG_NONE;
  std::string bytes;
  if (!Read(key_, name, type, bytes)) return 0;
  data = ToUnits(bytes, type);
  return 1;
}

int CHlpRegKey::QueryDwordW(std::u16string_view name, DWORD& number) const {
  DWORD data = 0;
  DWORD size = sizeof data;
  if (key_.Query(name, nullptr, &data, &size) != ERROR_SUCCESS) return 0;
  number = data;
  return 1;
}

int CHlpRegKey::SetStringW(std::u16string_view name, std::u16string_view text, bool expand) const {
  const DWORD size = static_cast<DWORD>(text.size() * sizeof(char16_t));
  return key_.Set(name, expand ? REG_EXPAND_SZ : REG_SZ, text.data(), size) == ERROR_SUCCESS;
}

int CHlpRegKey::SetDwordW(std::u16string_view name, DWORD number) const {
  return key_.SetNumber(name, number) == ERROR_SUCCESS;
}

int CHlpRegKey::SetBinaryW(std::u16string_view name, const void* data, DWORD length) const {
  return data && length > 0 && key_.Set(name, REG_BINARY, data, length) == ERROR_SUCCESS;
}

int CHlpRegKey::DeleteValueW(std::u16string_view name) const {
  return key_.DeleteValue(name) == ERROR_SUCCESS;
}

int CHlpRegKey::DeleteSubKeyW(std::u16string_view subkey) const {
  return !key_.is_open() && NamesSubkey(subkey) && sys::DeleteRegKey(root_, subkey) == ERROR_SUCCESS;
}

int CHlpRegKey::DeleteTreeW(std::u16string_view subkey) const {
  return !key_.is_open() && NamesSubkey(subkey) && sys::DeleteRegTree(root_, std::u16string(subkey)) == ERROR_SUCCESS;
}

int CHlpRegKey::NextSubKey(TextOut name) {
  std::u16string found;
  if (key_.EnumKey(next_, &found) != ERROR_SUCCESS) return 0;
  ++next_;
  name.Set(found);
  return 1;
}

int CHlpRegKey::NextValueName(TextOut name) {
  std::u16string found;
  DWORD type = REG_NONE;
  if (key_.EnumValue(next_, &found, &type) != ERROR_SUCCESS) return 0;
  ++next_;
  name.Set(found);
  return 1;
}

bool CHlpRegKey::FindNext(std::initializer_list<DWORD> types, std::u16string& name) {
  DWORD type = REG_NONE;
  while (key_.EnumValue(next_, &name, &type) == ERROR_SUCCESS) {
    ++next_;
    if (std::ranges::find(types, type) != types.end()) return true;
  }
  return false;
}

int CHlpRegKey::NextStringValue(TextOut name, TextOut text) {
  std::u16string found, data;
  if (!FindNext({REG_SZ, REG_EXPAND_SZ, REG_MULTI_SZ}, found) || (text && !QueryValueW(found, data))) return 0;
  name.Set(found);
  text.Set(data);
  return 1;
}

int CHlpRegKey::NextDwordValue(TextOut name, DWORD* number) {
  std::u16string found;
  if (!FindNext({REG_DWORD, REG_DWORD_BIG_ENDIAN}, found)) return 0;
  if (number) {
    const std::optional<DWORD> value = key_.Number(found);
    if (!value) return 0;
    *number = *value;
  }
  name.Set(found);
  return 1;
}

int CHlpRegKey::NextBinaryValue(TextOut name, std::string* data) {
  std::u16string found;
  DWORD type = REG_NONE;
  if (!FindNext({REG_BINARY}, found) || (data && !Read(key_, found, type, *data))) return 0;
  name.Set(found);
  return 1;
}

}  // namespace util
