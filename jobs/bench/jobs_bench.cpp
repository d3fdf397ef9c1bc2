// What the exchange between servers costs: whole rounds by the size of lists and token files, an import beside the
// tools that do the same and beside mail, and the transfer of a large file.
//
//   jobs_bench [transfer|rounds|import]
#include <filesystem>

#include "jobs/jobslib/jobslib.h"
#include "jobs/jobslib/list_jobs.h"
#include "jobs/jobslib/transfer_jobs.h"
#include "jobs/testing/server.h"
#include "outside/spamcore/testing/training.h"
#include "platform/testing/measure.h"
#include "platform/testing/web_server.h"
#include "tests/served_suite.h"

namespace {

using namespace jobs;
using namespace jobs_testing;
using testing_support::Milliseconds;
using Server = BasicServer<suite_testing::ServedSuite>;

constexpr int kImportedRows = 100'000;

// Throws, so that a step that fails ends the run through main instead of adding a meaningless time
// to the results.
void Require(bool condition, const std::string& what) {
  if (!condition) throw std::runtime_error(what + " has failed");
}

double TimeOfCommand(const std::string& command) {
  return Milliseconds([&] { Require(Shell(command).exit_code == 0, command); });
}

// The log may hold the end of an earlier chain, so its length is noted first and kCompleted is
// searched for only behind that point. A chain that fails quickly would otherwise pass for a fast
// one.
double TimeOfChain(Server& server, CJobManager* (*factory)()) {
  const size_t start = server.Enter().LogOf().size();
  const LibraryLog log;
  const std::unique_ptr<CJobManager> manager(factory());
  const double time = Milliseconds([&] { manager->Start(), manager->WaitForCompletion(); });
  Require(server.LogOf().find(kCompleted, start) != std::string::npos, "A chain");
  return time;
}

// Runs a single job without its chain. Nothing has filled the parameters then, so they are read
// from the settings here, and a job that needs a file name gets it from the caller.
double TimeOfJob(Server& server, CAbstractJob&& job, const std::string& remote_file = "") {
  server.Enter();
  CJobParameters parameters;
  Require(parameters.Initialize(true), "Reading the settings");
  parameters.remote_file = remote_file;
  return Milliseconds([&] { Require(job.Execute(&parameters), job.GetName()); });
}

// Teaches the words numbered from first on, 50 to a text. The count must be a multiple of 50: with
// 120 there would be two texts, and word 100 would need a third.
void Learn(Server& server, int first, int count) {
  std::vector<std::string> texts(count / 50);
  for (int i = 0; i < count; ++i) {
    std::string& text = texts[i / 50] += " word";
    // Writes the number in base 26 with the lowest digit first: 1 gives "wordb", 26 gives "wordab"
    // and 0 plain "word". Equal numbers give equal words on both slaves, which is what makes the
    // shared half.
    for (int rest = first + i; rest > 0; rest /= 26) text += char('a' + rest % 26);
  }
  server.Enter();
  Require(
      spamcore_testing::Teach(spamcore_testing::Files().spam, texts) == S_OK && spamcore_testing::MakeWeights() == S_OK,
      "Learning");
}

// Each slave has so many rows in each list and so many words, half of them in common with the other.
double TimeOfRound(int rows, int words) {
  Server master, slaves[2];
  master.BecomeMaster("mx0 mx1");
  for (int i = 0; i < 2; ++i) {
    slaves[i].BecomeSlave(master.address(), "mx" + std::to_string(i));
    // The second slave starts halfway through the first one's range: of 10,000 rows, one begins at
    // 0 and the other at 5,000.
    if (rows > 0) slaves[i].FillLists(i * rows / 2, rows);
    if (words > 0) Learn(slaves[i], i * words / 2, words);
  }
  // A braced list is evaluated from left to right, so both uploads are done before the merge and
  // the merge before the downloads. Each chain needs what the ones before it have left.
  const double times[] = {TimeOfChain(slaves[0], UploadJobMgrFactory), TimeOfChain(slaves[1], UploadJobMgrFactory),
                          TimeOfChain(master, MergeJobMgrFactory), TimeOfChain(slaves[0], DownloadJobMgrFactory),
                          TimeOfChain(slaves[1], DownloadJobMgrFactory)};
  DWORD filterable, spam, good, tokens;
  // Counts the tokens in what the second slave has just downloaded, which is the merged file and
  // not its own.
  SpamcoreLW::FilterableWeightsFile(slaves[1].Path("Data/weights.bsp").c_str(), &filterable, &spam, &good, &tokens);
  std::printf(
      "%6d rows, %7d words (%7u tokens merged): uploads %.0f and %.0f, merge %.0f, downloads %.0f and %.0f ms\n", rows,
      words, tokens, times[0], times[1], times[2], times[3], times[4]);
  return times[0] + times[1] + times[2] + times[3] + times[4];
}

void MeasureRounds() {
  // Growth in step with the size would give 10, so the target of 13 leaves 30 percent for whatever
  // grows faster. The other lists or tokens are left out, to keep the two costs apart.
  const double few_rows = TimeOfRound(10'000, 0), many_rows = TimeOfRound(100'000, 0);
  std::printf("Ten times the rows: %.1f times as long (target: 13)\n", many_rows / few_rows);
  const double few_tokens = TimeOfRound(0, 100'000), many_tokens = TimeOfRound(0, 1'000'000);
  std::printf("Ten times the tokens: %.1f times as long (target: 13)\n", many_tokens / few_tokens);
}

// Mail of a blocked sender goes through the server while it imports.
void MeasureImportBesideMail(const std::string& file) {
  Server server;
  server.Block("('eve@example.net', 5, '')");
  server.Start();
  // One mail goes through before the import begins, so the time of the first delivery does not
  // count as the slowest.
  server.Deliver({});
  std::filesystem::copy(file, server.Path("Data/transfer/blacklist.xml"));
  double import = 0, longest = 0;
  int mails = 0, unscanned = 0;
  // The thread writes import, which is read only after the loop has seen the thread end.
  sys::Thread importer([&] { import = TimeOfJob(server, CListImportJob("import", kBlacklist)); });
  // A wait of 0 merely asks whether the import still runs, so mails follow one another without a
  // pause until it is over.
  for (; !sys::WaitFor(importer, 0); ++mails) {
    // The sender is blocked, so a mail that comes back without a tag has passed unscanned and adds
    // 1.
    const auto deliver = [&] { unscanned += !suite_testing::IsTagged(server.Deliver({.from = "eve@example.net"})); };
    longest = std::max(longest, Milliseconds(deliver));
  }
  // A tenth of the import, but at least 200 ms: an import of 5,000 ms allows 500, one of 1,000 ms
  // still 200.
  std::printf("Beside an import of %.0f ms: %d mails, the slowest %.0f ms (target: %.0f), %d unscanned\n", import,
              mails, longest, std::max(200., import / 10), unscanned);
  server.Stop();
}

void MeasureImport() {
  Server source, ours, theirs;
  source.FillLists(0, kImportedRows);
  // The exported file carries this name, as blacklist_mx.xml below; the import reads it as
  // blacklist.xml.
  ConfigKey().SetText(kServerName, u"mx");
  TimeOfJob(source, CListExportJob("export", kBlacklist));
  const std::string file = source.Path("Data/transfer/blacklist_mx.xml"), csv = source.Path("rows.csv");
  TimeOfCommand("sqlite3 -csv " + source.Path("config.mdb") + " 'SELECT * FROM antispam2_blacklist' > " + csv);
  std::filesystem::copy(file, ours.Path("Data/transfer/blacklist.xml"));

  const double import = TimeOfJob(ours, CListImportJob("import", kBlacklist));
  // Checked before the times are compared, since an import that lost rows would look fast.
  Require(ours.Blocked() == source.Blocked(), "The import");
  // Reading the XML and inserting the rows are timed apart, and their sum is the measure: 900 ms
  // against 100 and 200 makes 3.
  const double xmllint = TimeOfCommand("xmllint --noout " + file);
  const double sqlite =
      TimeOfCommand("sqlite3 " + theirs.Path("config.mdb") + " '.import --csv " + csv + " antispam2_blacklist'");
  std::printf("Import of %d rows: %.0f ms; xmllint %.0f ms, sqlite3 %.0f ms: %.1f times as long (target: 3)\n",
              kImportedRows, import, xmllint, sqlite, import / (xmllint + sqlite));
  MeasureImportBesideMail(file);
}

long PeakMemoryOf(Server& server, const std::string& program) {
  for (const pid_t process : server.Hosts()) {
    const std::string command = sys::ReadWholeFile("/proc/" + std::to_string(process) + "/cmdline").value_or("");
    // The arguments in cmdline are separated by zero bytes, so c_str() ends after the program's
    // path. A process that has gone meanwhile reads as empty and is passed over.
    if (command.c_str() == server.Path(program)) return testing_support::PeakMemory(process);
  }
  throw std::runtime_error(program + " does not run");
}

// The jobs run in this process, so its memory stands for that of the transfer service.
void MeasureTransfer() {
  Server master, slave;
  master.BecomeMaster("mx");
  slave.BecomeSlave(master.address(), "mx");
  const testing_support::WebServer lighttpd;
  for (const int megabytes : {1, 100}) {
    const std::string name = text::Format("mx_%d.zip", megabytes), path = slave.Path("Data/transfer/" + name);
    // The web server gets a copy of the same bytes for curl. The sync leaves no unwritten data of
    // this file to be flushed during the timed upload.
    TimeOfCommand(text::Format("head -c %dM /dev/urandom > %s && cp %s %s && sync %s", megabytes, path, path,
                               lighttpd.folder(), path));
    // Starts the peak afresh for this size, after the preparations.
    testing_support::ForgetPeakMemory();
    const double up = TimeOfJob(slave, CTransferJob("upload", BG_JOB_TYPE_UPLOAD), name);
    // The download writes to the same path, so the source of the upload goes first.
    sys::DeleteFile(path);
    const double down = TimeOfJob(slave, CTransferJob("download", BG_JOB_TYPE_DOWNLOAD), name);
    // The sync counts in curl's time, so that its file has reached the disk too.
    const double curl = TimeOfCommand(
        text::Format("curl -sf --noproxy '*' -o %s.curl %s && sync %s.curl", path, lighttpd.Url(name), path));
    std::printf("%3d MB: up %.0f ms, down %.0f ms, curl %.0f ms: %.1f times as long (target for 100 MB: 2); ",
                megabytes, up, down, curl, down / curl);
    std::printf("peak memory %ld kB, of the web server %ld kB\n", testing_support::PeakMemory(),
                PeakMemoryOf(master, "publisher"));
  }
}

}  // namespace

// Without an argument all three parts run. A word that names none of them runs nothing and still
// returns 0; an exception skips the parts that remain.
int main(int count, char** arguments) {
  const auto is_wanted = [&](std::string_view part) { return count == 1 || part == arguments[1]; };
  try {
    if (is_wanted("transfer")) MeasureTransfer();
    if (is_wanted("rounds")) MeasureRounds();
    if (is_wanted("import")) MeasureImport();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
