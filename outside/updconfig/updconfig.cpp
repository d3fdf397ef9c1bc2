#include "outside/updconfig/updconfig.h"

#include <atomic>
#include <map>
#include <optional>
#include <vector>

#include "platform/com/error.h"

struct UpdateConfig {
  std::map<LONG, com::Variant> properties = {{UPTL_VALUEID_PREFERREDSERVER, com::Variant(0)}};
  std::map<LONG, std::vector<std::optional<com::Variant>>> lists;
};

namespace {

constexpr HRESULT kNotSet = HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND);

std::atomic<LONG> users = 0;

LONG LengthOf(const UpdateConfig& config, LONG list) {
  const auto entries = config.lists.find(list);
  return entries == config.lists.end() ? 0 : LONG(entries->second.size());
}

bool HasEntry(const UpdateConfig& config, LONG list, LONG index) {
  return index >= 0 && index < LengthOf(config, list);
}

HRESULT HandOut(const com::Variant& held, VARIANT* value) {
  VariantInit(value);
  return VariantCopy(value, &held);
}

}  // namespace

HRESULT UPDL_Init() {
  ++users;
  return S_OK;
}

HRESULT UPDL_Deinit() {
  for (LONG before = users; before > 0;) {
    if (users.compare_exchange_weak(before, before - 1)) return S_OK;
  }
  return E_UNEXPECTED;
}

HRESULT UPDL_CreateConfig(UpdateConfig** config) {
  if (!config) return E_POINTER;
  *config = nullptr;
  if (users == 0) return E_UNEXPECTED;
  return com::Guard([&] {
    *config = new UpdateConfig;
    return S_OK;
  });
}

HRESULT UPDL_ReleaseConfig(UpdateConfig* config) {
  if (!config) return E_POINTER;
  delete config;
  return S_OK;
}

HRESULT UPDL_SetProp(UpdateConfig* config, LONG number, VARIANT value) {
  if (!config) return E_POINTER;
  return com::Guard([&] {
    config->properties.insert_or_assign(number, com::Variant(value));
    return S_OK;
  });
}

HRESULT UPDL_GetProp(const UpdateConfig* config, LONG number, VARIANT* value) {
  if (!config || !value) return E_POINTER;
  const auto property = config->properties.find(number);
  return property == config->properties.end() ? kNotSet : HandOut(property->second, value);
}

LONG UPDL_AddList(UpdateConfig* config, LONG list) {
  if (!config) return -1;
  const HRESULT result = com::Guard([&] {
    config->lists[list].emplace_back();
    return S_OK;
  });
  return FAILED(result) ? -1 : LengthOf(*config, list) - 1;
}

HRESULT UPDL_GetListItemCnt(const UpdateConfig* config, LONG list, LONG* count) {
  if (!config || !count) return E_POINTER;
  *count = LengthOf(*config, list);
  return S_OK;
}

HRESULT UPDL_SetListProp(UpdateConfig* config, LONG list, LONG index, VARIANT value) {
  if (!config) return E_POINTER;
  if (!HasEntry(*config, list, index)) return E_INVALIDARG;
  return com::Guard([&] {
    config->lists.at(list)[size_t(index)] = com::Variant(value);
    return S_OK;
  });
}

HRESULT UPDL_GetListProp(const UpdateConfig* config, LONG list, LONG index, VARIANT* value) {
  if (!config || !value) return E_POINTER;
  if (!HasEntry(*config, list, index)) return E_INVALIDARG;
  const std::optional<com::Variant>& entry = config->lists.at(list)[size_t(index)];
  return entry ? HandOut(*entry, value) : kNotSet;
}
