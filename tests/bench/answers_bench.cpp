// What comes in by other ways than a mail, and says a small thing over and over: the answers of all servers that the
// suite asks, and the rules and words that an administrator pastes. Prints what takes over a second for each MB, grows
// faster than its size, or keeps its reader waiting.
//
//   answers_bench [WORD [MINUTES [SEED]]]   only the places whose name holds the word; where minutes are given, pairs
//   of
//                                           pieces at random for so long
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <random>

#include "common/spf/check_host.h"
#include "modules/keywordcheck/condition_line.h"
#include "outside/lexmatch/lexmatch.h"
#include "outside/scoring/scoring.h"
#include "outside/scoring/scoring_testing.h"
#include "outside/userlocator/userlocator.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/net/imap_client.h"
#include "platform/net/imap_namespaces.h"
#include "platform/smtp/service/remote_server.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/measure.h"
#include "platform/testing/scripted_directory.h"
#include "platform/testing/scripted_imap_server.h"
#include "platform/text/format.h"
#include "platform/zip/testing.h"
#include "pullsvc/service_test.h"
#include "tests/bench/hostile_shapes.h"
#include "update/testing/tasks.h"

namespace {

using namespace suite_testing;
namespace fs = std::filesystem;
namespace ldap = testing_support::ldap;
using namespace std::chrono_literals;
using testing_support::LineSocket;
using testing_support::ScriptedDirectory;
using testing_support::ScriptedPopServer;
using testing_support::ScriptedWebServer;
using update_testing::PathOf;
using zipfile::Zipped;

constexpr double kLongestWait = 20'000;  // milliseconds
// Short enough that a long text becomes many names, values or rules: 10,000 bytes make 625 of
// them.
constexpr size_t kChunk = 16;
// At 16 bytes a name this makes 1250 records. The text record may have three times as much, 60,000
// bytes, which still fits the 65,535 of a DNS message.
constexpr size_t kMostOfDns = 20'000;  // so that no answer is longer than one can be

// One place that reads text from outside. The name is matched against WORD and printed with a
// finding; read hands over the text and drops the outcome, since a refusal is as good an answer as
// success. What counts is the time taken and that the call returns.
struct Way {
  std::string name;
  std::function<void(const std::string& text)> read;
};

// The last chunk may be shorter, as 40 bytes give 16, 16 and 8, and an empty text gives none. The
// cut goes by bytes, so it can split a character of several bytes.
std::vector<std::string> Chunks(const std::string& text) {
  std::vector<std::string> chunks;
  for (size_t at = 0; at < text.size(); at += kChunk) chunks.push_back(text.substr(at, kChunk));
  return chunks;
}

// Borrows the fixture of the mailbox tests for its configuration and manager, but is made directly
// by main and not run by GoogleTest. Its constructor fills ways_, and the two Try methods then
// walk through that list. Many entries hold a pointer to this object, so it must stay where it was
// made.
class Ways : pullsvc::RoundTest {
 public:
  Ways() {
    update_testing::SwitchUpdatesOn();
    scheme_.ServiceKey().SetNumber(u"Timeout", 1);  // for providers that say nothing more
    AddMailboxes();
    AddImap();
    AddMailServers();
    AddNameServers();
    AddUpdates();
    AddDirectories();
    AddLists();
  }

  // Whether all that was tried is harmless.
  bool TryEach(const std::string& word) const {
    bool is_harmless = true;
    for (const Way& way : ways_) {
      // An empty word is found in each name, so without WORD nothing is skipped.
      if (way.name.find(word) == std::string::npos) continue;
      std::fprintf(stderr, "%s\n", way.name.c_str());  // where one ends this program, it is the last
      // The &= still calls Try after a finding, where && would stop at the first one.
      for (const Piece& piece : Pieces()) is_harmless &= Try(way, ShapeOf(piece));
    }
    return is_harmless;
  }
  // Draws a way and two pieces over and over and tries the shapes that they make together. The
  // same seed draws the same sequence, but how far it gets depends on the speed of the machine.
  // With no matching way or no minutes, nothing is tried and the result is true.
  bool TryPairs(const std::string& word, double minutes, unsigned seed) const {
    std::vector<const Way*> ways;
    for (const Way& way : ways_) {
      if (way.name.find(word) != std::string::npos) ways.push_back(&way);
    }
    std::mt19937 random(seed);
    // A plain remainder and not a distribution of the library, whose results may differ between
    // implementations. The list must not be empty, as the remainder by zero is undefined; for the
    // ways the loop below sees to that.
    const auto any = [&](const auto& all) -> const auto& {
      return all[random() % all.size()];
    };
    const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double, std::ratio<60>>(minutes);
    bool is_harmless = true;
    // The time is looked at between draws, so the shapes of the last pair are still tried to the
    // end and the run can last longer than asked.
    while (!ways.empty() && std::chrono::steady_clock::now() < end) {
      const Way& way = *any(ways);
      // Two declarators in one statement are evaluated from left to right, so a seed gives the
      // same first and second piece each time.
      const Piece &first = any(Pieces()), &second = any(Pieces());
      for (const Shape& shape : ShapesOf(first, second)) is_harmless &= Try(way, shape);
    }
    return is_harmless;
  }

