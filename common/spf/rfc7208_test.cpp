// The public test suite of RFC 7208, as a package of the system brings it. Its expected explanations are left out, for
// nobody fetches any.
#include <gmock/gmock.h>

#include <set>
#include <sstream>

#include "common/spf/check_host.h"
#include "platform/testing/installation.h"
#include "platform/text/compare.h"
#include "platform/text/join.h"

namespace {

using net::DnsType;

// Systems may install packages without their documentation. Then the file is taken out of the package.
constexpr char kReadSuite[] = R"sh(
file=usr/share/doc/python3-spf/rfc7208-tests.yml.gz
if [ -e /$file ]; then cat /$file; else
  apt-get -qq download python3-spf >&2 && dpkg-deb --fsys-tarfile python3-spf_*.deb | tar -xO ./$file
fi | zcat | python3 -c '
import sys, yaml

def write(*fields):
    sys.stdout.buffer.write("".join(field + "\x1f" for field in fields).encode("latin-1") + b"\x1e")

for part in yaml.safe_load_all(sys.stdin):
    write("part", part["description"])
    for name, entries in part["zonedata"].items():
        records = [record for entry in entries if entry != "TIMEOUT" for record in entry.items()]
        policy = "TXT" if "TXT" in dict(records) else "SPF"  # one for both kinds, unless they are told apart
        for kind, value in records:
            if kind == policy:
                if value != "NONE": write("record", name, "TXT", "".join(value))
            elif kind == "MX": write("record", name, kind, str(value[0]), value[1].rstrip("."))
            elif kind != "SPF": write("record", name, kind, value.rstrip("."))
        if "TIMEOUT" in entries: write("record", name, "TIMEOUT")
    for name, test in part["tests"].items():
        results = test["result"]
        write("test", name, test["helo"], test["host"], test["mailfrom"],
              *(results if isinstance(results, list) else [results]))
'
)sh";

const std::map<std::string, DnsType> kTypes = {{"A", DnsType::kA},         {"AAAA", DnsType::kAaaa},
                                               {"CNAME", DnsType::kCname}, {"MX", DnsType::kMx},
                                               {"PTR", DnsType::kPtr},     {"TXT", DnsType::kTxt}};

const std::map<spf::Result, std::string> kResults = {
    {spf::Result::kPass, "pass"},       {spf::Result::kFail, "fail"},           {spf::Result::kSoftFail, "softfail"},
    {spf::Result::kNeutral, "neutral"}, {spf::Result::kPermError, "permerror"}, {spf::Result::kTempError, "temperror"},
    {spf::Result::kNone, "none"}};

// The zone data of one part of the suite. Names are kept and looked up in small letters, so case
// makes no difference.
class Zones {
 public:
  void Add(const std::vector<std::string>& fields) {
    const std::string name = text::ToLowerAscii(fields[0]);
    if (fields[1] == "TIMEOUT") {
      silent_.insert(name);
    } else {
      records_[name].push_back({name, kTypes.at(fields[1]), 60, {fields.begin() + 2, fields.end()}});
    }
  }

  // Follows up to five aliases; a sixth, as in a loop, gives a default answer instead of endless
  // recursion.
  net::DnsAnswer Answer(const std::string& name, DnsType type, int aliases = 0) const {
    const auto found = records_.find(text::ToLowerAscii(name));
    net::DnsAnswer answer = {.answered = true, .exists = found != records_.end()};
    if (answer.exists) {
      for (const net::DnsRecord& record : found->second) {
        if (record.type == type) answer.records.push_back(record);
        if (record.type == DnsType::kCname)
          return aliases < 5 ? Answer(record.fields[0], type, aliases + 1) : net::DnsAnswer();
      }
    }
    // A name marked as silent still answers for the types that it has records of. With an A record
    // alone, it answers a question for A and fails one for TXT.
    answer.answered = !answer.records.empty() || !silent_.contains(text::ToLowerAscii(name));
    return answer;
  }

 private:
  std::map<std::string, std::vector<net::DnsRecord>> records_;
  std::set<std::string> silent_;
};

// Gives an empty text when the pipe cannot be opened. The exit status of the command is not looked
// at, so a failure shows only in what is missing from the output.
std::string OutputOf(const std::string& command) {
  FILE* const pipe = popen(command.c_str(), "r");
  std::string output;
  for (int c; pipe && (c = fgetc(pipe)) != EOF;) output += char(c);
  if (pipe) pclose(pipe);
  return output;
}

std::vector<std::string> Split(const std::string& text, char separator) {
  std::vector<std::string> parts;
  std::istringstream stream(text);
  // std::getline gives no empty part behind a last separator. The script ends each field with one,
  // so an empty field, such as the sender's address, is kept even in the last place.
  for (std::string part; std::getline(stream, part, separator);) parts.push_back(part);
  return parts;
}

// The output is read in order: a part clears the zones, its records fill them, and its tests then
// ask them. Records that came after their tests would be missed.
TEST(Rfc7208, IsFollowedInAllCasesOfItsTestSuite) {
  const testing_support::TestInstallation scratch;
  std::string part;
  Zones zones;
  int tests = 0;
  // The shell works in the scratch folder, because apt-get puts the package into the current one
  // and the pattern python3-spf_*.deb has to find it there.
  for (const std::string& line : Split(OutputOf("cd '" + scratch.folder() + "' && " + kReadSuite), '\x1e')) {
    std::vector<std::string> fields = Split(line, '\x1f');
    const std::string kind = fields.front();
    fields.erase(fields.begin());
    if (kind == "part") {
      part = fields[0];
      zones = {};
    } else if (kind == "record") {
      zones.Add(fields);
    } else {
      ++tests;
      // Without the kind, the fields are the test's name, HELO name, server address, sender's
      // address and, from index 4 on, the accepted results.
      const spf::Sender sender = {spf::ReadAddress(fields[2]), fields[1], fields[3]};
      const auto ask = [&](const std::vector<std::string>& names, DnsType type) {
        std::vector<net::DnsAnswer> answers;
        for (const std::string& name : names) answers.push_back(zones.Answer(name, type));
        return answers;
      };
      const std::string result = kResults.at(spf::CheckHost(sender, spf::DomainOf(sender), ask));
      const std::vector<std::string> accepted(fields.begin() + 4, fields.end());
      EXPECT_THAT(accepted, testing::Contains(result)) << part << ": " << fields[0];
    }
  }
  // Without the suite the loop would see no test and succeed, so the count has to prove that it
  // ran.
  EXPECT_GT(tests, 200);
}

}  // namespace
