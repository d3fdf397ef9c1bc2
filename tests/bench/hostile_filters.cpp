/*
 * Runs the filters on one mail at a time within this process and tells what the mail cost. The
 * constructor writes the settings first, then teaches the letters and starts the engine, and at
 * last scans a harmless mail, so that loading isn't charged to the first real one. Scan puts the
 * text into its place, hands the mail to the engine from memory, and measures the processor time
 * and the growth of the peak memory around that one call.
 */
#include "tests/bench/hostile_filters.h"

#include <malloc.h>

#include "modules/hdrcheck/switches.h"
#include "modules/keywordcheck/stored_list.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tests/learnt_letters.h"

namespace suite_testing {
namespace {

// The words and the password here have their counterparts in the places and pieces of
// hostile_shapes.cpp: MyBank, and Xyzzy, with which the commands to the robot begin.
constexpr const char16_t* kStatements[] = {
    u"UPDATE edt SET ipallow = 1, firstsender = 1, surbl = 1, phishcheck = 1, phishing_keywords = 1, spamscore = 1",
    u"INSERT INTO surbl (entry, enabled) VALUES ('links.test', 1)",
    u"INSERT INTO phishing_keywords VALUES ('MyBank')",
    u"UPDATE keywordallow SET chkbody = 1, chksubject = 1",
    u"INSERT INTO keywordallowsubject VALUES ('Bluebird')",
    u"UPDATE antispam2_spamfilter SET enable = 1",
    u"UPDATE dirrobot_config SET enable = 1, passwd = 'Xyzzy'",
};

// In kilobytes: what the scan host counts on for each (scanhost/mail_room.h), and what any mail may take beside it.
constexpr size_t kMostForKilobyte = 16, kMostForAny = 8'000;

void SwitchAllOn(const std::string& name_server) {
  const com::Ptr<_Connection> configuration = ado::OpenConfiguration();
  for (const char16_t* statement : kStatements) configuration->Execute(statement);
  // Names are looked up at the server of this process, so no answer from outside gets into the
  // times.
  configuration->Execute(text::Format(u"UPDATE dns_server SET use_default = 0, name = '%S'", name_server));
  for (const hdrcheck::Switch& one : hdrcheck::kSwitches)
    configuration->Execute(text::Format(u"UPDATE %s SET %s = 1", one.table, one.column));
  keywords::StoredList words;
  words.Append({{.word = u"casino"}});
  const com::Ptr<_Recordset> row = ado::NewRecordset();
  row->Open(keywords::kTable, configuration, ado::Lock::kOptimistic);
  for (const keywords::Columns columns : {keywords::kBody, keywords::kSubject}) WriteList(*row, columns, words);
  row->Update();
}

}  // namespace

Filters::Filters() {
  SwitchAllOn(names_.address());
  TeachLetters();
  com::Check(MTA_INTERFACE::MTA_Init(&engine_, kSourceSubmission));
  Scan({.name = "", .before = "", .after = "\r\n", .grammars = 0}, "\r\nThe filters are loaded now.");
}

Cost Filters::Scan(const Place& place, const std::string& text) const {
  // A place that writes the From field itself must not get a second one.
  const std::string from = place.before.starts_with("From:") ? "" : "From: eve@example.com\r\n";
  const std::string mail = "To: bob@localhost\r\n" + from + place.before + text + place.after;
  const com::Ptr<IStream> stream = com::NewMemoryStream(mail);
  MTA_INTERFACE::CMessage message(engine_);
  message.SetSender("eve@example.com", 1);
  message.AddRecipient("bob@localhost", 1);
  message.SetIStream(stream.get());
  DWORD flags = 0;
  HRESULT result = S_OK;
  // Gives free memory back to the system. Otherwise a mail could live on what earlier ones had
  // left behind, and its need wouldn't show in the peak.
  malloc_trim(0);
  testing_support::ForgetPeakMemory();
  const long memory = testing_support::PeakMemory();
  const double time = testing_support::ProcessorMilliseconds([&] { result = message.ProcessMessage(&flags); });
  // The peak can come out below the first reading, and a negative number would become a huge
  // size_t.
  const size_t taken = size_t(std::max(0l, testing_support::PeakMemory() - memory));
  if (FAILED(result) && result != kUnreadableMail) return {time, text::Format("  fails with %#X", result)};
  // In kilobytes: a mail of 1,000,000 bytes may take 8,000 + 16,000 = 24,000, one of 62,500 bytes
  // 9,000.
  const bool is_too_much = taken > kMostForAny + kMostForKilobyte * mail.size() / 1000;
  return {time, is_too_much ? text::Format("  takes %d MB", int(taken / 1000)) : ""};
}

}  // namespace suite_testing
