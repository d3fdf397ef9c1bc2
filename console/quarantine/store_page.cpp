// The page that shows where quarantined mail is kept, and moves it to another folder.
#include <filesystem>

#include "console/common/file_prompts.h"
#include "console/common/progress_dialog.h"
#include "console/common/services.h"
#include "console/framework/config_page.h"
#include "console/quarantine/stopped_services.h"
#include "outside/scanfw/quarantine.h"
#include "outside/scanfw/quarantine_move.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading quarantine general settings (0x%X) %s",
                                .save_failed = u"Error saving quarantine settings (0x%X) %s",
                                .loading = u"CPageQuarantineGeneral::LoadSettings() >>",
                                .loaded = u"CPageQuarantineGeneral::LoadSettings() <<",
                                .saving = u"CPageQuarantineGeneral::SaveSettings() >>",
                                .saved = u"CPageQuarantineGeneral::SaveSettings() <<"};

// The names after kChooserTitle count on from 24100, so kStoreTakes is 24101 and kNotDeleted
// 24106. One put in between them would shift every later name to another text.
enum Message {
  kNotMoved = 51,
  kMoveQuestion = 715,
  kLittleRoom = 718,
  kMovingTitle = 720,
  kMoving = 721,
  kBadPath = 723,
  kChooserTitle = 24100,
  kStoreTakes,
  kDiskHas,
  kUnfit,
  kNotStopped,
  kNotStarted,
  kNotDeleted,
};

// 2ULL << 30 is 2,147,483,648 bytes; with a plain int the shift would overflow. OnBrowse compares
// with <=, so a disk with exactly this much room is refused too.
constexpr ULONGLONG kTooLittleRoom = 2ULL << 30;
constexpr size_t kLongestPath = 255;

// Divides by 1024 until the value drops below it or the units run out: 1536 becomes "1.5 KB",
// while 5 TB stays in the last unit as "5120.0 GB". Plain bytes get the decimal as well, as in
// "512.0 bytes".
std::u16string FormatByteSize(ULONGLONG bytes) {
  constexpr const char16_t* kUnits[] = {u"bytes", u"KB", u"MB", u"GB"};
  double value = double(bytes);
  size_t unit = 0;
  for (; value >= 1024 && unit + 1 < std::size(kUnits); ++unit) value /= 1024;
  return text::Format(u"%.1lf %s", value, kUnits[unit]);
}

// The folder is made with the first mail; until then the one above it counts.
ULONGLONG FreeSpaceOf(const std::string& folder) {
  std::error_code error;
  // With the error_code the call reports a failure instead of throwing. The 0 returned then falls
  // under kTooLittleRoom, so a folder whose parent is missing as well is refused for want of room.
  const auto space = std::filesystem::space(sys::FolderExists(folder) ? folder : sys::FolderOf(folder), error);
  return error ? 0 : space.available;
}

// The length counts UTF-16 units, and 255 of them still pass. Characters up to 0xFF are let
// through, so é (0xE9) is allowed but ł (0x142) is not.
bool IsAllowedPath(std::u16string_view path) {
  return path.size() <= kLongestPath && path.find_first_of(u"\"<>|") == path.npos &&
         std::ranges::all_of(path, [](char16_t c) { return c <= 0xFF; });
}

std::vector<scanfw::LeftOver> CopyQuarantineFiles(const std::string& folder, CProgressDlg& progress) {
  const auto show = [&](ULONGLONG bytes, ULONGLONG total) {
    // The copying runs on a worker, so the dialog is reached through the window loop. The inner
    // lambda holds both numbers by reference, which relies on Send not returning before it has
    // run.
    ui::Loop::Send([&] {
      progress.SetByteRange(0, total);
      progress.AddBytes(bytes);
    });
  };
  g_consoleSettings.Log(kInfo, u">> CopyQuarantineFiles");
  g_consoleSettings.Log(kInfo, u"Copying edb from path: %s", text::FromUtf8(scanfw::QuarantineFolder()));
  g_consoleSettings.Log(kInfo, u"Copying edb to path: %s", text::FromUtf8(folder));
  // What could not be deleted comes back as a list and does not make the move a failure. An
  // exception passes through to RelocateStore, which turns it into Outcome::failure.
  const std::vector<scanfw::LeftOver> left = scanfw::MoveQuarantine(folder, {.copying = show});
  for (const auto& [path, error] : left)
    g_consoleSettings.Log(kError, u"CopyQuarantineFiles: Non deleted file name: %s (%d)", text::FromUtf8(path), error);
  g_consoleSettings.Log(kInfo, u"<< CopyQuarantineFiles");
  return left;
}

// The three parts are independent: files may be left over after a move that worked, and a service
// may stay down whether or not the move succeeded.
struct Outcome {
  std::optional<Failure> failure;
  std::vector<scanfw::LeftOver> left_over;
  std::vector<std::u16string> not_started;
};

