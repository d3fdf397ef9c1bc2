#include "console/common/placeholder_dialogs.h"

namespace console {
namespace {

enum Field { kList = 1022, kCategory = 1086 };

struct Entry {
  int label;
  const char16_t* text;
};

constexpr Entry kReplyFields[] = {{120, u"[Date]"},       {121, u"[Email_From]"}, {122, u"[Name_From]"},
                                  {123, u"[Subject]"},    {124, u"[Email_To]"},   {133, u"[Name_To]"},
                                  {125, u"[Tracking_No]"}};
constexpr Entry kMessageFields[] = {{203, u"[Date]"},
                                    {201, u"[SenderName]"},
                                    {202, u"[SenderEmail]"},
                                    {221, u"[RecipientName]"},
                                    {222, u"[RecipientEmail]"}};
constexpr Entry kDirectoryFields[] = {
    {282, u"[ad_initials]"},   {283, u"[ad_firstname]"}, {284, u"[ad_lastname]"},   {285, u"[ad_displayname]"},
    {286, u"[ad_jobtitle]"},   {287, u"[ad_manager]"},   {288, u"[ad_department]"}, {289, u"[ad_office]"},
    {290, u"[ad_company]"},    {291, u"[ad_webpage]"},   {292, u"[ad_email]"},      {293, u"[ad_telnumber]"},
    {295, u"[ad_telhome]"},    {294, u"[ad_telmobile]"}, {296, u"[ad_telpager]"},   {297, u"[ad_telfax]"},
    {298, u"[ad_telipphone]"}, {299, u"[ad_pobox]"},     {305, u"[ad_street]"},     {306, u"[ad_city]"},
    {307, u"[ad_state]"},      {308, u"[ad_country]"},   {309, u"[ad_zipcode]"}};

std::vector<Placeholder> Labelled(std::span<const Entry> entries) {
  std::vector<Placeholder> placeholders;
  for (const Entry& entry : entries) placeholders.push_back({ui::Text(entry.label), entry.text});
  return placeholders;
}

}  // namespace

std::vector<Placeholder> MessageFields() {
  return Labelled(kMessageFields);
}

PlaceholderPicker::PlaceholderPicker(int id)
    : Dialog(id),
      list_(*this, kList,
            {.text = [](const Placeholder& row, int column) { return column == 0 ? row.label : row.text; },
             .rules = {.sorting = ui::Sorting::kNoColumn}}) {
  On(ui::Event::kSelectionChanged, {kList}, [this] { Item(ui::kOk).Enable(list_.selected_count() > 0); });
  On(ui::Event::kDoubleClicked, {kList}, [this] { OnOK(); });
}

void PlaceholderPicker::Offer(std::vector<Placeholder> placeholders) {
  list_.Clear();
  list_.AddAll(std::move(placeholders));
  list_.Select(0);
}

void PlaceholderPicker::OnOK() {
  if (const std::optional<size_t> chosen = list_.first_selected()) result = list_.row(*chosen).text;
  EndDialog(ui::kOk);
}

void CPlaceholderDlg::OnInitDialog() {
  Offer(entries.empty() ? Labelled(kReplyFields) : entries);
}

CFieldPickerDlg::CFieldPickerDlg() : PlaceholderPicker(1260) {
  On(ui::Event::kSelectionChanged, {kCategory},
     [this] { Offer(Combo(kCategory).selected() == 0 ? MessageFields() : Labelled(kDirectoryFields)); });
}

void CFieldPickerDlg::OnInitDialog() {
  Combo(kCategory).Select(0);
  Offer(MessageFields());
}

std::optional<std::u16string> PickPlaceholder(std::vector<Placeholder> entries) {
  CPlaceholderDlg dialog;
  dialog.entries = std::move(entries);
  return dialog.Pick();
}

void InsertPlaceholder(ui::EditControl& edit, const std::optional<std::u16string>& picked) {
  if (!picked) return;
  edit.ReplaceSelection(*picked);
  edit.Focus();
}

}  // namespace console
