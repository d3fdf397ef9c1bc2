/*
 * Reads whether the perimeter server is elsewhere and which addresses are listed for it, then
 * picks between a box with that list and a warning. Reading is finished before any box opens, and
 * a failure on the way is only logged. The log lines carry the name of the calling page, so its
 * steps can be told from those of others.
 */
#include "console/filters/perimeter_notice.h"

#include "console/common/config_database.h"
#include "console/common/failure.h"
#include "console/common/settings.h"
#include "platform/ui/host.h"

namespace console {
namespace {

struct Perimeter {
  bool is_elsewhere = false;
  std::u16string servers;
};

Perimeter GetPerimeterServerSettings(const char16_t* page) {
  const auto log = [page](const char16_t* step) {
    g_consoleSettings.Log(kInfo, u"%s::GetPerimeterServerSettings() %s", page, step);
  };
  Perimeter perimeter;
  log(u">>");
  log(u"- loading T_EDT settings...");
  perimeter.is_elsewhere = OpenConfig(u"SELECT * FROM edt")->Field(u"notperimetersmtp").Number(0) > 0;
  log(u"- loading T_EDT settings...ok");
  log(u"- loading T_PRMTRSMTP settings...");
  // Each address brings its own line break in front, so the list starts on a fresh line. No rows
  // leave the text empty, which ShowPerimeterNotice tests before it opens the box.
  for (const auto rows = OpenConfig(u"SELECT * FROM perimetersmtpservers"); !rows->Eof(); rows->MoveNext())
    perimeter.servers += u"\n" + rows->Field(u"ip").Text();
  log(u"- loading T_PRMTRSMTP settings...ok");
  if (perimeter.servers.empty()) log(u"- nothing to load");
  log(u"<<");
  return perimeter;
}

}  // namespace

void ShowPerimeterNotice(const PerimeterNotice& notice) {
  Perimeter perimeter;
  if (const auto failure = FailureOf([&] { perimeter = GetPerimeterServerSettings(notice.page); })) {
    g_consoleSettings.Log(kError,
                          u"%s::GetPerimeterServerSettings: Error getting perimeter smtp servers settings (0x%X) %s",
                          notice.page, failure->code, failure->reason);
  } else if (perimeter.is_elsewhere) {
    g_consoleSettings.Log(kInfo, u"%s::OnApply() - server is on perimeter", notice.page);
    if (!perimeter.servers.empty()) ui::Inform(notice.behind_others, perimeter.servers);
  } else {
    ui::Warn(notice.at_perimeter);
    g_consoleSettings.Log(kInfo, u"%s::OnApply() - server is not on perimeter", notice.page);
  }
}

}  // namespace console