 private:
  // The base class leaves this abstract; without a body no object could be made.
  void TestBody() override {}

  // HarmOf picks the sizes and judges the costs; this gives it the cost of one size and prints the
  // verdict. True means that no harm was found.
  static bool Try(const Way& way, const Shape& shape) {
    const std::string harm = HarmOf([&](size_t size) {
      Cost cost = {};
      // Built before the clocks start, so that making a long text is not charged to its reader.
      const std::string text = shape.text(size);
      // Two clocks, one inside the other: processor time shows work that grows too fast, the time
      // on the wall shows a reader that sleeps on a socket and uses no processor at all.
      const double wait = testing_support::Milliseconds(
          [&] { cost.milliseconds = testing_support::ProcessorMilliseconds([&] { way.read(text); }); });
      // A wait of 25,300 ms is reported as 25 s; one of exactly 20,000 ms still passes.
      if (wait > kLongestWait) cost.harm = text::Format("  waits for %d s", int(wait / 1000));
      return cost;
    });
    if (harm.empty()) return true;
    std::printf("%-32s %-40s %s\n", way.name.c_str(), shape.name.c_str(), harm.c_str());
    // A later text may end the program, and what is still in the buffer would be lost with it.
    std::fflush(stdout);
    return false;
  }

  // Each row puts the text into one answer of a POP3 server, between what comes before and after
  // it. Rows for the same command differ in how far the reader gets before it meets the text: in
  // the mail itself, in its From, or in a recipient's header.
  void AddMailboxes() {
    const struct {
      const char* command;  // "" for the greeting
      const char* before;
      const char* after;
    } kAnswers[] = {
        {"", "+OK ", "\r\n"},
        {"CAPA", "+OK\r\n", "\r\n.\r\n"},
        {"USER ann", "+OK ", "\r\n"},
        {"STAT", "+OK ", "\r\n"},
        {"UIDL", "+OK\r\n1 ", "\r\n.\r\n"},
        {"LIST 1", "+OK 1 ", "\r\n"},
        {"RETR 1", "+OK\r\n", "\r\n.\r\n"},
        {"RETR 1", "+OK\r\nFrom: ", "\r\n\r\ntext\r\n.\r\n"},
        {"RETR 1", "+OK\r\nFrom: ann@example.com\r\nTo: ", "\r\n\r\ntext\r\n.\r\n"},
        {"RETR 1", "+OK\r\nFrom: ann@example.com\r\nDelivered-To: ", "\r\n\r\ntext\r\n.\r\n"},
        {"RETR 1", "-ERR ", "\r\n"},
    };
    for (const auto& [command, before, after] : kAnswers) {
      // Copies the three pointers, which point to literals. A reference to the row would dangle,
      // since kAnswers is gone when this method returns.
      ways_.push_back({text::Format("POP3 %s %s", command, Shown(before)),
                       [=, this](const std::string& text) { Visit(command, before + text + after); }});
    }
  }

  // Plays one round of fetching against a server that gives the prepared answer to one command and
  // behaves as usual otherwise, so that the round gets as far as that command.
  void Visit(const std::string& command, const std::string& answer) {
    ScriptedPopServer server([&](const std::string& asked, LineSocket& client) {
      // The whole line is compared, so "RETR 1" has to be written with its number and "USER ann"
      // with its name.
      if (asked != command) return ScriptedPopServer::kAnswerAsUsual;
      client.Write(answer);
      return ScriptedPopServer::kAnswered;
    });
    server.Put("ann", pullsvc::kMail);
    // Each call has a server of its own at a new address. Without this the round would also ask
    // the servers of earlier calls, which are gone, and their waits would be counted here.
    configuration_.mailboxes.clear();
    Add(server.address());
    manager_.Run();
    // Takes away what the round handed in, so that mails do not pile up from one call to the next.
    TakeSubmitted();
  }

