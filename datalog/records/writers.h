// The kinds of records, and what makes rows of each. A writer reads all properties, checks them, and only then stores
// the rows, one by one: those before a failure stay.
#pragma once

#include <vector>

#include "datalog/datalog.h"

namespace datalog {

class LogEngine;
class Record;

struct Property {
  enum Use {
    kDate,      // must be a date
    kText,      // must be a text, and is cut
    kSubject,   // the same, and gives the column clean_subject too
    kLongText,  // whatever converts to a text, whole
    kCount,     // must be a VT_I4
    kAsRead,    // its column converts it
    kOptional,  // NULL when it is missing
  };

  const char16_t* name;
  Use use = kAsRead;
  const char16_t* column = nullptr;  // of the main rows
};

struct Writer {
  LONG instance;
  LONG first_kind, last_kind;
  const char16_t* name;   // in the log
  const char16_t* group;  // of its properties' names
  const char16_t* table;  // of the main rows; the names of the others begin with it
  const std::vector<Property>& properties;
  void (*write)(Record& record);
};

const Writer* FindWriter(LONG instance, LONG kind);  // null when the instance has no such records
// The reason of a failure is logged.
bool WriteRecord(LogEngine& engine, const Writer& writer, LONG kind, IDatalogPropertyBag& bag);

void WriteVerdict(Record& record);
void WriteReceivedMail(Record& record);
void WriteSentMail(Record& record);
void WriteArchivedInbound(Record& record);
void WriteArchivedOutbound(Record& record);
void WriteReceivedFax(Record& record);
void WriteSentFax(Record& record);
void WriteSms(Record& record);
void WriteArchive(Record& record);
void WriteScan(Record& record);

}  // namespace datalog
