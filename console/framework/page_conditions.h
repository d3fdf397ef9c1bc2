// For pages that a sheet has only in some installations. The condition is asked whenever the sheet opens:
//
//   const PagePlace kPlace(SheetId::kAntiSpamSettings, 5, MakePageIf<CPageGlobalActions, HasGlobalActions>);
#pragma once

#include "console/common/settings.h"
#include "console/framework/filter_node.h"
#include "platform/text/compare.h"

namespace console {

template <class Page, bool (*condition)(const CSnapinNode&)>
std::unique_ptr<CMMCPropertyPage> MakePageIf(CSnapinNode& node) {
  return condition(node) ? MakePage<Page>(node) : nullptr;
}

// The mail server is of a kind that calls the scan host itself, without the SMTP service's events.
inline bool RunsInTransport() {
  return g_consoleSettings.m_isExchange2007 || g_consoleSettings.m_isExchange2010;
}

// Only such mail gets a disclaimer.
inline bool CanMailLeave() {
  return RunsInTransport() || !g_consoleSettings.ReadRegString(u"Smtp", u"NextHop").value_or(u"").empty();
}

inline bool HasFirstActionPage(const CSnapinNode& filter) {
  return dynamic_cast<const CFilterNode&>(filter).HasFirstActionPage();
}
inline bool HasGlobalActions(const CSnapinNode&) {
  return RunsInTransport() ? g_consoleSettings.m_isMailboxServer : g_consoleSettings.m_exchangeMode != 0;
}
inline bool HasOwnUserList(const CSnapinNode&) {
  return text::EqualNoCase(g_consoleSettings.m_userMode, u"ADO");
}
inline bool HasBindings(const CSnapinNode&) {
  return !RunsInTransport();
}

}  // namespace console
