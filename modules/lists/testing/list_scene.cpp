/*
 * Builds sample mails and runs them through one list module in an engine that starts with the
 * first mail or refresh. Settings go into the database and the registry, and a running engine
 * takes them up at Refresh(). Send() keeps the processed message and its new log lines, which the
 * readers of properties then look at until the next mail replaces them.
 */
#include "modules/lists/testing/list_scene.h"

#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace lists_testing {
namespace {

sys::RegKey Key(const std::u16string& name) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\" + name);
  return key;
}

// Begins with a header field, as it continues the mail's own header. The third part is the
// returned mail, whose To is what tells one bounce from another.
std::string Report(const std::string& returned_to) {
  return "Content-Type: multipart/report; report-type=delivery-status; boundary=b\r\n\r\n"
         "--b\r\n\r\nIt could not be delivered.\r\n"
         "--b\r\nContent-Type: message/delivery-status\r\n\r\nReporting-MTA: dns; mx.example\r\n\r\nAction: failed\r\n"
         "--b\r\nContent-Type: message/rfc822\r\n\r\nFrom: bob@localhost\r\nTo: " +
         returned_to + "\r\nSubject: Hello\r\n\r\nText\r\n--b--\r\n";
}

}  // namespace

mta_testing::Mail Sample::AsMail() const {
  const std::string header =
      "Message-ID: <1@example.com>\r\nFrom: " + from + "\r\nTo: " + to + "\r\n" + fields + "Subject: " + subject;
  // A plain text needs the empty line in front that ends the header; a report brings its own after
  // Content-Type.
  return {header + "\r\n" + (returned_to ? Report(*returned_to) : "\r\n" + text + "\r\n"), sender, recipients};
}

// Makes 4 addresses * 2 forms * 8 types = 64 rows. The types -1 and 6 lie just outside the valid
// ones and must match nothing. The envelope's sender, for example, is met by type 3, its own, and
// by type 5, which is for both kinds of sender. The names are in capitals, unlike those of the
// sample, so a match has to ignore case.
std::vector<TypedRow> RowsOfAllTypes() {
  const struct {
    std::string name, domain;
    int type, of_both;
  } addresses[] = {{"TO", "header.example", 0, 4},
                   {"FROM", "header.example", 1, 5},
                   {"BOB", "localhost", 2, 4},
                   {"SENDER", "envelope.example", 3, 5}};
  std::vector<TypedRow> rows;
  for (const auto& address : addresses) {
    for (const char* between : {"@", "*@"}) {
      for (int type = -1; type <= 6; ++type) {
        rows.push_back({"'" + address.name + between + address.domain + "', " + std::to_string(type),
                        type == address.type || type == address.of_both, address.of_both == 5});
      }
    }
  }
  return rows;
}

void ListTest::Configure(const std::string& statement) const {
  scene_.Execute("config.mdb", text::FromUtf8(statement));
}

void ListTest::ListOnly(const std::string& table, const std::string& entry_and_type) const {
  Configure("DELETE FROM " + table);
  Configure("INSERT INTO " + table + " (entry, type) VALUES (" + entry_and_type + ")");
}

void ListTest::SetValue(const char16_t* name, DWORD value) const {
  Key(u"Config").SetNumber(name, value);
}

void ListTest::Refresh() {
  if (engine_) return scene_.Refresh();
  Key(u"Engines\\ENGCFG").SetNumber(u"RefreshPeriod", 0);
  // Reads `prepared_` anew for each mail, so a test may change it between two mails without a new
  // engine.
  const auto prepare = [this](IPropertyBag* bag, VARIANT*) {
    for (auto [name, value] : prepared_) bag->Write(name, value ? &*value : nullptr);
  };
  engine_.emplace(std::vector<mta_testing::TestModule>{{.name = "first", .work = prepare}}, kSourceSubmission,
                  std::vector{library_});
}

void ListTest::Send(const Sample& sample) {
  if (!engine_) Refresh();
  // Takes away the lines written before, such as those of the start, so that `lines_` has only
  // those of this mail.
  scene_.NewLines(log_name_);
  message_.emplace(*engine_, sample.AsMail());
  EXPECT_EQ(message_->Process(), S_OK);
  lines_ = scene_.NewLines(log_name_);
}

std::string ListTest::Text(const char16_t* property) {
  return text::ToUtf8(Get(property).Text());
}

std::optional<LONG> ListTest::Number(const char16_t* property, VARTYPE type) {
  const com::Variant value = Get(property);
  if (value.vt == VT_EMPTY) return std::nullopt;
  // A wrong type fails the test but does not end it; the number is still returned.
  EXPECT_EQ(value.vt, type) << text::ToUtf8(property);
  return value.Number();
}

}  // namespace lists_testing
