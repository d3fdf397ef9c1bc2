// An installation whose records go into a logging database of either kind.
#pragma once

#include <algorithm>
#include <thread>

#include "datalog/connection_texts.h"
#include "datalog/schema/schema_test.h"
#include "datalog/testing/records.h"
#include "platform/system/file.h"

namespace datalog_testing {

inline com::Ptr<_Connection> OpenFile(const std::string& path) {
  com::Ptr<_Connection> file = ado::NewConnection({.command_timeout = std::chrono::minutes(1)});
  file->Open(datalog::FileConnectionString(text::FromUtf8(path)));
  return file;
}

// As datalog::Shown gives them. `columns` is a list such as "mto,size".
inline std::string RowsOf(const com::Ptr<_Connection>& database, const std::string& columns, const std::string& from) {
  std::vector<std::u16string> names(1);
  for (const char c : columns) c == ',' ? names.push_back({}) : names.back().push_back(c);
  return datalog::Shown(database->Execute(text::FromUtf8("SELECT * FROM " + from)), names);
}

inline LONG CountOf(const com::Ptr<_Connection>& database, const std::string& from) {
  return database->Execute(text::FromUtf8("SELECT COUNT(*) AS n FROM " + from))->Field(u"n").Number();
}

// Until then the rows lie in files beside the caches.
inline void AwaitCommit() {
  const auto has_rows = [](const sys::FoundFile& file) { return file.size != 0; };
  while (std::ranges::any_of(*sys::FindFiles(DataFile(""), "*-new"), has_rows)) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

inline void LogTimes(const com::Ptr<IDatalogLog>& log, const Sample& sample, int times = 1) {
  const auto bag = sample.Bag();
  for (int i = 0; i < times; ++i) ASSERT_EQ(log->Log(bag.get()), S_OK) << i;
  AwaitCommit();
}

// Only whoever reads or writes the table log_as notices that. Nobody may have the file open.
inline void DamageVerdicts(const std::string& path) {
  const auto number = [&](const char16_t* query) { return OpenFile(path)->Execute(query)->Field(u"n").Number(); };
  const size_t size = number(u"SELECT page_size AS n FROM pragma_page_size");
  const size_t page = number(u"SELECT rootpage AS n FROM sqlite_schema WHERE name = 'log_as'");
  sys::ReplaceFile(path, sys::ReadWholeFile(path)->replace((page - 1) * size, size, size, 'x'));
}

inline void LogEverything() {
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  config.SetNumber(u"Debug", 1);
}

}  // namespace datalog_testing
