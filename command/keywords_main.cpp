// ./quillon keywords: shows and replaces the two lists of keyword checking, which the database holds as bytes.
#include <cstdio>
#include <ranges>

#include "command/output.h"
#include "modules/keywordcheck/condition_line.h"
#include "outside/relayproxy/relayproxy.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

// The name stands in front of each failure that Fail and RunCommand write.
constexpr char kCommand[] = "keywords";
constexpr char kUsage[] =
    "usage: ./quillon keywords subject|body         print the list\n"
    "       ./quillon keywords subject|body FILE    replace it: each line is a word, a phrase or a condition\n";

// Print only reads from this recordset. Replace needs the optimistic lock, because it writes into
// the row and then calls Update.
com::Ptr<_Recordset> OpenSettings() {
  const com::Ptr<_Connection> connection = ado::OpenConfiguration();
  com::Ptr<_Recordset> row = ado::NewRecordset();
  row->Open(keywords::kTable, connection, ado::Lock::kOptimistic);
  return row;
}

int Print(keywords::Columns columns) {
  for (const keywords::KeywordCondition& condition : ReadList(*OpenSettings(), columns).Conditions())
    Say(text::ToUtf8(WriteConditionLine(condition)));
  return 0;
}

// Throws for a file of which something would be lost.
keywords::StoredList ReadLines(std::u16string_view lines) {
  if (lines.find(u'\0') != lines.npos) throw std::runtime_error("the file is no text in UTF-8");
  // A byte order mark would otherwise be handed on as the first character of the first line.
  if (lines.starts_with(u'\uFEFF')) lines.remove_prefix(1);
  keywords::StoredList list;
  int number = 0;
  // Split also yields empty pieces, so `number` matches the line numbers that an editor shows. An
  // empty file yields no piece at all, and the list stays as it was made.
  for (const auto units : std::views::split(lines, u'\n')) {
    const auto line = keywords::ReadConditionLine(text::Trim(std::u16string_view(units.begin(), units.end())));
    ++number;
    if (line.has_stray_operator) {
      throw std::runtime_error(
          text::Format("line %d has an AND, OR or NOT that joins no two terms; put a phrase in quotes", number));
    }
    if (!list.Append(line.condition)) throw std::runtime_error(text::Format("the list is full at line %d", number));
  }
  return list;
}

int Replace(keywords::Columns columns, const std::string& lines) {
  // The whole file is turned into a list before the database is opened. A line that throws
  // therefore leaves the stored list untouched.
  const keywords::StoredList list = ReadLines(text::FromAnsi(lines));
  const com::Ptr<_Recordset> row = OpenSettings();
  WriteList(*row, columns, list);
  row->Update();
  // The refresh must follow Update, or whoever reloads on it could still read the old list. If it
  // fails, the command fails too, although the new list is already stored.
  com::Check(CTriggerRefresh().triggerGlobalRefresh());
  Say(text::Format("Words and phrases in the list: %d.", int(list.size())));
  return 0;
}

}  // namespace

int main(int count, char** arguments) {
  // With any other number of arguments the place stays empty, which the next test answers with the
  // usage text and exit code 2.
  const std::string_view place = count == 2 || count == 3 ? arguments[1] : "";
  if (place != "subject" && place != "body") {
    std::fputs(kUsage, stderr);
    return 2;
  }
  const keywords::Columns columns = place == "body" ? keywords::kBody : keywords::kSubject;
  if (count == 2) return RunCommand(kCommand, [&] { return Print(columns); });
  const std::string file = arguments[2];
  // Read before RunCommand changes the account, so the caller's own rights decide whether the file
  // can be opened.
  const std::optional<std::string> lines = sys::ReadWholeFile(file);
  if (!lines) return Fail(kCommand, text::Format("%s cannot be read: %S", file, sys::ErrorText(sys::LastError())));
  return RunCommand(kCommand, [&] { return Replace(columns, *lines); });
}
