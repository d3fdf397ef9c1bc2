#include "update/patchcheck/patch_check.h"

#include "platform/system/registry.h"
#include "platform/text/compare.h"
#include "platform/text/date.h"
#include "update/frame/rows.h"
#include "update/frame/worker.h"

namespace patchcheck {
namespace {

// In characters, for the texts of the mail.
constexpr DWORD kHeadRoom = 5000;
constexpr DWORD kEntryRoom = 2000;
constexpr DWORD kRoomBesideDescription = 250;

DWORD VersionKeyPatchId() {
  return sys::RegKey().Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15") == ERROR_SUCCESS ? 12 : 11;
}

// Empty when it cannot be read.
com::Variant FieldOf(const update::Log& log, const PatchProbe* probe, DWORD index, const char* name) {
  com::Variant value;
  const HRESULT result = APC_GetPatchField(probe, index, name, &value);
  if (FAILED(result)) log.Error("Failed to get APC_FIELD_%s: %#X", text::ToUpper(name), result);
  return value;
}

}  // namespace

PatchCheck::PatchCheck(const char* title, std::u16string_view registry_root, std::u16string_view application_folder)
    : UpdateTask({"patchcheck", "patchcheck.txt", u"m_patchcheck", title, "Checking for new patches online"},
                 registry_root, application_folder) {}

void PatchCheck::ReadSettings() {
  const update::Rows patches(database(), u"SELECT * FROM patches", "patchcheck table");
  const LONG enable = patches.Number(u"enable", "patchcheck enable");
  enabled_ = enable != 0;
  interval_ = DWORD(patches.Number(u"interval", "patchcheck interval")) * 60;
  log().Info("patchcheck enable: %s", update::YesOrNo(enable == 1));
}

void PatchCheck::ReadRegistrySettings() {
  UpdateTask::ReadRegistrySettings();
  sys::RegKey product;
  product.Open(sys::RegRoot::kLocalMachine, registry_root());
  patch_id_ = product.Number(u"PatchId").value_or(VersionKeyPatchId());
  log().Info("Using product patch ID: %lu", patch_id_);
}

void PatchCheck::TellPeriod(DWORD before, DWORD now) const {
  if (now != before) log().Info("Interval changed: %lu", now);
}

void PatchCheck::Check(sys::Event& stop) {
  log().Info("calling PatchUpdate()");
  Patches found;
  PatchUpdate(stop, &found);
  log().Info("PatchUpdate() called");
}

HRESULT PatchCheck::PatchUpdate(sys::Event& stop, Patches* found) {
  Probe probe(nullptr, APC_Deinit);
  if (const HRESULT result = OpenProbe(&probe); FAILED(result)) return result;
  const HRESULT result = com::Guard([&] { return RunPatchCheckWorker(stop, probe.get(), &found->count); });
  {
    const std::lock_guard hold(pending_lock_);
    pending_ = nullptr;
  }
  if (FAILED(result)) {
    log().Error("Failed to check patch updates: %#X", result);
    return result;
  }
  log().Info("Number of patches available: %lu", found->count);
  if (found->count == 0) return S_OK;
  found->first_url = FieldOf(log(), probe.get(), 0, APC_FIELD_PATCHURL).Text();
  return update::Attempt(log(), [&] { SendPatchList(probe.get(), *found); }) ? S_OK : E_FAIL;
}

HRESULT PatchCheck::OpenProbe(Probe* probe) {
  const std::lock_guard hold(pending_lock_);
  const HRESULT result = APC_Init(&pending_);
  probe->reset(pending_);
  if (result == APC_E_ALREADY_RUNNING) {
    log().Info("Update is already in progress");
  } else if (FAILED(result)) {
    log().Error("Failed to initialize patch handle: %#X", result);
  }
  return result;
}

HRESULT PatchCheck::RunPatchCheckWorker(sys::Event& stop, PatchProbe* probe, DWORD* count) {
  HRESULT result = E_FAIL;
  const auto ask = [&] {
    result = APC_CheckPatchUpdates(probe, std::to_string(patch_id_).c_str(), build(), count);
    if (FAILED(result)) log().Error("%S", com::TakeDescription());
  };
  return update::RunWorker(log(), stop, ask, [this] { CancelPendingCheck(); }) ? result : E_FAIL;
}

void PatchCheck::CancelPendingCheck() {
  const std::lock_guard hold(pending_lock_);
  if (pending_) APC_CancelRequest(pending_);
}

void PatchCheck::SendPatchList(const PatchProbe* probe, const Patches& patches) const {
  const std::u16string subject = LoadText(u"patch_subject", kHeadRoom, product_name());
  std::u16string body = LoadText(u"patch_header", kHeadRoom, patches.first_url);
  for (DWORD index = 0; index < patches.count; ++index) {
    update::Attempt(log(), [&] { AppendPatchEntry(probe, index, body); });
  }
  SubmitNotificationMail(subject, body, "Failed to send the patch list: 0x%x");
}

void PatchCheck::AppendPatchEntry(const PatchProbe* probe, DWORD index, std::u16string& body) const {
  const auto field = [&](const char* name) { return FieldOf(log(), probe, index, name); };
  body += LoadText(u"patch_patchnameid", kEntryRoom, field(APC_FIELD_PATCHNAMEID).Text());
  const text::DateTime made = text::FromOleDate(field(APC_FIELD_PATCHCREATIONDATE).As(VT_DATE).date);
  body += LoadText(u"patch_patchcreationdate", kEntryRoom, made.day, made.month, made.year);
  body += LoadText(u"patch_patchlink", kEntryRoom, field(APC_FIELD_PATCHLINK).Text());
  if (const std::u16string article = field(APC_FIELD_KBLINK).Text(); !article.empty()) {
    body += LoadText(u"patch_kblink", kEntryRoom, article);
  }
  const std::u16string description = field(APC_FIELD_INSTDESC).Text();
  body += LoadText(u"patch_instdesc", DWORD(description.size()) + kRoomBesideDescription, description);
  body += u"---\r\n\r\n";
}

}  // namespace patchcheck
