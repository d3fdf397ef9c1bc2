// The pages with a disclaimer's senders and place, its HTML and its plain text. They share the node's record: each puts
// its fields there when it is left, and whichever saves first has the whole of it judged.
#include "console/common/html_editor.h"
#include "console/content/disclaimer_senders.h"
#include "console/framework/config_page.h"
#include "console/framework/page_conditions.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error loading the disclaimer (0x%X)",
                                .save_failed = u"Error saving the disclaimer (0x%X)"};

class DisclaimerPage : public ConfigPage {
 protected:
  explicit DisclaimerPage(int dialog_id) : ConfigPage(dialog_id, kLogTexts) {
    const auto remember = [this] { shown_ = settings(); };
    AddBinding({.load = remember, .committed = remember, .follow = [this] { Follow(); }});
  }
  DisclaimerSettings& settings() const { return node<CDisclaimerItemNode>().m_settings; }

 private:
  // The record has what was typed on the other pages, too.
  void Follow() {
    if (sheet()->modified()) return;
    settings().Load();
    if (shown_ == settings()) return;
    shown_ = settings();
    Load();
  }

  bool BeforeSave() final { return settings().IsValid(); }
  void Save() final { settings().Save(); }
  void AfterSave() final { settings().Saved(); }

  DisclaimerFields shown_;
};

class CPageDiscl final : public DisclaimerPage {
 public:
  CPageDiscl() : DisclaimerPage(107) {}

 private:
  enum { kTop = 1010, kBottom = 1011 };

  void Load() override {
    senders_.Show({settings().object_id, settings().object_type});
    Button(settings().disclaimer_pos == DisclaimerSettings::kTop ? kTop : kBottom).Choose();
  }

  void UpdateControls() override { senders_.UpdateControls(); }

  bool Validate() override {
    const std::optional<ChosenObject> senders = senders_.Take();
    if (!senders) return false;
    settings().object_id = senders->id;
    settings().object_type = senders->type;
    settings().disclaimer_pos = Button(kTop).checked() ? DisclaimerSettings::kTop : DisclaimerSettings::kBottom;
    return true;
  }

  DisclaimerSenders senders_{*this, [this] { Changed(); }};
};

// What the pages of the two texts have in common.
class DisclaimerTextPage : public DisclaimerPage {
 protected:
  using DisclaimerPage::DisclaimerPage;
  enum { kToUtf8 = 1020, kKeepCharset = 1021 };

  LONG encoding() const { return Button(kToUtf8).checked() ? DisclaimerSettings::kUtf8 : 0; }
  void ShowEncoding(LONG stored) { Button(stored == DisclaimerSettings::kUtf8 ? kToUtf8 : kKeepCharset).Choose(); }

  std::optional<std::u16string> PickField() const {
    return HasOwnUserList(*m_pNode) ? PickPlaceholder(MessageFields()) : CFieldPickerDlg().Pick();
  }
};

class CPageDisclText final : public DisclaimerTextPage {
 public:
  CPageDisclText() : DisclaimerTextPage(1238) {
    OnClick(kPlaceholder, [this] { InsertPlaceholder(Edit(kText), PickField()); });
  }

 private:
  enum { kText = 216, kPlaceholder = 1181 };

  void Load() override {
    Edit(kText).SetText(settings().text_disclaimer);
    ShowEncoding(settings().encoding_text);
  }

  bool Validate() override {
    settings().text_disclaimer = Edit(kText).text();
    settings().encoding_text = encoding();
    return true;
  }
};

class CDiscHtmlPage final : public DisclaimerTextPage {
 public:
  CDiscHtmlPage() : DisclaimerTextPage(1235) {
    OnClick(kEdit, [this] { OnEdit(); });
  }

 private:
  enum { kPreview = 500, kEdit = 1120, kWithReferences = 1022 };
  static constexpr LONG kReferences = 2;  // an encoding that is offered only where it is stored

  void Load() override {
    preview_.LoadHtml(settings().html_disclaimer);
    Button(kEdit).Focus();  // the preview would take it, but no typing
    ShowEncoding(settings().encoding_html);
    if (settings().encoding_html != kReferences) return;
    Button(kWithReferences).Show();
    Button(kWithReferences).Choose();
  }

  bool Validate() override {
    settings().encoding_html = Button(kWithReferences).checked() ? kReferences : encoding();
    return true;
  }

  void OnEdit() {
    CHtmlEditorDlg editor([this] { return PickField(); });
    editor.html = settings().html_disclaimer;
    if (editor.DoModal() != ui::kOk || !editor.IsModified()) return;
    settings().html_disclaimer = editor.html;
    preview_.LoadHtml(editor.html);
    Changed();
  }

  CWebEditCtrl preview_{*this, kPreview};
};

const PagePlace kGeneralPlace(SheetId::kDisclaimer, 1, MakePage<CPageDiscl>);
const PagePlace kHtmlPlace(SheetId::kDisclaimer, 2, MakePage<CDiscHtmlPage>);
const PagePlace kTextPlace(SheetId::kDisclaimer, 3, MakePage<CPageDisclText>);

}  // namespace
}  // namespace console