  // The text goes into one line of the answer to one command, at different depths: as a whole
  // response, inside an open parenthesis, or where the body of a mail is due.
  void AddImap() {
    constexpr std::pair<const char*, const char*> kAnswers[] = {
        {"CAPABILITY", "* CAPABILITY "},
        {"NAMESPACE", "* NAMESPACE "},
        {"NAMESPACE", "* NAMESPACE NIL NIL (("},
        {"LIST", "* LIST "},
        {"SELECT", "* "},
        {"SELECT", "* 99999 EXISTS\r\n* "},
        {"FETCH", "* 1 FETCH ("},
        {"FETCH", "* 1 FETCH (BODY[] "},
        {"FETCH", "TAG NO "},
    };
    for (const auto& [command, before] : kAnswers) {
      ways_.push_back({text::Format("IMAP %s %s", command, Shown(before)), [=](const std::string& text) {
                         VisitImap({{command, before + text + "\r\nTAG OK\r\n"}});
                       }});
    }
  }

  // Sends the client through its commands in the usual order, whichever of them has the prepared
  // answer, so that later steps also run on what an earlier one left behind.
  static void VisitImap(std::initializer_list<testing_support::ScriptedImapServer::Answer> answers) {
    const testing_support::ScriptedImapServer server(answers);
    // The short timeout keeps a client that waits for the rest of a broken answer far below
    // kLongestWait.
    net::ImapClient client({.timeout = 2s}, {});
    const std::function<void()> kSteps[] = {
        [&] { client.HasCapability("NAMESPACE"); },
        [&] { net::CNamespaceInfo().Parse(client.SendCommand("NAMESPACE")); },
        [&] { client.ListMailboxes("*"); },
        [&] { client.Select("INBOX"); },
        [&] { client.FetchInfo(1); },
        [&] { client.FetchText(1); },
    };
    for (const auto& step : kSteps) {
      // Caught for each step, so that a refused answer does not keep the later commands from
      // running. Another kind of exception is not expected here and ends the program.
      try {
        // An earlier step may have lost the connection; the next one then begins with a new one.
        // The first step connects here too.
        if (!client.is_connected()) client.Connect({"127.0.0.1", server.port(), false, "ann", "pw"});
        step();
      } catch (const net::ImapError&) {
      }
    }
  }

  void AddMailServers() {
    for (const char* const command : {"", "EHLO", "MAIL", "RCPT", "DATA", "."}) {
      for (const char* const before : {"250 ", "250-", "550-"}) {
        // The closing line repeats the code: "550-" and the text x give "550-x" and then "550 a".
        // After "250 " the answer is already complete, so the second line is one that the client
        // did not ask for.
        ways_.push_back({text::Format("SMTP %s %s", command, before), [=](const std::string& text) {
                           Offer(command, before + text + "\r\n" + std::string(before, 3) + " a");
                         }});
      }
    }
  }

  // Uses the next hop in two ways, first with a question about one recipient and then with a whole
  // mail. The mail has two recipients, so an answer to RCPT can be met twice in it.
  static void Offer(const std::string& command, const std::string& answer) {
    testing_support::MailServer server;
    server.Set(command, answer);
    smtp::RemoteServer next("next hop", "smtp://" + server.address(), [](const auto&) {});
    next.Ask("ann@example.com", "bob@example.org");
    next.Stop(std::chrono::steady_clock::now() + 5s);
    next.Transfer({.id = "1",
                   .sender = "<ann@example.com>",
                   .recipients = {"<bob@example.org>", "<cy@example.org>"},
                   .text = com::NewMemoryStream("Subject: a\r\n\r\nb\r\n")});
  }

