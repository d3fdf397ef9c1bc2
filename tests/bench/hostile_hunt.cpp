/*
 * Goes through places and pieces, has each mail read, and prints those that do harm. Hunt builds
 * one of two readers, the filters in this process or a whole server, and hides it behind a
 * function that takes a place and a text and returns a cost. TryEach and TryPairs choose what to
 * try; the Hunter lets HarmOf ask for that cost at several sizes, and counts and prints the
 * findings. Both readers swallow a harmless mail first, so that starting up isn't measured.
 */
#include "tests/bench/hostile_hunt.h"

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <random>

#include "platform/smtp/mailbox.h"
#include "platform/testing/files.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/format.h"
#include "tests/bench/hostile_filters.h"
#include "tests/bench/scan_host.h"
#include "tests/whole_suite.h"

namespace suite_testing {
namespace {

namespace fs = std::filesystem;

constexpr char kRobot[] = "robot@quillon.invalid";

// The whole suite, to which mail comes as it does on a server.
class Server {
 public:
  Server() {
    suite_.Configure(u"UPDATE edt SET greylist = 0");  // it would refuse strangers' first mails
    suite_.Configure(u"UPDATE au_profiles SET enabled = 0");
    suite_.Configure(u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'localhost')");
    fs::create_directories(Below("listsvc/Incoming"));  // as the list server does
    suite_.Start();
    WholeSuite::WaitForServices();
    Deliver({.name = "", .before = "", .after = "\r\n", .grammars = 0}, "\r\nThe filters are loaded now.");
  }

  // A command is bob's. Any other mail comes as a stranger's does, behind the server in front, for bob and a list.
  Cost Deliver(const Place& place, const std::string& text) {
    const bool is_command = place.is_for_robot;
    const std::string sender = is_command ? "bob@localhost" : "eve@example.com";
    const std::string fields = is_command ? "To: " + std::string(kRobot) + "\r\n" : WholeSuite::Inbound({}).fields;
    const std::string from = place.before.starts_with("From:") ? "" : "From: " + sender + "\r\n";
    // Before the first mail there is no scan host to look up, so 0 stands in; the constructor
    // throws away the cost of that mail.
    const pid_t service = suite_.service().id(), host = is_warm_ ? ScanHost(suite_.folder()) : 0;
    const double start = ProcessorMilliseconds(service) + ProcessorMilliseconds(host);
    testing_support::SmtpClient client(suite_.service().address(), is_command ? "" : WholeSuite::kGate);
    const std::vector<std::string> own = {"bob@localhost", "news@localhost"}, robot = {kRobot};
    const std::string answer =
        client.SendMail(sender, is_command ? robot : own, fields + from + place.before + text + place.after);
    // How many files have yet to turn up: one for a command, two for another mail, bob's and the
    // list's. A mail that is refused leaves nothing to wait for and counts as harmless.
    size_t missing = !answer.starts_with("250") ? 0 : is_command ? 1 : own.size();
    // Each look takes away what has arrived and lowers the count. The minimum keeps it from
    // wrapping below zero when more files turn up than were expected, such as late ones of an
    // earlier mail.
    ServedSuite::Within([&] { return (missing -= std::min(missing, TakeMail(is_command))) == 0; });
    const double end = ProcessorMilliseconds(service) + ProcessorMilliseconds(host);
    // A different process, or none, means that the host from before the mail is gone. This is told
    // rather than a missing mail, for which it may be the reason.
    const bool has_host = !is_warm_ || ScanHost(suite_.folder()) == host;
    is_warm_ = true;
    return {end - start, !has_host ? "  ends the scan host" : missing == 0 ? "" : "  never arrives"};
  }

 private:
  // Out of the inbox, the folders for junk and for the list server, or that of the commands that were carried out.
  static size_t TakeMail(bool is_command) {
    if (is_command) return testing_support::TakeFiles(Below("DirrobotProcessed")).size();
    const std::string mailbox = smtp::MailboxFolder("bob@localhost");
    return testing_support::TakeFiles(mailbox + "/new").size() +
           testing_support::TakeFiles(mailbox + "/.Junk/new").size() +
           testing_support::TakeFiles(Below("listsvc/Incoming"), "*.emx").size();
  }
  static std::string Below(const char* path) { return sys::JoinPath(sys::InstallationFolder(), path); }

