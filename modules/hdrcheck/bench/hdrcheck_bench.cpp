// What header checking adds to a message's way through the engine, and how its time grows with what a sender writes.
// Times are those of the processor, over all threads, in the best of several rounds: all else is what the machine did
// beside it. The look-up of a domain is given as it passes on the clock.
#include <libxml/HTMLparser.h>
#include <malloc.h>
#include <sys/mman.h>

#include <cmath>
#include <cstdio>
#include <ctime>
#include <thread>

#include "modules/hdrcheck/searches.h"
#include "modules/hdrcheck/suspicious_url.h"
#include "modules/hdrcheck/switches.h"
#include "mta/properties.h"
#include "mta/testing/engine.h"
#include "outside/tagstrip/tagstrip.h"
#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/measure.h"
#include "platform/testing/repeat.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using testing_support::RepeatUpTo;

using namespace mta_testing;

// Seconds and nanoseconds are joined into microseconds: 2 s and 500,000 ns give 2,000,500.
double ClockMicroseconds(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return double(time.tv_sec) * 1e6 + double(time.tv_nsec) / 1e3;
}

// Returns the shortest round, since disturbances can only add time. The start value is far above
// what a round takes and stays if there are no rounds. Work that waits needs another clock than
// the default, which stands still while the process sleeps.
template <class Run>
double Best(int rounds, const Run& run, clockid_t clock = CLOCK_PROCESS_CPUTIME_ID) {
  double best = 1e12;
  for (int round = 0; round < rounds; ++round) {
    const double start = ClockMicroseconds(clock);
    run();
    best = std::min(best, ClockMicroseconds(clock) - start);
  }
  return best;
}

// For these figures smaller is better, and a value equal to the target still meets it. A miss is
// printed but does not change how the program ends.
void Print(const std::string& figure, double value, double target) {
  std::printf("%-62s %6.2f, target %.1f: %s\n", figure.c_str(), value, target, value <= target ? "met" : "MISSED");
}

// The number goes into both the address and the text, so that no two links of a page are alike.
std::string Link(int number) {
  return text::Format(
      "<p>Read more about our <b>winter offers</b> and the new collection, which you will find in all our shops from "
      "Monday on: <a href=\"https://news.example.com/c/%d?from=newsletter&amp;to=ann@example.org\" "
      "style=\"color:#333333\">offer %d</a></p>\r\n",
      number, number);
}

// Takes a size_t so that MeasureGrowth can use it as a maker of pages, with the number of links as
// the size.
std::string Newsletter(size_t links) {
  std::string page = "<html><head><title>News</title></head><body>\r\n";
  for (size_t i = 0; i < links; ++i) page += Link(int(i));
  return page + "</body></html>\r\n";
}

// Ends inside the header. `body` has to go on with further fields or with the empty line that
// closes the header, which is why the short text below begins with a line end.
std::string MailWith(const std::string& body) {
  return "Message-ID: <1@example.com>\r\nFrom: Ann <ann@example.com>\r\nTo: bob@localhost\r\nSubject: The meeting\r\n" +
         body;
}
std::string HtmlMail(const std::string& page) {
  return MailWith("Content-Type: text/html; charset=utf-8\r\n\r\n" + page);
}

