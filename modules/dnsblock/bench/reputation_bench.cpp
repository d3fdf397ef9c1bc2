// What SPF, the block lists and anti-phishing add to a mail, with the logs off. Times of waiting are given in units of
// one bare question to a name server that answers after 20 milliseconds.
#include "modules/dnsblock/bench/reputation_bench.h"

#include <cstdio>

#include "common/blocklist/record.h"
#include "common/blocklist/testing/records.h"
#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "modules/links/links.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/threads.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using mta_testing::TestEngine;
using net::DnsType;
using reputation_testing::ReputationScene;
using reputation_testing::WithText;
using Libraries = std::vector<std::string>;

const Libraries kAll = {"spf", "dnsblock", "phishcheck", "SURBL"};

// A value above its target is only marked in the output; the exit status of the program does not
// change.
void Print(const std::string& name, double value, double target) {
  std::printf("%-72s %6.2f  (at most %.2f)%s\n", name.c_str(), value, target, value > target ? "  MISSED" : "");
}

double Median(int runs, const std::function<double()>& measure) {
  std::vector<double> times(runs);
  std::ranges::generate(times, measure);
  return testing_support::Median(times);
}

std::string Links(int count, int mail) {
  std::string text;
  for (int i = 0; i < count; ++i)
    text += text::Format("Please see http://www.site%d-%d.com/offer for more.\r\n", mail, i);
  return text;
}

class Bench {
 public:
  Bench() {
    scene_.Config().SetNumber(u"Debug", 0);
    scene_.names.SetDelay(20);
    scene_.names.SetNegativeTime(900);
    // The unit is measured instead of taken as 20, so that it includes the cost of asking itself.
    // Each question has a name of its own, as a remembered answer would bring the unit down to
    // almost nothing.
    unit_ = Median(41, [&] {
      const std::string name = std::to_string(++number_) + ".unit.test";
      return testing_support::Milliseconds([&] { net::AskDns(name, DnsType::kA, {.server = scene_.names.address()}); });
    });
    std::printf("One question takes %.2f milliseconds.\n", unit_);
  }

  // Has to run before MeasureWaiting, which switches the modules on in the scene that both share.
  // Header checking stands in both chains, so the ratio tells what four idle modules add to a mail
  // that is checked anyway.
  void MeasureSwitchedOff() {
    Libraries with_all = kAll;
    with_all.push_back("hdrcheck");
    const mta_testing::Mail mail = NewMail(5, true);
    Print("All four off, to header checking alone",
          Median(9, [&] { return Again(with_all, mail) / Again({"hdrcheck"}, mail); }), 1.25);
  }

  // The steps build on each other: zones that one adds stay for the next, so their order decides
  // how many zones each figure stands for.
  void MeasureWaiting() {
    for (const char* statement : kAllOn) scene_.Set(statement);
    const mta_testing::Mail mail = NewMail(5, true);
    // Only the first of the 501 runs has to ask for this mail's names, and the median hides it.
    // What is left is the cost of answers already known.
    Print("The same mail again, all four", (Again(kAll, mail) - Again({}, mail)) / unit_, 0.1);
    Print("SPF", Added("spf"), 1.3);

    Print("DNS block lists, one zone", Added("dnsblock"), 1.3);
    // Zones 2 to 8 join servers.test from kAllOn, which makes eight. The limit stays at 1.3 units,
    // which can be met only if the zones are asked side by side; one after another they would take
    // about 8.
    for (int i = 2; i <= 8; ++i) AddZone("antispam2_openrelay", i);
    Print("DNS block lists, eight zones", Added("dnsblock"), 1.3);
    scene_.names.SetBelow("servers.test", {{{{"x", DnsType::kA, 3600, {"127.0.0.2"}}}}});
    // This is the second zone added above. The limit of 1.3 holds only if a listing in the first
    // zone ends the wait for the silent one.
    scene_.names.SetBelow("zone2.test", {{.is_silent = true}});
    Print("DNS block lists, a listing in the first zone and the second silent", Added("dnsblock"), 1.3);

    Print("URL block lists, ten look-ups", Added("SURBL"), 1.3);
    Print("URL block lists, ten look-ups, repeated in HTML", Added("SURBL", true), 1.3);
    // Numbers 3 and 4, because zone2.test has been silent since the step above and AddZone makes
    // the same name for either table. With links.test there are three zones, so ten look-ups
    // become thirty.
    for (const int i : {3, 4}) AddZone("surbl", i);
    Print("URL block lists, thirty look-ups", Added("SURBL"), 3.6);
    Print("URL block lists, thirty look-ups, repeated in HTML", Added("SURBL", true), 3.6);
  }

