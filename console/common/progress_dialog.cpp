#include "console/common/progress_dialog.h"

#include "platform/ui/loop.h"

namespace console {
namespace {

enum Field { kBar = 1003, kPercent = 1004, kLine = 1005 };

constexpr ULONGLONG kBytesOfUnit = 102400;
constexpr size_t kRowsOfStep = 1024;

}  // namespace

CProgressDlg::CProgressDlg(int caption) : Dialog(103) {
  SetTitle(caption == 0 ? u"" : ui::Text(caption));
}

CProgressDlg::~CProgressDlg() {
  if (is_open()) EndDialog(ui::kOk);
}

void CProgressDlg::SetText(std::u16string text) {
  if (is_open()) Label(kLine).SetText(std::move(text));
}

void CProgressDlg::HidePercent() {
  if (is_open()) Item(kPercent).Show(false);
}

void CProgressDlg::SetRange(LONGLONG lower, LONGLONG upper) {
  lower_ = lower;
  upper_ = upper;
}

void CProgressDlg::SetPos(LONGLONG position) {
  if (!is_open()) return;
  ui::Loop::Pump();
  const int percent =
      upper_ > lower_ ? int((std::clamp(position, lower_, upper_) - lower_) * 100 / (upper_ - lower_)) : 0;
  Progress(kBar).SetPosition(percent);
  Label(kPercent).SetText(text::Format(u"%d%c", percent, u'%'));
}

bool CProgressDlg::CheckCancel() {
  if (!is_open()) return false;
  Item(ui::kCancel).Show();
  ui::Loop::Pump();
  return std::exchange(cancelled_, false);
}

void CProgressDlg::SetByteRange(LONGLONG lower, ULONGLONG bytes) {
  SetRange(lower, LONGLONG(bytes / kBytesOfUnit));
}

void CProgressDlg::AddBytes(ULONGLONG bytes) {
  const LONGLONG now = LONGLONG(bytes / kBytesOfUnit);
  const LONGLONG more = now - std::exchange(file_units_, now);
  if (more <= 0) return;  // with fewer a new file has begun
  units_ += more;
  if (std::this_thread::get_id() == own_thread_) return SetPos(units_);
  ui::Loop::Send([this] { SetPos(units_); });
}

void RowProgress::Begin(int text, size_t rows) {
  if (rows > kRowsOfStep && !dialog_.is_open()) dialog_.Create();
  dialog_.SetText(ui::Text(text));
  dialog_.SetRange(0, LONGLONG(rows / kRowsOfStep));
  dialog_.SetPos(step_ = 0);
}

void RowProgress::Reach(size_t row) {
  if (row / kRowsOfStep > step_) dialog_.SetPos(step_ = row / kRowsOfStep);
}

}  // namespace console