// On a worker.
Outcome RelocateStore(const std::string& folder, CProgressDlg& progress) {
  g_consoleSettings.Log(kInfo, u"Quarantine Restart Service started");
  Outcome outcome;
  StoppedServices services;
  // Whatever is thrown inside ends up in outcome.failure, so that StartAgain below is still
  // reached. Otherwise a failed copy would leave the services stopped.
  outcome.failure = FailureOf([&] {
    // A service that will not stop is raised as a failure, which skips the copying. Those stopped
    // before it are remembered in services and come back with StartAgain.
    if (const std::optional<std::u16string> running = services.StopServiceWithDependants(kAttendantService))
      throw _com_error(E_FAIL, ui::Text(kNotStopped, *running));
    outcome.left_over = CopyQuarantineFiles(folder, progress);
  });
  if (outcome.failure) {
    g_consoleSettings.Log(kError, u"CopyQuarantineFiles: Copying of database failed, error: %d (%s)",
                          outcome.failure->code, outcome.failure->reason);
  }
  outcome.not_started = services.StartAgain();
  g_consoleSettings.Log(kInfo, u"Quarantine Restart Service ready");
  return outcome;
}

// Only the move stores the folder.
class CPageQuarantineGeneral final : public ConfigPage {
 public:
  CPageQuarantineGeneral() : ConfigPage(1247, kLogTexts) {
    Bind(u"SELECT * FROM Quarantine", {column::Number(kDays, u"MaintenanceDays", {.lowest = 3, .highest = 999})});
    OnClick(kBrowse, [this] { OnBrowse(); });
  }

 private:
  enum { kFolder = 1488, kBrowse = 1133, kSize = 1489, kFree = 1490, kPending = 1491, kDays = 1492 };

  void LookAround() override { UpdateStoreInfo(); }

  void UpdateStoreInfo() {
    // The size is that of the store in use, the free space that of the folder shown. Once a target
    // is chosen these are two folders, and the labels set what must be moved against the room for
    // it. A missing store file counts as 0 bytes.
    const std::string in_use = scanfw::QuarantineFolder(), shown = target_.value_or(in_use);
    const ULONGLONG size = sys::FileSize(sys::JoinPath(in_use, scanfw::kQuarantineFile)).value_or(0);
    Edit(kFolder).SetText(text::FromUtf8(shown));
    Label(kSize).SetText(ui::Text(kStoreTakes, FormatByteSize(size)));
    Label(kFree).SetText(ui::Text(kDiskHas, FormatByteSize(FreeSpaceOf(shown))));
    Item(kPending).Show(target_.has_value());
  }

  // Nothing is moved here: a folder that passes is kept in target_ until BeforeSave. Cancelling
  // the prompt or declining the question keeps a target chosen earlier, whereas a refused folder
  // clears it.
  void OnBrowse() {
    const std::optional<std::string> folder = PromptFolder(kChooserTitle, Edit(kFolder).text());
    if (!folder) return;
    const std::u16string path = text::FromUtf8(*folder);
    if (!IsAllowedPath(path)) return RefuseFolder(u"Path contains non-ascii characters", kBadPath);
    if (!ui::Ask(kMoveQuestion, path)) return;
    if (FreeSpaceOf(*folder) <= kTooLittleRoom) return RefuseFolder(u"Partition size is less than 2GB", kLittleRoom);
    if (const auto unfit = FailureOf([&] { scanfw::RequireFitForQuarantine(*folder); }))
      return RefuseFolder(unfit->reason, kUnfit, path, unfit->reason);
    target_ = folder;
    UpdateStoreInfo();
    Changed();
  }

  template <class... T>
  void RefuseFolder(std::u16string_view log_line, int message, const T&... values) {
    g_consoleSettings.Log(kInfo, u"%s", log_line);
    // An earlier target is dropped along with the refused one, and the labels return to the folder
    // in use before the message is given.
    target_.reset();
    UpdateStoreInfo();
    Refuse(message, kFolder, values...);
  }

  bool BeforeSave() override {
    if (!target_) return true;
    // The target is cleared before the move begins, so a failed move is not repeated by the next
    // apply; the folder has to be chosen again. Only a failure returns false, while left-over
    // files and services that stayed down just bring warnings.
    const Outcome outcome = MoveWhileTheWindowsWait(*std::exchange(target_, std::nullopt));
    if (outcome.failure) ui::Warn(kNotMoved, outcome.failure->reason);
    // Only the first file is named, to keep it to one message; CopyQuarantineFiles has logged all
    // of them.
    if (!outcome.left_over.empty())
      ui::Warn(kNotDeleted, text::FromUtf8(outcome.left_over[0].path), sys::ErrorText(outcome.left_over[0].error));
    for (const std::u16string& service : outcome.not_started) ui::Warn(kNotStarted, service);
    UpdateStoreInfo();
    return !outcome.failure;
  }

  static Outcome MoveWhileTheWindowsWait(const std::string& folder) {
    CProgressDlg progress(kMovingTitle);
    progress.Create();
    progress.HidePercent();
    progress.SetText(ui::Text(kMoving));
    Outcome outcome;
    // The worker writes to outcome and uses progress and folder by reference. All three must
    // outlive it, so this has to wait for its end before returning.
    ui::Loop::Await([&] { outcome = RelocateStore(folder, progress); });
    return outcome;
  }

  std::optional<std::string> target_;  // of the move that the next apply makes
};

const PagePlace kPlace(SheetId::kQuarantine, 1, MakePage<CPageQuarantineGeneral>);

}  // namespace
}  // namespace console
