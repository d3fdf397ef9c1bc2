/*
 * Finds the product's registry key, a named one or else the default, and reads values of its
 * subkey Config into buffers of fixed size.
 */
#include "modules/framework/reg_config.h"

#include "platform/system/error.h"
#include "platform/system/product_key.h"
#include "platform/text/convert.h"

namespace framework {
namespace {

constexpr char kDefaultKey[] = "SOFTWARE\\Orvel\\QL15";

bool Read(const sys::RegKey& key, std::u16string_view name, void* data, DWORD size) {
  return key.Query(name, nullptr, data, &size) == ERROR_SUCCESS;
}

}  // namespace

OrvelRegConfig::OrvelRegConfig() {
  const std::u16string named = sys::ProductKey();
  base_path_ = named.empty() ? text::FromUtf8(kDefaultKey) : named;
  config_key_.Open(sys::RegRoot::kLocalMachine, base_path_ + u"\\Config");
}

std::optional<std::u16string> OrvelRegConfig::ReadString(std::u16string_view name) const {
  char16_t text[2048 + 1] = {};
  // The last character is kept out of the size and stays zero, so the text ends even when the
  // stored value lacks its closing zero.
  if (!Read(config_key_, name, text, sizeof text - sizeof *text)) return std::nullopt;
  return text;
}

std::optional<DWORD> OrvelRegConfig::ReadNumber(std::u16string_view name) const {
  DWORD number = 0;
  if (!Read(config_key_, name, &number, sizeof number)) return std::nullopt;
  return number;
}

}  // namespace framework
