// The verdict of a filter module, whose number is the record's kind: a row for each recipient, and one for each entry
// of the list that the module reports.
#include "datalog/records/record.h"

namespace datalog {
namespace {

// Ties a module, found by the record's kind, to the one list type it may report. The name serves
// only the log.
struct NeutralList {
  LONG module;
  LONG type;
  const char16_t* module_name;
};
// Modules 1, 2, 4 and 7 have no entry, so their records pass only with list type 0.
constexpr NeutralList kNeutralLists[] = {
    {3, 1, u"keyword checking"}, {5, 2, u"DNSBL"},       {6, 3, u"SPF"},       {8, 4, u"SURBL"},
    {9, 5, u"FIRSTSENDER"},      {10, 6, u"PHISHCHECK"}, {11, 7, u"SCORVANE"}, {12, 8, u"GREYLISTING"},
};

constexpr LONG kHeaderChecking = 2;  // the one module whose reasons have details
constexpr LONG kFirstDetail = 2001, kLastDetail = 2999;

Entries NeutralListOf(const Record& record) {
  const CDatalogLogContext& log = record.log();
  // The member lVal can be read without a look at vt, for the property is a kCount and must be a
  // VT_I4.
  const LONG type = record[u"NeutralListType"].lVal;
  // Type 0 says that there is no list; what NeutralList holds is not looked at then.
  if (type == 0) return Entries(log);
  const auto* const list = std::ranges::find(kNeutralLists, record.kind(), &NeutralList::module);
  if (list == std::end(kNeutralLists)) {
    LogAndFail(log, u"Failed in LogAS, invalid neutral list type specified [%d].", type);
  }
  // Kind 5 must come with type 2: type 1 fails here, though it is right for kind 3.
  if (list->type != type) {
    LogAndFail(log, u"Failed in LogAS, invalid neutral list type specified [%d] for %s plug-in.", type,
               list->module_name);
  }
  if (record[u"NeutralList"].vt == VT_NULL) {
    LogAndFail(log, u"_vtNeutralList.vt is equal to VT_NULL [%u], but _vtNeutralListType is equal to [%u]", VT_NULL,
               type);
  }
  return record.List(u"NeutralList", u"Neutral List");
}

void CheckReasons(const Record& record) {
  const CDatalogLogContext& log = record.log();
  const LONG module = record.kind(), reason = record[u"ReasonID"].lVal, details = record[u"ReasonDetailsID"].lVal;
  // Module 2 has the reasons 20001 to 20999, and module 12 those from 120001 to 120999.
  const LONG first = module * 10000 + 1, last = module * 10000 + 999;
  log.Info(u"[%d], [%d]", first, last);
  if (reason < first || reason > last) {
    LogAndFail(log, u"Reason ID [%d] falls outside range of valid IDs (%d to %d) for current plug-in ID [%d]", reason,
               first, last, module);
  }
  if (details == 0) return;
  if (module != kHeaderChecking) {
    LogAndFail(log, u"Reason Details ID [%d] is incorrect for plug-in specified [%d]", details, module);
  }
  if (details < kFirstDetail || details > kLastDetail) {
    LogAndFail(log, u"Reason Details ID [%d] falls outside range of valid IDs (%d to %d) for current plug-in ID [%d]",
               details, kFirstDetail, kLastDetail, module);
  }
}

}  // namespace

// The checks and the look at To come before Store, so a record that fails them leaves no rows. The
// function given to Store may run twice, so it only reads what it captures.
void WriteVerdict(Record& record) {
  const Entries neutral = NeutralListOf(record);
  CheckReasons(record);
  const Entries to = record.List(u"To", u"To");
  record.Store([&] {
    for (LONG i = 0; i < to.count(); ++i) {
      // Three recipients and a list of two make three rows in log_as and two in log_as_neutral.
      record.NewMainRow().Set(u"module_id", record.kind()).Set(u"mto", Cut(to.Text(i, 0, u"vtIndividualTo"))).Store();
    }
    for (LONG i = 0; i < neutral.count(); ++i) {
      record.NewRow(u"_neutral")
          .Set(u"entry", Cut(neutral.Text(i, 0, u"vtNeutralString")))
          .Set(u"date", record[u"Date"])
          .Set(u"type", record[u"NeutralListType"])
          .Store();
    }
  });
}

}  // namespace datalog