  WholeSuite suite_;
  bool is_warm_ = false;
};

class Hunter {
 public:
  using Read = std::function<Cost(const Place& place, const std::string& text)>;
  explicit Hunter(Read read) : read_(std::move(read)) {}

  void Try(const Place& place, const Shape& shape) {
    const char* const what = shape.name.c_str();
    // Progress goes to stderr, so the standard output holds nothing but the findings and the last
    // line.
    if (++tried_ % 100 == 0) std::fprintf(stderr, "%zu tried, at \"%s: %s\"\n", tried_, place.name, what);
    const std::string harm = HarmOf([&](size_t size) { return read_(place, shape.text(size)); });
    if (harm.empty()) return;
    ++found_;
    std::printf("%-24s %-40s %s\n", place.name, what, harm.c_str());
    // Written out at once, for a later mail may end this process and would take a buffered line
    // with it.
    std::fflush(stdout);
  }

  bool Report() const {
    std::printf("%zu shapes tried, %zu named\n", tried_, found_);
    return found_ == 0;
  }

 private:
  const Read read_;
  size_t tried_ = 0, found_ = 0;
};

// The word may reach across both names: "Subject: cas" holds for the piece "casino " in the place
// "Subject". An empty word holds for everything.
bool Holds(const Place& place, const std::string& what, const std::string& word) {
  return (std::string(place.name) + ": " + what).find(word) != word.npos;
}

// One grammar in common is enough: "Subject" is read for fields and words, so "casino ", a word,
// is likely there.
bool IsLikely(const Place& place, const Piece& piece) {
  return (place.grammars & piece.grammars) != 0;
}

// First each piece in the places that have a meaning for it. The robot comes last, for it changes what the filters do.
void TryEach(Hunter* hunter, const std::string& word) {
  // Four passes over the same lists; each place and piece meets the conditions in exactly one of
  // them, so nothing is tried twice.
  for (const bool is_for_robot : {false, true}) {
    for (const bool is_likely : {true, false}) {
      for (const Place& place : Places()) {
        for (const Piece& piece : Pieces()) {
          const Shape shape = ShapeOf(piece);
          if (place.is_for_robot == is_for_robot && IsLikely(place, piece) == is_likely &&
              Holds(place, shape.name, word))
            hunter->Try(place, shape);
        }
      }
    }
  }
}

// Of pieces that both have a meaning there.
void TryPairs(Hunter* hunter, const std::string& word, double minutes, unsigned seed) {
  // The same seed draws the same sequence again; how far it gets depends on the time that the
  // mails take.
  std::mt19937 random(seed);
  const auto any = [&](const auto& all) -> const auto& {
    return all[random() % all.size()];
  };
  const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double, std::ratio<60>>(minutes);
  // The clock is looked at between draws, so a pair once begun is tried to its end, even beyond
  // the given time.
  while (std::chrono::steady_clock::now() < end) {
    const Place& place = any(Places());
    const Piece &first = any(Pieces()), &second = any(Pieces());
    // An unsuitable draw is dropped and the next one made. The word is compared with the name of
    // the place alone, as the second name is left empty.
    if (place.is_for_robot || !IsLikely(place, first) || !IsLikely(place, second) || !Holds(place, "", word)) continue;
    for (const Shape& shape : ShapesOf(first, second)) hunter->Try(place, shape);
  }
}

}  // namespace

bool Hunt(const std::string& word, double minutes, unsigned seed, bool on_server) {
  std::optional<Filters> filters;
  std::optional<Server> server;
  // Just the reader that is asked for is built, since each sets up an installation and the filters
  // that go with it. The casts give both branches the same type.
  on_server ? void(server.emplace()) : void(filters.emplace());
  Hunter hunter([&](const Place& place, const std::string& text) {
    return server ? server->Deliver(place, text) : filters->Scan(place, text);
  });
  minutes > 0 ? TryPairs(&hunter, word, minutes, seed) : TryEach(&hunter, word);
  return hunter.Report();
}

}  // namespace suite_testing
