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
    const com::Ptr<_Recordset> row = Open(RowsOfList(u"ls_footer", list_id_));
    stored_.reset();
    if (row->Eof()) return;
    Button(kEnabled).SetChecked(row->Field(u"enabled").Number(0) != 0);
    Edit(kText).SetText(row->Field(u"footer_text").Text());
    Html(kHtml).SetHtml(row->Field(u"footer_html").Text());
    stored_ = Shown();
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
    SaveFooter(list_id_, Shown(), stored_);
  }
  void AfterSave() override { stored_ = Shown(); }

  const std::u16string list_id_;
  std::optional<ListFooter> stored_;
};

const PagePlace kPlace(SheetId::kMailingList, 3, MakeListPage<CLSFooterDlg>());

}  // namespace
}  // namespace console
