// The window that accompanies long work on the console's own thread, and keeps the person out of the others meanwhile.
//
//   CProgressDlg progress(kImporting);
//   progress.Create();
//   progress.SetRange(0, blocks);
//   for (...) progress.SetPos(++done);
#pragma once

#include <thread>

#include "platform/ui/dialog.h"

namespace console {

// Until Create, and after EndDialog, it shows nothing and lets no window work.
class CProgressDlg final : public ui::Dialog {
 public:
  explicit CProgressDlg(int caption);  // the id of a text; 0: none
  ~CProgressDlg() override;

  void Create() { Open(); }
  void SetText(std::u16string text);
  void HidePercent();
  void SetRange(LONGLONG lower, LONGLONG upper);
  void SetPos(LONGLONG position);  // lets the windows work first

  // Whether Cancel was clicked since the last call. The button is shown only for work that asks.
  bool CheckCancel();

  // For copying files, in units of 100 kB. AddBytes takes the bytes of the current file so far, on any thread.
  void ResetBytes() { units_ = file_units_ = 0; }
  void SetByteRange(LONGLONG lower, ULONGLONG bytes);
  void AddBytes(ULONGLONG bytes);

 private:
  void OnCancel() override { cancelled_ = true; }

  const std::thread::id own_thread_ = std::this_thread::get_id();
  LONGLONG lower_ = 0, upper_ = 100;
  LONGLONG units_ = 0, file_units_ = 0;
  bool cancelled_ = false;
};

// For work on the rows of a list. It shows itself only for more than 1024 of them, and moves once for as many.
class RowProgress {
 public:
  explicit RowProgress(int caption) : dialog_(caption) {}
  void Begin(int text, size_t rows);
  void Reach(size_t row);

 private:
  CProgressDlg dialog_;
  size_t step_ = 0;
};

}  // namespace console
