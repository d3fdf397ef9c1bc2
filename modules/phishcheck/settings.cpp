#include "modules/phishcheck/settings.h"

#include "modules/framework/text.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace phishcheck {
namespace {

constexpr LONG kDefaultCacheLife = 345'600'000;

std::set<std::u16string> ReadKeywords(framework::CModuleContext& context) {
  std::set<std::u16string> keywords;
  const auto records = context.db_config().Query(u"SELECT entry FROM phishing_keywords");
  for (; !records->Eof(); records->MoveNext()) {
    const std::u16string keyword = text::ToLowerAscii(records->Field(u"entry").Text());
    LogInfo(context, u"Phishing Keyword [%s]", keyword);
    keywords.insert(keyword);
  }
  return keywords;
}

}  // namespace

void Settings::Load(framework::CModuleContext& context) {
  const framework::OrvelQlDbConfig& database = context.db_config();
  is_enabled = database.IsModuleEnabled(u"phishcheck", u"edt");
  checks_keywords = database.IsModuleEnabled(u"phishing_keywords", u"edt");
  checks_blocklist = database.IsModuleEnabled(u"blocklist", u"edt");
  const auto row =
      database.Query(u"SELECT phishcheck_config.phishcheckcachettl, edt.blocklistpath FROM edt, phishcheck_config");
  if (!row->Eof()) blocklist_path = text::ToUtf8(row->Field(u"blocklistpath").Text());
  key_string = text::ToUtf8(context.reg_config().ReadString(u"PhishKeyString").value_or(u""));

  LogInfo(context, u"Phishcheck AP Status: [%s]", framework::Enabled(is_enabled));
  LogInfo(context, u"Phishcheck (Keywords) AP Status: [%s]", framework::Enabled(checks_keywords));
  LogInfo(context, u"Phishcheck (Blocklist) AP Status: [%s]", framework::Enabled(checks_blocklist));
  LogInfo(context, u"Phishcheck (Blocklist) Path: [%s]", text::FromUtf8(blocklist_path));
  LogInfo(context, u"Phishcheck (Blocklist) CacheTTL: [%d]",
          row->Eof() ? 0 : row->Field(u"phishcheckcachettl").Number(kDefaultCacheLife));
  keywords = ReadKeywords(context);
}

}  // namespace phishcheck
