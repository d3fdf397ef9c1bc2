// The page with the text that goes below each mail of a list.
#include "console/common/html_editor.h"
#include "console/framework/config_page.h"
#include "console/lists/list_server_node.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"CLSFooterDlg::LoadSettings failed to load settings (0x%X)",
                                .save_failed = u"CLSFooterDlg::SaveSettings Error saving settings (0x%X)"};

std::optional<std::u16string> PickSubscriberField() {
  return PickPlaceholder({{ui::Text(275), u"[Email_To]"},
                          {ui::Text(276), u"[FirstName_To]"},
                          {ui::Text(277), u"[LastName_To]"},
                          {ui::Text(278), u"[FullName_To]"},
                          {ui::Text(279), u"[Company]"}});
}

class CLSFooterDlg final : public ConfigPage {
 public:
  explicit CLSFooterDlg(const CLSItem& list) : ConfigPage(23601, kLogTexts), list_id_(list.list_id()) {
    OnClick(kPlaceholder, [this] { InsertPlaceholder(Edit(kText), PickSubscriberField()); });
    OnClick(kEditHtml, [this] { EditHtml(); });
  }

 private:
  enum { kEnabled = 1003, kFooter = 1004, kText = 1005, kHtml = 1006, kEditHtml = 1007, kPlaceholder = 1181 };

  void Load() override {
    seen_ = Shown();
    has_row_ = false;
  }

  // Shows what is stored, but for what has been changed here.
  void LookAround() override {
    const com::Ptr<_Recordset> row = Open(RowsOfList(u"ls_footer", list_id_));
    if (row->Eof()) return;
    const ListFooter now = {.enabled = row->Field(u"enabled").Number(0) != 0,
                            .plain = row->Field(u"footer_text").Text(),
                            .html = row->Field(u"footer_html").Text()};
    const ListFooter own = Shown(), before = std::exchange(seen_, now);
    if (own.enabled == before.enabled) Button(kEnabled).SetChecked(now.enabled);
    if (own.plain == before.plain) Edit(kText).SetText(now.plain);
    if (own.html == before.html) Html(kHtml).SetHtml(now.html);
    has_row_ = true;
  }

  ListFooter Shown() const {
    return {.enabled = Button(kEnabled).checked(), .plain = Edit(kText).text(), .html = Html(kHtml).html()};
  }

  void UpdateControls() override { Item(kFooter).Enable(Button(kEnabled).checked()); }

  void EditHtml() {
    CHtmlEditorDlg editor(PickSubscriberField);
    editor.html = Html(kHtml).html();
    if (editor.DoModal() != ui::kOk || editor.html == Html(kHtml).html()) return;
    Html(kHtml).SetHtml(editor.html);
    Changed();
  }

  void Save() override {
    CheckListExists(list_id_);
    SaveFooter(list_id_, Shown(), has_row_ ? std::optional(seen_) : std::nullopt);
  }

  const std::u16string list_id_;
  ListFooter seen_;       // stored, at the last look
  bool has_row_ = false;  // of its own in the table
};

const PagePlace kPlace(SheetId::kMailingList, 3, MakeListPage<CLSFooterDlg>());

}  // namespace
}  // namespace console
