/*
 * Writes and reads the file that carries the rule versions from an updater to the module, and
 * creates the named events that go with it. Both sides find a record by its position alone, so a
 * change of the layout must reach the writer and the reader together.
 */
#include "modules/scorvane/shared/update_context.h"

#include "modules/framework/exception.h"
#include "modules/scorvane/shared/sdk.h"
#include "platform/system/file.h"
#include "platform/system/path.h"

namespace scorvane {
namespace {

// A record: the file's number, low byte first, then its version, filled up with zero bytes.
constexpr size_t kNumberSize = 2;
constexpr size_t kRecordSize = kNumberSize + scoring::kVersionSize;

}  // namespace

RuleVersions VersionsOf(const Scorvane& engine) {
  RuleVersions versions;
  for (int number = 1; number <= scoring::kLastRuleFile; ++number) versions[number - 1] = RuleVersion(&engine, number);
  return versions;
}

bool CreateUpdateContextFile(const std::string& folder, const Scorvane& engine) {
  std::string records;
  for (int number = 1; number <= scoring::kLastRuleFile; ++number) {
    records += std::string{char(number), '\0'} + RuleVersion(&engine, number);
    // Fills the record up with zero bytes so that the next starts on its boundary. With records of
    // 52 bytes, file 12 starts at byte 11 * 52 = 572.
    records.resize(size_t(number) * kRecordSize);
  }
  return sys::ReplaceFile(sys::JoinPath(folder, kUpdateContextFile), records, sys::kGroupFile);
}

RuleVersions ReadUpdateContextFile(const std::string& folder) {
  const std::string records = sys::ReadWholeFile(sys::JoinPath(folder, kUpdateContextFile)).value_or("");
  RuleVersions versions;
  // The division drops a record that was cut off, and the minimum keeps a longer file from running
  // past the array. At 52 bytes a record, 130 bytes give two versions.
  for (size_t i = 0; i < std::min(versions.size(), records.size() / kRecordSize); ++i) {
    // Going through c_str() ends the version at its first zero byte; otherwise the filling would
    // become part of it.
    versions[i] = records.substr(i * kRecordSize + kNumberSize, scoring::kVersionSize).c_str();
  }
  return versions;
}

std::unique_ptr<sys::NamedEvent> CreateSharedEvent(std::u16string_view name, bool manual_reset) {
  auto event = sys::NamedEvent::Create(name, manual_reset);
  if (!event) throw framework::Exception(u"Failed to initialize Event", u"CreateSharedEvent");
  return event;
}

std::unique_ptr<sys::NamedEvent> CreateUpdateEvent() {
  return CreateSharedEvent(u"Global\\ScorvaneUpdateEvent");
}

}  // namespace scorvane
