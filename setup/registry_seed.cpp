// The registry's part of the seeds.
#include <charconv>

#include "platform/system/error.h"
#include "platform/system/layout.h"
#include "platform/system/read_error.h"
#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "setup/setup.h"

namespace setup {
namespace {

// Reads text in the form of the *.registry seeds and writes its values into the registry.
// AddRegistryValues goes through it line by line: a line in brackets creates a key and leaves it
// open, and AddValue puts the lines that follow into that key. The caller's Existing decides
// whether a value that is there gives way, and doubts are gathered only with kReplace. Nothing is
// undone here when a later line fails, so callers that want all or none wrap the call in
// sys::ChangeRegistryAtOnce.
constexpr std::string_view kClasses = "HKEY_CLASSES_ROOT\\";

void Check(DWORD error, std::string_view what) {
  if (error == ERROR_SUCCESS) return;
  throw std::runtime_error("The registry refuses " + std::string(what) + ": " + text::ToUtf8(sys::ErrorText(error)));
}

// The digits have to be used up to the end: 0x1F gives 31, while 12a, -1, an empty text and a
// number too large for a DWORD give nothing.
std::optional<DWORD> ToNumber(std::string_view digits) {
  DWORD number = 0;
  const bool is_hex = digits.starts_with("0x");
  if (is_hex) digits.remove_prefix(2);
  const char* const end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, number, is_hex ? 16 : 10);
  if (error != std::errc() || stop != end) return std::nullopt;
  return number;
}

// What a value looks like that was set by mistake, after its name; empty for any other.
std::string_view DoubtAbout(const sys::RegKey& key, const std::u16string& name, bool becomes_text) {
  if (sys::ReadError(key, name) == ERROR_FILE_NOT_FOUND) return " is new to this installation: is it spelt right?";
  const bool was_text = key.Text(name).has_value();
  if (was_text == becomes_text) return "";
  return was_text ? " was a text until now: does it need quotes?" : " was a number until now: are the quotes right?";
}

struct AddedValue {
  std::string_view name;
  std::string_view doubt;
};

// Nothing for a line that is no value of a key.
std::optional<AddedValue> AddValue(const sys::RegKey& key, std::string_view line, const std::string& folder,
                                   Existing existing) {
  const size_t equals = line.find('=');
  if (equals == line.npos) return std::nullopt;
  const std::string_view name = text::Trim(line.substr(0, equals));
  const std::string_view value = text::Trim(line.substr(equals + 1));
  const std::optional<DWORD> number = ToNumber(value);
  // A lone quote is its own first and last character, so without the test of the size it would
  // pass for a text.
  const bool is_text = value.size() >= 2 && value.front() == '"' && value.back() == '"';
  // No key is open before the first line in brackets, so a value up there is refused like a
  // malformed one.
  if (!key.is_open() || (!number && !is_text)) return std::nullopt;

  const std::u16string wide_name = text::FromUtf8(name);
  // Asked before the value is written: afterwards no name would be new and the former type would
  // be lost.
  const std::string_view doubt = existing == Existing::kReplace ? DoubtAbout(key, wide_name, is_text) : "";
  // With kKeep, an error other than a missing value leads to Check below instead of to a write.
  DWORD error = sys::ReadError(key, wide_name);
  if (error == ERROR_FILE_NOT_FOUND || existing == Existing::kReplace) {
    const std::string_view quoted = is_text ? value.substr(1, value.size() - 2) : "";
    const std::string placed = ReplaceAll(ReplaceAll(quoted, kFolder, folder), kPrograms, sys::ProgramFolder());
    error = number ? key.SetNumber(wide_name, *number) : key.SetText(wide_name, text::FromUtf8(placed));
  }
  Check(error, name);
  return AddedValue{name, doubt};
}

}  // namespace

std::vector<std::string> AddRegistryValues(const Seed& seed, const std::string& folder, Existing existing) {
  std::vector<std::string> doubts;
  sys::RegKey key;
  std::string key_name;
  for (std::string_view rest = seed.text; !rest.empty();) {
    // A last line without a line end makes find return npos, so the size becomes that of the rest,
    // and the second min keeps remove_prefix within it.
    const size_t size = std::min(rest.find('\n'), rest.size());
    const std::string_view line = text::Trim(rest.substr(0, size));
    rest.remove_prefix(std::min(size + 1, rest.size()));
    if (line.empty() || line.front() == '#') continue;
    if (line.front() == '[' && line.back() == ']') {
      std::string_view path = line.substr(1, line.size() - 2);
      key_name = path;
      const bool is_class = path.starts_with(kClasses);
      // Only path loses the prefix. key_name keeps it, so that a doubt names the key as it was
      // written.
      if (is_class) path.remove_prefix(kClasses.size());
      key.Close();
      Check(key.Create(is_class ? sys::RegRoot::kClassesRoot : sys::RegRoot::kLocalMachine, text::FromUtf8(path)),
            path);
    } else if (const std::optional<AddedValue> value = AddValue(key, line, folder, existing)) {
      if (!value->doubt.empty()) doubts.push_back(text::Format("%s\\%s%s", key_name, value->name, value->doubt));
    } else {
      throw std::runtime_error(std::string(seed.file) + ": not a value: " + std::string(line));
    }
  }
  return doubts;
}

}  // namespace setup
