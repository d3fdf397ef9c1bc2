/*
 * Joins the source field to `html`, reloads the preview from that field at each change, and puts a
 * picked placeholder into the source, so the preview itself is never edited.
 */
#include "console/common/html_editor.h"

namespace console {
namespace {

enum Field { kSource = 216, kPreview = 500, kPlaceholder = 1181 };

}  // namespace

CHtmlEditorDlg::CHtmlEditorDlg(std::function<std::optional<std::u16string>()> pick_placeholder)
    : EntryDialog(23800), preview_(*this, kPreview) {
  Bind(kSource, html);
  On(ui::Event::kChanged, {kSource}, [this] { preview_.LoadHtml(Edit(kSource).text()); });
  On(ui::Event::kClicked, {kPlaceholder},
     [this, pick = std::move(pick_placeholder)] { InsertPlaceholder(Edit(kSource), pick()); });
}

}  // namespace console