  // Relies on MeasureWaiting having switched on phishcheck and blocklist in the shared scene.
  void MeasureBlocklist() {
    const std::string path = sys::JoinPath(scene_.folder(), "list.txt");
    scene_.Set("UPDATE edt SET blocklistpath = '" + path + "'");
    const std::string record = blocklist_testing::Record("bad.com", "/login");
    const auto cost = [&](int records) {
      std::string list = record;
      for (int i = 1; i < records; ++i) {
        // Each further record gets a key of its own and keeps the rest of the real record, from
        // its first tab on. A list of 1000 is the real record and 999 such copies.
        list += blocklist::RecordKey("QUILLON1", std::to_string(i)) + record.substr(record.find('\t'));
      }
      // The list must be in place before Cost creates its engines, since it is loaded for each of
      // them.
      sys::ReplaceFile(path, list);
      const auto fresh = [&] { return NewMail(20, true); };
      return Cost({"phishcheck"}, 1001, fresh) - Cost({}, 1001, fresh);
    };
    const double few = cost(1000), many = cost(1'000'000);
    std::printf("The phishing check of 20 links: %.0f and %.0f microseconds.\n", few * 1000, many * 1000);
    // A search through the whole list would cost up to a thousand times as much; the limit of 2
    // leaves room for hardly any growth.
    Print("The phishing check, a million records to a thousand", many / few, 2);
  }

 private:
  void AddZone(const char* table, int number) const {
    scene_.Set(text::Format("INSERT INTO %s (entry, enabled) VALUES ('zone%d.test', 1)", table, number));
  }

  // None of its names was asked before.
  mta_testing::Mail NewMail(int links, bool has_html) {
    const int number = ++number_;
    const std::string domain = text::Format("sender%d.com", number), text = Links(links, number);
    scene_.names.Add(domain, DnsType::kTxt, {"v=spf1 ip4:10.0.0.0/8 -all"});
    const std::string head =
        text::Format("Received: from x ([10.0.%d.%d]) by y\r\nTo: bob@localhost\r\n", number / 256 % 256, number % 256);
    return {head + WithText(text, has_html ? "<p>" + text + "</p>" : "").text, "ann@" + domain};
  }

  // The milliseconds of a mail in a chain.
  static double Cost(const Libraries& libraries, int runs, const std::function<mta_testing::Mail()>& next) {
    const TestEngine engine({{.name = "nothing"}}, kSourceSubmission, libraries);
    engine.script().keeps_calls = false;
    sys::FinishWork();  // the block list's loader
    return Median(runs, [&] {
      // The mail is made before the clock starts, so building its text and adding its SPF record
      // are not counted.
      mta_testing::TestMessage message(engine, next());
      return testing_support::Milliseconds([&] { com::Check(message.Process()); });
    });
  }
  static double Again(const Libraries& libraries, const mta_testing::Mail& mail) {
    return Cost(libraries, 501, [&] { return mail; });
  }
  // The same kind of mail goes through a chain with the library and through an empty one, and the
  // difference is divided by the unit. With 25 and 1 milliseconds and a unit of 20 that gives 1.2.
  double Added(const std::string& library, bool has_html = false) {
    const auto fresh = [&] { return NewMail(5, has_html); };
    return (Cost({library}, 41, fresh) - Cost({}, 41, fresh)) / unit_;
  }

  ReputationScene scene_;
  int number_ = 0;
  double unit_;
};

void MeasureFinding() {
  // The factor in the links is odd, so the product, which wraps at 32 bits, differs for each i: 0,
  // 2654435761, 1013904226 and so on. The hosts are thus all different and come in no sorted
  // order.
  const std::pair<const char*, std::string (*)(int)> shapes[] = {
      {"prose", [](int) -> std::string { return "It was late, and the others had gone home. Nobody knew why.\r\n"; }},
      {"one long word", [](int) -> std::string { return "abcdefghij"; }},
      {"nothing but links", [](int i) { return text::Format("http://www.site%u.com/a ", DWORD(i) * 2654435761u); }},
  };
  for (const auto& [name, piece] : shapes) {
    std::u16string text;
    for (int i = 0; text.size() < 1'000'000; ++i) text += text::FromUtf8(piece(i));
    const auto cost = [&](size_t size) {
      return Median(21, [&] {
        return testing_support::ProcessorMilliseconds([&] {
          links::ExtractUrls(std::u16string_view(text).substr(0, size));
          std::set<std::u16string> hosts;
          links::ExtractUrlHosts(std::u16string_view(text).substr(0, size), links::TextKind::kPlain, &hosts);
        });
      });
    };
    const double small = cost(100'000), large = cost(1'000'000);
    // Work that grows with the text gives about 10, and work that grows with its square about 100,
    // so 13 tells them apart. Processor time is used to keep the load of other processes out of
    // the ratio.
    Print(text::Format("Finding links in ten times the text, %s (%.1f ms)", name, large), large / small, 13);
  }
}

}  // namespace

int main(int count, char**) {
  // With line buffering each figure appears as soon as it is measured, also when the output goes
  // to a pipe.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  MeasureFinding();
  {
    // The block ends the scene and its name server before MeasureServing starts servers of its
    // own.
    Bench bench;
    bench.MeasureSwitchedOff();
    bench.MeasureWaiting();
    bench.MeasureBlocklist();
  }
  if (count == 1) MeasureServing();  // any argument leaves it out
}
