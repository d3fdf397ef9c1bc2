// An installation whose logging database gets records through the real transfer, and the reports that are made of them.
#pragma once

#include <filesystem>

#include "datalog/testing/log_scene.h"
#include "outside/reportviewer/catalogue.h"
#include "platform/testing/occurrences.h"

namespace reports_testing {

constexpr double kMarch2 = 46083;  // of 2026, a Monday

// Gives a date as days with a fraction: At(1, 6) is 46083 + 1 + 0.25 = 46084.25.
constexpr double At(int days_later, int hour = 12, int minute = 0, int second = 0) {
  return kMarch2 + days_later + ((hour * 60 + minute) * 60 + second) / 86400.0;
}

struct Mail {
  double date = At(0);
  std::string from = "ann@example.com";
  std::string to = "bob@localhost";
  std::string subject = "lunch";
  LONG size = 1536;
};

struct Verdict {
  double date = At(0);
  std::string from = "eve@example.net";
  std::string to = "bob@localhost";
  std::string subject = "Cheap";
  // Fill derives the module from this number by dividing by 10000, so a test chooses the module
  // through the reason.
  LONG reason = 30001;  // of the module 3
  LONG action = 0x20;
};

struct Records {
  std::vector<Mail> received = {}, sent = {};
  std::vector<Verdict> verdicts = {};
};

using testing_support::Occurrences;

// A test first calls Transfer with its records and then compares the text from Html or Csv.
// Failures and empty reports come back as text too, so they are compared in the same way.
class ReportScene : public datalog::LoggingDatabase {
 protected:
  ReportScene() { backend_.path = PathOf("Data/reports.mdb"); }

  // Each mail has an attachment, and each verdict an entry of its neutral list.
  void Transfer(const Records& records) {
    StoreSettings();
    const std::string cache = datalog_testing::DataFile("cache1.chc");
    // The connection is a temporary and is let go at the end of this statement, before the manager
    // starts to transfer.
    Fill(datalog_testing::OpenFile(cache), records);
    const auto manager = datalog_testing::NewManager();
    for (int i = 0; i < 2; ++i) com::CheckDescribed(manager->Transfer());
  }

  // The file's content; "nothing" when there is nothing to report, and "nothing3" for three mails without spam. Sorted
  // by its first column unless said otherwise.
  std::string Html(std::string_view name, ReportParams request = {}) const {
    // The result is dereferenced at once, so `name` must be that of an existing report.
    const viewer::Report& report = *viewer::FindReport(name);
    if (request._bsFilename.empty()) request._bsFilename = PathOf("report.html");
    if (request.uiSortBy == kNotSorted) request.uiSortBy = report.columns.front().sort_key;
    try {
      const viewer::Outcome outcome = viewer::Write(report, *viewer::StartEngine(), &request);
      // The number is appended as it comes, which makes "nothing3" out of three mails without
      // spam.
      if (!outcome.is_written) return "nothing" + text::ToUtf8(outcome.mails_without_spam);
    } catch (const _com_error& error) {
      return "failed: " + text::ToUtf8(error.Description());
    }
    return sys::ReadWholeFile(text::ToUtf8(request._bsFilename)).value_or("no file");
  }
  // Without its head line, and with "|" at the end of each other line.
  std::string Csv(std::string_view name, ReportParams request = {}) const {
    request.uiOutput = kReportAsCsv;
    std::string lines = Html(name, request);
    // "nothing" has no line end, so it passes through both steps unchanged.
    if (const size_t head = lines.find("\r\n"); head != lines.npos) lines.erase(0, head + 2);
    // The search goes on from the "|" just written: "a\r\nb\r\n" becomes "a|b|".
    for (size_t at = 0; (at = lines.find("\r\n", at)) != lines.npos;) lines.replace(at, 2, "|");
    return lines;
  }

 private:
  void Fill(const com::Ptr<_Connection>& cache, const Records& records) {
    const auto value = [](const std::string& text) { return com::Variant(text::FromUtf8(text)); };
    // Binds `values` to the question marks in order and puts `rest` behind them as literal SQL.
    // Together they must match the columns named in `into`. The list starts with one mark, so
    // `values` must not be empty.
    const auto insert = [&](const std::string& into, const std::vector<com::Variant>& values, const char* rest) {
      std::string places = "?";
      for (size_t i = 1; i < values.size(); ++i) places += ", ?";
      ado::NewCommand(cache, text::Format(u"INSERT INTO %S VALUES (%S, %S)", into, places, rest))->Execute(values);
    };
    ado::Transaction transaction(cache);
    for (const std::string table : {"log_in", "log_out"}) {
      for (const Mail& mail : table == "log_in" ? records.received : records.sent) {
        // The domain is that of the other party: the sender of received mail, the recipient of
        // sent mail. For an address without "@", npos + 1 wraps to 0 and the whole text is taken.
        const std::string& other = table == "log_in" ? mail.from : mail.to;
        const com::Variant id(++last_id_);
        insert(table + " (id, date, mfrom, mto, domains, clean_subject, size, full_subject, attach_count)",
               {id, com::Variant(mail.date), value(mail.from), value(mail.to), value(other.substr(other.find('@') + 1)),
                value(mail.subject), com::Variant(mail.size)},
               "'', 1");
        // Uses the id of its mail, as the neutral entry below uses that of its verdict.
        insert(table + "_att (id, attid, filename, attsize)", {id}, "0, 'a.txt', 1");
      }
    }
    for (const Verdict& verdict : records.verdicts) {
      const com::Variant id(++last_id_), date(verdict.date);
      insert(
          "log_as (id, date, mfrom, mto, subject, module_id, reason_id, action_id, action_details, reason_details_id)",
          {id, date, value(verdict.from), value(verdict.to), value(verdict.subject),
           com::Variant(verdict.reason / 10000), com::Variant(verdict.reason), com::Variant(verdict.action)},
          "'', 0");
      insert("log_as_neutral (id, date, type, entry)", {id, date}, "1, 'word'");
    }
    transaction.Commit();
  }

  // Shared by mails and verdicts and never reset, so ids do not repeat within a scene, even over
  // several transfers.
  LONG last_id_ = 0;
};

}  // namespace reports_testing
