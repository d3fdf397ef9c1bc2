#include "datalog/log/hand_shake.h"

#include "datalog/com_class.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

constexpr char16_t kSignOfLife[] = u"ORVELDATALOGServing%d";

// `direction` is "from" or "to".
std::unique_ptr<sys::NamedEvent> OpenSignal(const CDatalogLogContext& log, const char16_t* prefix,
                                            const char16_t* direction) {
  const std::u16string name = text::Format(u"%s%d", prefix, log.instance());
  log.Info(u"Using signal %s attendant event name [%s]", direction, name);
  log.Info(u"Getting handle to signal %s attendant named event...", direction);
  std::unique_ptr<sys::NamedEvent> event = sys::NamedEvent::Create(name, true);
  if (!event)
    LogAndFail(log, u"Cannot get handle to signal %s attendant named event. [%d]", direction, sys::LastError());
  log.Info(u"Signal %s attendant named event handle %s.", direction, event->existed() ? u"acquired" : u"created");
  return event;
}

}  // namespace

std::u16string RequiredText(const CDatalogLogContext& log, const char16_t* name, const char16_t* name_in_log) {
  const std::optional<std::u16string> value = log.ReadRegistryString(name);
  if (!value) LogAndFail(log, u"Cannot read %s value.", name_in_log);
  log.Info(u"%s [%s]", name_in_log, *value);
  return *value;
}

DWORD RequiredNumber(const CDatalogLogContext& log, const char16_t* name) {
  const std::optional<DWORD> value = log.ReadRegistryDword(name);
  if (!value) LogAndFail(log, u"Cannot read m_dw%s value.", name);
  log.Info(u"m_dw%s [%d]", name, *value);
  return *value;
}

CachePaths::CachePaths(const CDatalogLogContext& log)
    : first(text::ToUtf8(RequiredText(log, u"DatalogCache1", u"m_szDatalogCache1"))),
      second(text::ToUtf8(RequiredText(log, u"DatalogCache2", u"m_szDatalogCache2"))) {}

AttendantSignals::AttendantSignals(const CDatalogLogContext& log)
    : from_attendant(OpenSignal(log, u"ORVELDATALOGSignalFromAttendant", u"from")),
      to_attendant(OpenSignal(log, u"ORVELDATALOGSignalToAttendant", u"to")) {}

std::unique_ptr<sys::NamedEvent> HoldSignOfLife(const CDatalogLogContext& log) {
  std::unique_ptr<sys::NamedEvent> event = sys::NamedEvent::Create(text::Format(kSignOfLife, log.instance()), true);
  if (!event) LogAndFail(log, u"Cannot create Service Thread named event. [%d]", sys::LastError());
  return event;
}

bool HasSignOfLife(LONG instance) {
  return sys::NamedEvent::Open(text::Format(kSignOfLife, instance)) || sys::LastError() != ERROR_FILE_NOT_FOUND;
}

}  // namespace datalog
