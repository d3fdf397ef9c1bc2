#include "outside/patchprobe/patchprobe.h"

#include "outside/patchprobe/patch_list.h"
#include "outside/patchprobe/stored_proxy.h"
#include "platform/com/described.h"
#include "platform/net/download.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/format.h"

struct PatchProbe {
  sys::File only_one;
  sys::Event cancelled{true};
  std::vector<patchprobe::Patch> patches;
};

namespace {

constexpr ULONGLONG kLargestList = 1 << 20;

std::string FetchList(sys::Event& cancelled) {
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  const std::string url = text::ToUtf8(config.Text(u"PatchListUrl").value_or(u""));
  if (url.empty()) throw _com_error(E_FAIL, u"The setting PatchListUrl is empty");

  std::string list;
  const net::DownloadOptions options = {
      .proxy = patchprobe::ReadProxy(), .size_limit = kLargestList, .abort = &cancelled};
  const net::DownloadResult result = net::Download(url, options, [&](std::string_view piece) {
    list += piece;
    return true;
  });
  if (result.outcome == net::DownloadResult::kAborted) throw _com_error(E_ABORT);
  if (result.outcome != net::DownloadResult::kDone) {
    throw _com_error(E_FAIL, u"The patch list cannot be fetched: " + text::FromUtf8(result.reason));
  }
  return list;
}

}  // namespace

HRESULT APC_Init(PatchProbe** probe) {
  if (!probe) return E_POINTER;
  *probe = nullptr;
  return com::Guard([&] {
    auto made = std::make_unique<PatchProbe>();
    const sys::OpenOptions alone = {
        .disposition = sys::Disposition::kOpenAlways, .write = true, .share = false, .mode = sys::kGroupFile};
    if (!made->only_one.Open(sys::JoinPath(sys::RunFolder(), "patchprobe"), alone)) {
      const DWORD error = sys::LastError();
      return error == ERROR_SHARING_VIOLATION ? APC_E_ALREADY_RUNNING : HRESULT_FROM_WIN32(error);
    }
    *probe = made.release();
    return S_OK;
  });
}

HRESULT APC_Deinit(PatchProbe* probe) {
  if (!probe) return E_POINTER;
  delete probe;
  return S_OK;
}

HRESULT APC_CheckPatchUpdates(PatchProbe* probe, const char* product_id, DWORD build, DWORD* count) {
  if (!probe || !count) return E_POINTER;
  *count = 0;
  probe->patches.clear();
  return com::GuardDescribed([&] {
    probe->patches = patchprobe::ReadPatchList(FetchList(probe->cancelled));
    std::erase_if(probe->patches, [&](const patchprobe::Patch& patch) {
      return build > patch.last_build || (!patch.product.empty() && patch.product != text::View(product_id));
    });
    *count = DWORD(probe->patches.size());
    return S_OK;
  });
}

HRESULT APC_CancelRequest(PatchProbe* probe) {
  if (!probe) return E_POINTER;
  probe->cancelled.Set();
  return S_OK;
}

HRESULT APC_GetPatchField(const PatchProbe* probe, DWORD index, const char* field, VARIANT* value) {
  if (!probe || !value) return E_POINTER;
  if (index >= probe->patches.size()) return E_INVALIDARG;
  const auto& fields = probe->patches[index].fields;
  const auto found = fields.find(text::View(field));
  if (found == fields.end()) return E_INVALIDARG;
  VariantInit(value);
  return VariantCopy(value, &found->second);
}
