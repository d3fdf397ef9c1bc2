// A key of the registry. Results are non-zero for success.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "common/util/text_arg.h"
#include "platform/system/registry.h"

namespace util {

class CHlpRegKey {
 public:
  // Access to an open key. All but the first create the key when it is missing.
  enum Access : DWORD { kRead = 0, kWrite = 1, kReadWrite = 2, kAllAccess = 3 };

  explicit CHlpRegKey(sys::RegRoot root = sys::RegRoot::kLocalMachine) : root_(root) {}

  // Fails when a key is open already. The machine's name may stand with or without its slashes.
  int OpenA(std::string_view subkey, DWORD access, std::string_view machine = {}) {
    return OpenW(text::FromAnsi(subkey), access, text::FromAnsi(machine));
  }
  int OpenW(std::u16string_view subkey, DWORD access, std::u16string_view machine = {});
  void Close() { key_.Close(); }

  // Data of any type. Text comes without its terminator.
  int QueryValueA(std::string_view name, std::string& data) const;
  int QueryValueW(std::u16string_view name, std::u16string& data) const;
  // Four bytes of data, whatever their type.
  int QueryDwordA(std::string_view name, DWORD& number) const { return QueryDwordW(text::FromAnsi(name), number); }
  int QueryDwordW(std::u16string_view name, DWORD& number) const;

  int SetStringA(std::string_view name, std::string_view text, bool expand = false) const {
    return SetStringW(text::FromAnsi(name), text::FromAnsi(text), expand);
  }
  int SetStringW(std::u16string_view name, std::u16string_view text, bool expand = false) const;
  int SetDwordA(std::string_view name, DWORD number) const { return SetDwordW(text::FromAnsi(name), number); }
  int SetDwordW(std::u16string_view name, DWORD number) const;
  int SetBinaryA(std::string_view name, const void* data, DWORD length) const {
    return SetBinaryW(text::FromAnsi(name), data, length);
  }
  int SetBinaryW(std::u16string_view name, const void* data, DWORD length) const;
  int DeleteValueA(std::string_view name) const { return DeleteValueW(text::FromAnsi(name)); }
  int DeleteValueW(std::u16string_view name) const;

  // Subkeys of the root, only while no key is open.
  int DeleteSubKeyA(std::string_view subkey) const { return DeleteSubKeyW(text::FromAnsi(subkey)); }
  int DeleteSubKeyW(std::u16string_view subkey) const;
  int DeleteTreeA(std::string_view subkey) const { return DeleteTreeW(text::FromAnsi(subkey)); }
  int DeleteTreeW(std::u16string_view subkey) const;

  // One enumeration goes through the open key's subkeys, or through its values. 0 when none is left.
  void ResetEnum() { next_ = 0; }
  int NextSubKeyA(std::string& name) { return NextSubKey(&name); }
  int NextSubKeyW(std::u16string& name) { return NextSubKey(&name); }
  int NextValueNameA(std::string& name) { return NextValueName(&name); }
  int NextValueNameW(std::u16string& name) { return NextValueName(&name); }

  // The next value of a kind; others are skipped.
  int NextStringValueA(std::string& name, std::string* text = nullptr) { return NextStringValue(&name, text); }
  int NextStringValueW(std::u16string& name, std::u16string* text = nullptr) { return NextStringValue(&name, text); }
  int NextDwordValueA(std::string& name, DWORD* number = nullptr) { return NextDwordValue(&name, number); }
  int NextDwordValueW(std::u16string& name, DWORD* number = nullptr) { return NextDwordValue(&name, number); }
  int NextBinaryValueA(std::string& name, std::string* data = nullptr) { return NextBinaryValue(&name, data); }
  int NextBinaryValueW(std::u16string& name, std::string* data = nullptr) { return NextBinaryValue(&name, data); }

 private:
  int NextSubKey(TextOut name);
  int NextValueName(TextOut name);
  int NextStringValue(TextOut name, TextOut text);
  int NextDwordValue(TextOut name, DWORD* number);
  int NextBinaryValue(TextOut name, std::string* data);
  bool FindNext(std::initializer_list<DWORD> types, std::u16string& name);

  sys::RegRoot root_;
  sys::RegKey key_;
  DWORD next_ = 0;
};

}  // namespace util