  // The DNS ways go through a real server and the client that reads its packets. The SPF ways skip
  // both and hand the records straight to the check, so their names are not cut to the size of a
  // packet.
  void AddNameServers() {
    using net::DnsType;
    ways_.push_back(
        {"DNS text", [this](const std::string& text) { AskName(DnsType::kTxt, {{text.substr(0, 3 * kMostOfDns)}}); }});
    for (const DnsType type : {DnsType::kMx, DnsType::kPtr, DnsType::kCname}) {
      ways_.push_back({text::Format("DNS names %d", int(type)), [=, this](const std::string& text) {
                         AskName(type, NameFields(type, text.substr(0, kMostOfDns)));
                       }});
    }
    ways_.push_back({"SPF record", [](const std::string& text) { CheckSender("v=spf1 " + text, ""); }});
    ways_.push_back({"SPF mx", [](const std::string& text) { CheckSender("v=spf1 mx -all", text); }});
    ways_.push_back({"SPF ptr", [](const std::string& text) { CheckSender("v=spf1 ptr -all", text); }});
  }

  using Fields = std::vector<std::vector<std::string>>;  // of records
  // Makes one record for each chunk of the names. An exchanger has its preference in front, so the
  // fields are "10" and the name; other types have just the name.
  static Fields NameFields(net::DnsType type, const std::string& names) {
    Fields fields;
    for (const std::string& name : Chunks(names)) {
      fields.push_back({name});
      if (type == net::DnsType::kMx) fields.back().insert(fields.back().begin(), "10");
    }
    return fields;
  }
  static std::vector<net::DnsRecord> Records(const std::string& name, net::DnsType type, const Fields& fields) {
    std::vector<net::DnsRecord> records;
    for (const std::vector<std::string>& each : fields) records.push_back({name, type, 60, each});
    return records;
  }

  void AskName(net::DnsType type, const Fields& fields) {
    constexpr char kName[] = "a.example";
    names_.Set(kName, type, {.records = Records(kName, type, fields)});
    // The same name is asked again with each text, so a cached answer would hide the new one.
    net::AskDns(kName, type, {.server = names_.address(), .bypass_cache = true});
  }

  // All names have this record, and the same exchangers or hosts.
  static void CheckSender(const std::string& record, const std::string& names) {
    const spf::AskDns ask = [&](const std::vector<std::string>& asked, net::DnsType type) {
      const bool is_name = type == net::DnsType::kMx || type == net::DnsType::kPtr;
      const Fields fields =
          is_name ? NameFields(type, names) : Fields{{type == net::DnsType::kTxt ? record : "192.0.2.7"}};
      return std::vector<net::DnsAnswer>(
          asked.size(), {.answered = true, .exists = true, .records = Records("a.example", type, fields)});
    };
    spf::CheckHost({spf::ReadAddress("192.0.2.1"), "mx.example.com", "ann@example.com"}, "example.com", ask);
  }

  void AddUpdates() {
    using namespace update_testing;
    // Holds the task by reference, so it must be an object that outlives this list, not a
    // temporary. With zipped_as the text becomes a file inside a well-formed archive and reaches
    // the reader of the unpacked file; without it the text takes the place of the archive's own
    // bytes.
    const auto add = [this](const Task& task, const std::string& file, const std::string& before = "",
                            const std::string& after = "", const std::string& zipped_as = "") {
      ways_.push_back({text::Format("update %s %s%s", file, zipped_as, Shown(before)), [=, &task](const auto& text) {
                         const std::string content = before + text + after;
                         Fetch(task, file, zipped_as.empty() ? content : Zipped({{zipped_as, content}}));
                       }});
    };
    add(kPhishUpdate, "head");
    // The name "head" stands for no file: Fetch puts such content among the headers of each
    // answer.
    add(kPhishUpdate, "head", "Location: http://127.0.0.1/");
    add(kPhishUpdate, "phishlist");
    add(kPhishUpdate, "phishrev2");
    add(kPhishUpdate, "phishrev2", "a\t");
    add(kPhishUpdate, "phishrev2", "", "\t1");
    add(kPhishUpdate, "phishlist.txt");
    add(kPhishUpdate, "phishlist.zip");
    add(kPhishUpdate, "phishlist.zip", "PK\3\4");
    add(kPhishUpdate, "phishlist.zip", "", "\t1\n", "phishlist");
    add(kSpamUpdate, "spam.txt");
    add(kSpamUpdate, "spam.zip", "", "", "spam.tok");
    add(kPatchCheck, "patches.xml");
    add(kPatchCheck, "patches.xml", "<patches>", "</patches>");
    add(kPatchCheck, "patches.xml", "<patches><patch><patchnameid>", "</patchnameid></patch></patches>");
  }

