// The pages with a disclaimer's senders and place, its HTML and its plain text. They share the node's record: each puts
// its fields there when it is left, and whichever saves first has the whole of it judged.
#include "common/wildcards/wildcards.h"
#include "console/common/html_editor.h"
#include "console/content/party.h"
#include "console/framework/config_page.h"
#include "console/framework/item_folders.h"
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
  CPageDiscl() : DisclaimerPage(107) {
    OnClick(kChoose, [this] { PickUser(); });
  }

 private:
  enum { kOfDomain = 1001, kDomain, kOfUser, kUser, kChoose, kTop = 1010, kBottom, kNoNextHop };
  enum { kNoDomain = 23810, kNoUser = 23811 };

  void Load() override {
    ShowSenders(settings().object_id, settings().object_type);
    Button(settings().disclaimer_pos == DisclaimerSettings::kTop ? kTop : kBottom).Choose();
  }

  // A row that was not made here may lack its type, and a domain may have ceased to be local.
  void ShowSenders(const std::u16string& id, LONG type) {
    std::vector<std::u16string> domains = ReadLocalDomains();
    const auto local = std::ranges::find_if(domains, [&](const auto& one) { return EntryKey(one) == EntryKey(id); });
    const bool is_user = !id.empty() && local == domains.end() && type != Party::kTyped;
    const bool is_domain = !id.empty() && !is_user;
    const int position = is_domain ? int(local - domains.begin()) : 0;
    if (is_domain && local == domains.end()) domains.push_back(id);
    Combo(kDomain).SetItems(domains);
    Combo(kDomain).Select(position);
    user_ = is_user ? Party::Stored(id, Party::kPicked).Named() : Party();
    Edit(kUser).SetText(user_.shown);
    Button(is_user ? kOfUser : kOfDomain).Choose();
  }

  void UpdateControls() override {
    Item(kNoNextHop).Show(!CanMailLeave());
    Enable({kDomain}, Button(kOfDomain).checked());
    Enable({kUser, kChoose}, Button(kOfUser).checked());
  }

  void PickUser() {
    const std::optional<Party> user = Party::Pick(Party::kUsersAndGroups, u"Failed to initialize Address book (discl)");
    if (!user) return;
    user_ = *user;
    Edit(kUser).SetText(user_.shown);
    Changed();
  }

  bool Validate() override {
    const bool is_user = Button(kOfUser).checked();
    const Party senders = is_user ? user_ : Party::Typed(Combo(kDomain).text());
    if (senders.id.empty()) return is_user ? Refuse(kNoUser, kChoose) : Refuse(kNoDomain, kDomain);
    settings().object_id = senders.id;
    settings().object_type = senders.type;
    settings().disclaimer_pos = Button(kTop).checked() ? DisclaimerSettings::kTop : DisclaimerSettings::kBottom;
    return true;
  }

  Party user_;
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
