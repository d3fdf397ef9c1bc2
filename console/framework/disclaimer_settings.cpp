/*
 * Edits one row of the table `disclaimers` through the fields that the pages of a sheet share.
 * Load fills the fields and a second copy of them, `stored`, and Save compares the two to write
 * only the columns that were changed here. So Load has to run before Save, and Saved has to
 * refresh the copy once the transaction has ended. IsValid looks only at the fields in memory, so
 * it can run before anything is written.
 */
#include "console/framework/disclaimer_settings.h"

#include "console/common/config_database.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr int kBlankHtml = 333, kNoText = 377, kEncodingsDiffer = 694;
// HTML of up to 24 characters counts as empty, whatever is in it; from 25 on it only has to differ
// from the blank document.
constexpr size_t kLongestEmptyHtml = 24;

com::Ptr<_Recordset> OpenRow(LONG id, ado::Lock lock) {
  return OpenConfig(text::Format(u"SELECT * FROM disclaimers WHERE id = %ld", id), lock);
}

}  // namespace

DisclaimerSettings::DisclaimerSettings() : blank_html(ui::Text(kBlankHtml)) {}

void DisclaimerSettings::Load() {
  const com::Ptr<_Recordset> row = OpenRow(id, ado::Lock::kReadOnly);
  text_disclaimer = row->Field(u"text_disclaimer").Text();
  html_disclaimer = row->Field(u"html_disclaimer").Text();
  object_id = row->Field(u"object_id").Text();
  object_type = row->Field(u"object_type").Number(0);
  const LONG place = row->Field(u"disclaimer_pos").Number(0);
  disclaimer_pos = place == kTop ? kTop : kBottom;
  encoding_text = row->Field(u"encoding_text").Number(kUtf8);
  encoding_html = row->Field(u"encoding_html").Number(kUtf8);
  Saved();
  stored.disclaimer_pos = place;  // so that any save replaces one that is neither
}

void DisclaimerSettings::Save() const {
  const com::Ptr<_Recordset> row = OpenRow(id, ado::Lock::kOptimistic);
  const auto write = [&](const char16_t* column, auto DisclaimerFields::*field) {
    if (this->*field != stored.*field) row->Field(column).SetValue(com::Variant(this->*field));
  };
  write(u"text_disclaimer", &DisclaimerFields::text_disclaimer);
  write(u"html_disclaimer", &DisclaimerFields::html_disclaimer);
  write(u"object_id", &DisclaimerFields::object_id);
  write(u"object_type", &DisclaimerFields::object_type);
  write(u"disclaimer_pos", &DisclaimerFields::disclaimer_pos);
  write(u"encoding_text", &DisclaimerFields::encoding_text);
  write(u"encoding_html", &DisclaimerFields::encoding_html);
  // Runs after the writes and whether or not the HTML was changed, so a blank document becomes an
  // empty text even when it was already in the row.
  if (text::EqualNoCase(row->Field(u"html_disclaimer").Text(), blank_html))
    row->Field(u"html_disclaimer").SetValue(com::Variant(u""));
  row->Update();
}

bool DisclaimerSettings::IsValid() const {
  const bool has_html = html_disclaimer.size() > kLongestEmptyHtml && !text::EqualNoCase(html_disclaimer, blank_html);
  if (text_disclaimer.empty() && !has_html) {
    ui::Warn(kNoText);
    return false;
  }
  // Only a mix of kUtf8 with something else is refused: 1 and 2 fail, while 2 and 3 pass.
  if ((encoding_text == kUtf8) != (encoding_html == kUtf8)) {
    ui::ShowError(kEncodingsDiffer);
    return false;
  }
  return true;
}

}  // namespace console