  // The server's other files are as they should be.
  static void Fetch(const update_testing::Task& task, const std::string& file, const std::string& content) {
    // The dot matters: phishlist.txt and phishlist.zip belong to the full list, plain phishlist
    // does not. For the full list the server claims 200 against the local revision 1, otherwise 2,
    // which is one step ahead.
    const bool is_full = file.starts_with("phishlist.");
    const std::string stamp = "2026-12-26-09:00:00";
    const std::map<std::string, std::string> usual = {{"phishlist", is_full ? "200\n" : "2\n"},
                                                      {"phishrev2", "new\t2\n"},
                                                      {"phishlist.txt", stamp},
                                                      {"phishlist.zip", Zipped({{"phishlist", "new\t2\n"}})},
                                                      {"spam.txt", stamp}};
    const ScriptedWebServer server([&](const std::string& request, LineSocket& client) {
      // The end is looked for from the first slash, behind the space that follows the method. "GET
      // /a/b.txt?x HTTP/1.0" is cut to "GET /a/b.txt", and the name is b.txt.
      const std::string path = request.substr(0, request.find_first_of(" ?", request.find('/')));
      const std::string name = path.substr(path.rfind('/') + 1);
      const auto found = usual.find(name);
      // A file that is neither under test nor usual is answered with an empty body, still with
      // status 200.
      const std::string body = name == file ? content : found == usual.end() ? "" : found->second;
      client.Write("HTTP/1.0 200 OK\r\n" + (file == "head" ? content + "\r\n" : "") + "\r\n" + body);
    });
    update_testing::UseServer(server.port());
    update_testing::Key(u"\\Config").SetText(u"PatchListUrl", text::FromUtf8(server.Url("patches.xml")));
    // Each call must start from the same state. What an earlier update stored, or a revision that
    // it raised, could leave this one with nothing to fetch.
    fs::remove_all(PathOf("updates"));
    sys::ReplaceFile(PathOf("Data/blocklist.txt"), "_revision\t1\r\n");
    update_testing::CheckOnce(task);
    update_testing::TakeSubmittedMails();
  }

  // Each answer is a function that turns the text into the messages of a directory server. They
  // put it in turn into a name, an attribute, its values, many entries and a refusal, and last
  // send it with no LDAP around it.
  void AddDirectories() {
    const auto add = [this](const char* name, const auto& answer) {
      ways_.push_back({std::string("directory ") + name, [=](const std::string& text) { LookUp(answer(text)); }});
    };
    using Answer = std::vector<std::string>;
    const auto with = [](const std::string& attributes) {
      return Answer{ldap::Entry("cn=ann", attributes), ldap::End()};
    };
    add("name", [](const std::string& text) { return Answer{ldap::Entry(text, ""), ldap::End()}; });
    add("attribute", [=](const std::string& text) { return with(ldap::Attribute(text, {"x"})); });
    add("value", [=](const std::string& text) { return with(ldap::Attribute("mail", {text})); });
    add("values", [=](const std::string& text) { return with(ldap::Attribute("mail", Chunks(text))); });
    // A text of 1000 bytes becomes 63 attributes of one entry, each with the value x.
    add("attributes", [=](const std::string& text) {
      std::string all;
      for (const std::string& chunk : Chunks(text)) all += ldap::Attribute(chunk, {"x"});
      return with(all);
    });
    add("entries", [=](const std::string& text) {
      Answer answer;
      for (const std::string& chunk : Chunks(text))
        answer.push_back(ldap::Entry(chunk, ldap::Attribute("mail", {chunk})));
      return answer.push_back(ldap::End()), answer;
    });
    add("refusal", [](const std::string& text) { return Answer{ldap::End(1, text)}; });
    add("garbage", [](const std::string& text) { return Answer{text}; });
  }

  // Makes the different kinds of lookup against one server, by recipient, of all users, of a
  // user's groups and of a list of addresses. Results are not looked at.
  static void LookUp(const std::vector<std::string>& answer) {
    const ScriptedDirectory server(answer);
    const auto lookups = com::Create<IUserLookups>(CLSID_LDAPUL);
    // A second interface of the same object: the database must be open before the lookups are
    // used.
    const auto database = lookups.As<IORVELDB>();
    database->Open(0, text::Format(u"server=127.0.0.1;port=%d;basedn=dc=example", server.port()).c_str());
    com::Ptr<IUserEntry> user;
    lookups->FindUser(kUserByRecipient, u"ann@example.com", user.Out());
    // The answer may yield no user, and then there is nothing to ask for an id or for groups.
    if (com::Bstr id; user) user->GetId(id.Out());
    com::Ptr<IUserEntryEnum> users, groups;
    lookups->FindUsers(kFindUsers, u"", users.Out());
    if (user) user->GetAssociatedUOs(kGroupsOfUser, groups.Out());
    std::vector<bool> known;
    const std::u16string addresses[] = {u"ann@example.com", u"bob@example.com"};
    lookups->AreRecipients(addresses, &known);
    database->Close();
  }

