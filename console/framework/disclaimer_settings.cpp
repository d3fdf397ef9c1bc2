#include "console/framework/disclaimer_settings.h"

#include "console/common/config_database.h"
#include "platform/text/compare.h"
#include "platform/ui/host.h"

namespace console {
namespace {

constexpr int kBlankHtml = 333, kNoText = 377, kEncodingsDiffer = 694;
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
  disclaimer_pos = row->Field(u"disclaimer_pos").Number(kBottom);
  encoding_text = row->Field(u"encoding_text").Number(kUtf8);
  encoding_html = row->Field(u"encoding_html").Number(kUtf8);
}

void DisclaimerSettings::Save() const {
  const com::Ptr<_Recordset> row = OpenRow(id, ado::Lock::kOptimistic);
  const bool is_blank = text::EqualNoCase(html_disclaimer, blank_html);
  row->Field(u"text_disclaimer").SetValue(com::Variant(text_disclaimer));
  row->Field(u"html_disclaimer").SetValue(com::Variant(is_blank ? u"" : html_disclaimer));
  row->Field(u"object_id").SetValue(com::Variant(object_id));
  row->Field(u"object_type").SetValue(com::Variant(object_type));
  row->Field(u"disclaimer_pos").SetValue(com::Variant(disclaimer_pos));
  row->Field(u"encoding_text").SetValue(com::Variant(encoding_text));
  row->Field(u"encoding_html").SetValue(com::Variant(encoding_html));
  row->Update();
}

bool DisclaimerSettings::IsValid() const {
  const bool has_html = html_disclaimer.size() > kLongestEmptyHtml && !text::EqualNoCase(html_disclaimer, blank_html);
  if (text_disclaimer.empty() && !has_html) {
    ui::Warn(kNoText);
    return false;
  }
  if ((encoding_text == kUtf8) != (encoding_html == kUtf8)) {
    ui::ShowError(kEncodingsDiffer);
    return false;
  }
  return true;
}

}  // namespace console