// The runs fall as the mails grow, which keeps a round of the large one bearable. The short text
// has to stay first: MeasureMails knows it by its address, and MeasureLookup takes it by its
// index.
const struct {
  const char* name;
  std::string text;
  int runs;
} kMails[] = {
    {"short text", MailWith("\r\nSee you at five in the library.\r\n"), 2'000},
    {"newsletter with 100 links", HtmlMail(Newsletter(100)), 500},
    {"attachment of 10 MB",
     MailWith("Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\n" +
              RepeatUpTo("This is the report on last year. ", 200) +
              "\r\n--b\r\nContent-Type: "
              "application/pdf; name=a.pdf\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
              RepeatUpTo(std::string(76, 'Q') + "\r\n", 10'000'000) + "--b--\r\n"),
     5},
};

class Scene {
 public:
  Scene() { connection_->Open(u"Data Source=" + text::FromUtf8(sys::JoinPath(installation_.folder(), "config.mdb"))); }

  // Of all checks only these are on.
  void Choose(const std::vector<std::u16string>& checks) const {
    // Writes every switch, those not named as 0, so nothing is left from an earlier choice.
    for (const hdrcheck::Switch& one : hdrcheck::kSwitches)
      Execute(text::Format(u"UPDATE %s SET %s = %d", one.table, one.column, std::ranges::count(checks, one.column)));
  }
  // But for the one that asks name servers.
  void ChooseAll() const {
    std::vector<std::u16string> checks;
    for (const hdrcheck::Switch& one : hdrcheck::kSwitches) checks.push_back(one.column);
    // Its time would be mostly waiting for an answer; MeasureLookup measures it by itself.
    std::erase(checks, u"checkdnslookup");
    Choose(checks);
  }
  void Execute(std::u16string_view statement) const { connection_->Execute(statement); }
  void LogAll() const { installation_.LogAll(); }

 private:
  // Declared before the connection because the constructor opens the database in this folder.
  // Members are destroyed in reverse, so the connection goes before the installation it reads
  // from.
  const EngineInstallation installation_;
  const com::Ptr<_Connection> connection_ = ado::NewConnection();
};

// Microseconds for a message through a module that does nothing and the given ones.
double Cost(const std::vector<std::string>& modules, const std::string& mail, int runs,
            clockid_t clock = CLOCK_PROCESS_CPUTIME_ID) {
  // Made anew for each measurement, after the caller has set the switches in the database.
  const TestEngine engine({{.name = "nothing"}}, kSourceSubmission, modules);
  const auto send = [&] {
    TestMessage message(engine, {.text = mail});
    com::Check(message.Process());
    // The script notes the calls made to it. Without this the notes would pile up over thousands
    // of messages and be measured too.
    engine.script().calls.clear();
    return message.Get(ORVEL_ASEMSGPROPS_SPAM).iVal == VARIANT_TRUE;
  };
  // This first message is sent before the clock starts, so what happens just once is not in the
  // figure.
  if (send()) std::puts("This mail is spam: not all checks run.");
  return Best(
             7,
             [&] {
               for (int i = 0; i < runs; ++i) send();
             },
             clock) /
         runs;
}

void MeasureMails(const char* log) {
  for (const auto& mail : kMails) {
    // Both go through the same chain with the module that does nothing, so the difference is what
    // header checking adds.
    const double bare = Cost({}, mail.text, mail.runs), checked = Cost({"hdrcheck"}, mail.text, mail.runs);
    std::printf("%s, %s: %.0f microseconds through the bare chain, %.0f with all checks\n", mail.name, log, bare,
                checked);
    // Compares the address, which works because the loop binds a reference to the array's own
    // element. The target applies to this one case; the other mails are printed for information.
    if (&mail == kMails && std::string(log) == "log off")
      Print("Short text, with all checks to without", checked / bare, 3);
  }
}

// The cost is a difference: the same mail through the same module, first with no check on and then
// with the look-up alone. It is taken by the monotonic clock because the wait for the answer uses
// no processor time.
void MeasureLookup(const Scene& scene) {
  testing_support::DnsServer names;
  // The domain is the one MailWith gives its sender, so the question gets an answer from this
  // server and does not leave the machine.
  names.Set("example.com", net::DnsType::kA, {{{"example.com", net::DnsType::kA, 60, {"192.0.2.1"}}}});
  scene.Execute(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  scene.Choose({});
  const double without = Cost({"hdrcheck"}, kMails[0].text, 500, CLOCK_MONOTONIC);
  scene.Choose({u"checkdnslookup"});
  std::printf("The look-up of the sending domain: %.0f microseconds\n",
              Cost({"hdrcheck"}, kMails[0].text, 500, CLOCK_MONOTONIC) - without);
}

// Links and pictures together, beside a parser that reads the same page.
void MeasureNewsletter(const Scene& scene) {
  const std::string page = Newsletter(100);
  // Building the tree and freeing it are both in the measured time. HTML_PARSE_NONET keeps the
  // parser from fetching anything.
  const double parser = Best(200, [&] {
    constexpr int kOptions = HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NONET;
    xmlFreeDoc(htmlReadMemory(page.data(), int(page.size()), nullptr, "utf-8", kOptions));
  });
  scene.Choose({});
  // The module's time without any check is taken off below, so that the two tests alone stand
  // against the parser.
  const double without = Cost({"hdrcheck"}, HtmlMail(page), 500);
  scene.Choose({u"enable_encodedip", u"enable_remoteimage"});
  const double tests = Cost({"hdrcheck"}, HtmlMail(page), 500) - without;
  std::printf("Newsletter: %.0f microseconds for links and pictures, %.0f for libxml2\n", tests, parser);
  Print("Newsletter, links and pictures to libxml2's parser", tests / parser, 1);
}

// A kind of page that can be made in any size, so that time and memory can be compared between
// sizes.
struct Shape {
  const char* name;
  std::function<std::string(size_t size)> page;
};

// Beside ordinary text, several of these repeat a beginning that the searches look for and leave
// out its end. A search that ran on to the end of the page from each beginning would take four
// times as long for twice the size.
const Shape kShapes[] = {
    {"ordinary text", [](size_t size) { return "<html><body>" + RepeatUpTo(Link(1), size) + "</body></html>"; }},
    {"\"www.\"", [](size_t size) { return RepeatUpTo("www.", size); }},
    {"\"www.\" and a blank", [](size_t size) { return RepeatUpTo("www.a", size) + " "; }},
    {"\"href\" with line ends", [](size_t size) { return RepeatUpTo("href" + std::string(40, '\n'), size); }},
    {"\"href =\" with line ends",
     [](size_t size) { return RepeatUpTo("href" + std::string(40, '\n') + "=\n\n", size); }},
    {"\"<img\"", [](size_t size) { return RepeatUpTo("<img", size); }},
    {"\"<body\"", [](size_t size) { return RepeatUpTo("<body", size); }},
    {"\"<img\" and \"src=\"", [](size_t size) { return "<img " + RepeatUpTo("src=", size); }},
    {"pictures without an end",
     [](size_t size) { return "<img src=" + RepeatUpTo("http", size / 2) + RepeatUpTo(".png", size / 2); }},
    {"backgrounds without an end", [](size_t size) { return RepeatUpTo("<td background=http ", size); }},
    {"one line without a blank", [](size_t size) { return std::string(size, 'x'); }},
    {"open quotes", [](size_t size) { return RepeatUpTo("<a title=\"", size); }},
};

// What the tests of links and pictures do with a page.
double CostOfPage(const std::string& page) {
  // One more than the page, for the NUL at the end.
  std::string text(page.size() + 1, '\0');
  // Being volatile, it makes the results count as used, so the compiler cannot drop the searches.
  volatile size_t found = 0;
  // Pages under 1 MiB are quick and vary more from round to round, so they get 50 rounds; larger
  // ones get 7.
  return Best(page.size() < 1 << 20 ? 50 : 7, [&] {
    for (auto* const find : {hdrcheck::FindAddresses, hdrcheck::FindWebLinks, hdrcheck::FindLinksWithoutScheme}) {
      for (const std::string_view link : find(page)) found = found + hdrcheck::IsSuspiciousUrl(link);
    }
    com::Check(fnTagstrip(text.data(), ULONG(text.size()), page.c_str()));
    found = found + hdrcheck::FindRemoteImage(page).has_value() + hdrcheck::FindBody(page).has_value();
  });
}

// What doubling costs, on the average of the last four times.
template <class Page>
void MeasureGrowth(const std::string& name, size_t smallest, size_t largest, const Page& page) {
  // A sixteenth of the size is four doublings away, and the fourth root below gives the factor for
  // one. Linear work takes 16 times as long, which gives 2; quadratic work takes 256 times as
  // long, which gives 4. The target of 2.2 leaves linear work some room for noise.
  const double last = CostOfPage(page(largest)), before = CostOfPage(page(largest / 16));
  std::printf("%s: %.0f microseconds for the smallest page, %.0f for the largest\n", name.c_str(),
              CostOfPage(page(smallest)), last);
  Print(name + ", twice the size", std::pow(last / before, 0.25), 2.2);
}

// The kilobytes that judging a page takes at most, in a process of its own.
double MemoryFor(const std::string& page) {
  // Shared with the child process, whose other writes the parent does not see. The mapping starts
  // as zeros, so a child that fails before it has measured leaves 0.
  auto* const kilobytes =
      static_cast<double*>(mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  testing_support::Child child([&] {
    const Scene scene;
    scene.Choose({u"enable_encodedip", u"enable_remoteimage"});
    scene.Execute(u"UPDATE antispam2 SET remoteimage_bytecount = 2000000000");
    const TestEngine engine({{.name = "nothing"}}, kSourceSubmission, {"hdrcheck"});
    TestMessage message(engine, {.text = HtmlMail(page)});
    // The order matters. Free memory goes back to the system first, so that the message cannot use
    // it unnoticed; then the peak is reset and read as the base. The engine and the message exist
    // already and do not count.
    malloc_trim(0);
    testing_support::ForgetPeakMemory();
    const long before = testing_support::PeakMemory();
    com::Check(message.Process());
    *kilobytes = double(testing_support::PeakMemory() - before);
    return true;
  });
  if (!child.Succeeds()) std::puts("The process for the page failed.");
  return *kilobytes;
}

void MeasurePages() {
  for (const Shape& shape : kShapes) {
    // From 64 KiB to 16 MiB; the growth itself is taken between 1 MiB and 16 MiB.
    MeasureGrowth(shape.name, 64 << 10, 16 << 20, shape.page);
    const double few = MemoryFor(shape.page(4 << 20)), many = MemoryFor(shape.page(16 << 20));
    // Kilobytes divided by the 16,384 kilobytes of the page give bytes for each byte: 32,768 would
    // print as 2.0.
    std::printf("%s: %.1f bytes of memory for each of 16 MB\n", shape.name, many / (16 << 10));
    // Four times the page may take four times the memory, which gives 1. If 4 MB needed 8,192
    // kilobytes and 16 MB needed 32,768, the result would be 32,768 / 8,192 / 4 = 1.
    Print(std::string(shape.name) + ", memory for 16 MB to four times that for 4 MB", many / few / 4, 1.1);
  }
  // Here the sizes are numbers of links, not bytes, and the growth is taken from 6,400 to 102,400.
  MeasureGrowth("Links, from 100 to 100,000", 100, 102'400, Newsletter);
}

}  // namespace

int main() {
  // With line buffering the figures appear as they are found, even when the output goes to a file
  // or a pipe.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  // Needs no scene of this process: the times come from direct calls, and for memory each child
  // sets up its own.
  MeasurePages();
  const Scene scene;
  MeasureNewsletter(scene);
  scene.ChooseAll();
  MeasureMails("log off");
  MeasureLookup(scene);
  // The look-up has left its own check as the only one switched on, so the full set has to be
  // chosen again for a fair comparison with the first run.
  scene.ChooseAll();
  scene.LogAll();
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // the engine looks at its log's level once a second
  MeasureMails("log on");
}