  void AddLists() {
    // The text is both the word and what is searched, so a match has to run over its full length.
    ways_.push_back({"a keyword", [](const std::string& text) { FindWords({text}, text); }});
    ways_.push_back({"many keywords", [](const std::string& text) {
                       std::vector<std::string> words;  // each begins like the next one
                       // The sizes add up until they reach that of the text: for 10,000 bytes
                       // there are 140 words, the longest of 140 bytes, 9870 in all. So the list
                       // grows with the text and not with its square.
                       for (size_t size = 1, all = 0; (all += size) < text.size(); ++size)
                         words.push_back(text.substr(0, size));
                       FindWords(words, text);
                     }});
    // The rule has at most the first 2000 bytes; beyond that size just the mail gets longer.
    ways_.push_back(
        {"a rule", [this](const std::string& text) { Score("1\nA 10 text " + text.substr(0, 2000) + "\n", text); }});
    ways_.push_back({"many rules", [this](const std::string& text) {
                       std::string rules = "1\n";
                       // Here the number of rules grows along with the mail, so a scorer that
                       // tries them one after the other would take four times as long for twice
                       // the text.
                       for (const std::string& chunk : Chunks(text)) rules += "A 10 text " + chunk + "\n";
                       Score(rules, text);
                     }});
    ways_.push_back({"an index of rules", [this](const std::string& text) {
                       rules_.Publish("index.txt", text);
                       // The options are reloaded after the address is set and before the rules
                       // are fetched, so that the scorer asks this server.
                       scorer_.setOption("livefeed", rules_.livefeed());
                       scorer_.reloadOptions();
                       scorer_.retrieveRules(PathOf("fetched"));
                     }});
  }

  // Lines pass through the reader for conditions first, as its work is on trial too, and then
  // through the scanner.
  static void FindWords(const std::vector<std::string>& lines, const std::string& text) {
    const auto list = com::Create<LexmatchExpression>(CLSID_LexmatchExpression);
    keywords::StoredList stored;
    for (const std::string& line : lines) stored.Append(keywords::ReadConditionLine(text::FromUtf8(line)).condition);
    // Operands and words run in parallel: entry i of one belongs to entry i of the other.
    for (size_t i = 0; i < stored.size(); ++i) list->Add(stored.operands[i], com::Bstr(stored.words[i]).get());
    const auto scanner = com::Create<LexmatchScanner>(CLSID_LexmatchScanner);
    const com::Variant searched(text::FromUtf8(text));
    for (const bool whole_words : {false, true}) lexmatch::Scan(*scanner, list, lexmatch::kText, searched, whole_words);
  }

  static void Score(const std::string& rules, const std::string& text) {
    const std::string folder = PathOf("rules");
    fs::create_directory(folder);
    // Overwrites the one file that earlier calls used, so that their rules are not loaded again
    // with these.
    sys::ReplaceFile(sys::JoinPath(folder, "sc1.rules"), rules);
    Scorvane engine(folder);
    // Rules that are refused end the call; the time taken to read them still counts.
    if (engine.initialize() != scoring::kSuccess) return;
    unsigned score = 0;
    const std::string mail = "Subject: a\r\n\r\n" + text;
    ScorvaneMsg(engine).computeScore(mail.data(), mail.size(), &score);
  }

  testing_support::DnsServer names_;
  scoring_testing::RuleServer rules_;
  // The folder has to be the one that the fetched rules are stored in.
  Scorvane scorer_{PathOf("fetched")};
  std::vector<Way> ways_;
};

}  // namespace

int main(int count, char** arguments) {
  const Ways ways;
  const std::string word = count > 1 ? arguments[1] : "";
  if (count < 3) return ways.TryEach(word) ? 0 : 1;
  // Without SEED it is 1, so two plain runs draw alike; another seed is needed to reach other
  // pairs. The exit status is 1 as soon as one text did harm.
  return ways.TryPairs(word, std::atof(arguments[2]), count > 3 ? unsigned(std::atoi(arguments[3])) : 1) ? 0 : 1;
}
