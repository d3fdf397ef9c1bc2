// A message's records for the data log are written when it has left the chain: the next one need not wait for the file.
#pragma once

#include <vector>

#include "datalog/datalog.h"
#include "mta/bag.h"

// VT_UNKNOWN: the engine puts an empty list into the bag of each message.
constexpr char16_t ORVEL_MTA_LateRecords[] = u"ORVEL_MTA_LateRecords";

struct LateRecords final : com::Object<IUnknown> {
  struct Record {
    com::Ptr<IDatalogLog> log;
    com::Ptr<IDatalogPropertyBag> content;
  };
  std::vector<Record> records;
};

// Without a list the record is written now. With one, what fails later stands in the engine's log.
inline HRESULT LogLate(IPropertyBag* message, const LateRecords::Record& record) {
  const auto list = ReadProperty(message, ORVEL_MTA_LateRecords);
  if (!list) return record.log->Log(record.content.get());
  static_cast<LateRecords*>(list->punkVal)->records.push_back(record);
  return S_OK;
}
