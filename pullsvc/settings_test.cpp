// The file fetchwell.xml, and the names of servers in it.
#include <sys/stat.h>

#include "pullsvc/server_address.h"
#include "pullsvc/service_test.h"

namespace pullsvc {
namespace {

class SettingsTest : public InstallationTest {
 protected:
  SettingsTest() {
    // Nullopt stands for a reading without error; Edit turns it into an empty string, which the
    // tests below compare with.
    EXPECT_EQ(written_.ReadConfData(scheme_), std::nullopt);
    // The first login holds characters that are markup in XML, so it comes back whole only if it
    // is escaped on writing.
    written_.mailboxes = {MailboxAt("one", "a&<n>n"), MailboxAt("two", "cy")};
    written_.mailboxes[1].send_to_alternate = false;
  }

  // Reads the file after somebody has changed it. The result is the error.
  std::string Edit(const std::string& from, const std::string& to) {
    // Each call writes the file afresh, so an edit never builds on the one before. Only the first
    // occurrence of the text is replaced, and it must exist: otherwise find gives npos and replace
    // throws.
    written_.WriteConfData(scheme_);
    std::string text = Content("Data/fetchwell.xml");
    sys::ReplaceFile(written_.FilePath(), text.replace(text.find(from), from.size(), to));
    read_ = {};
    return read_.ReadConfData(scheme_).value_or("");
  }

  CDownConf written_, read_;
};

TEST_F(SettingsTest, WhatIsWrittenComesBack) {
  // All 256 byte values go in, zero and invalid UTF-8 included, because a password need not be
  // text that XML can hold.
  for (int byte = 0; byte < 256; ++byte) written_.mailboxes[0].password += char(byte);
  written_.dialup = {true, "Provider", "\xC3\xA4nn", "line", DialOption::kOnlyIfConnected, {}};
  written_.dialup.forbidden_hours[6][1] = true;
  scheme_.ServiceKey().SetText(u"AlternateSender", u"sender@localhost");
  // Others may read the file before it is written again; the last check of this test expects that
  // writing takes this right away.
  chmod(written_.FilePath().c_str(), 0644);
  ASSERT_EQ(Edit(">cy<", ">\n  cy\n<"), "");
  ASSERT_THAT(read_.mailboxes, SizeIs(2));
  EXPECT_EQ(read_.mailboxes[0].login, "a&<n>n");
  EXPECT_EQ(read_.mailboxes[0].password, written_.mailboxes[0].password);
  EXPECT_EQ(read_.mailboxes[0].substitute_sender, "sender@localhost");
  EXPECT_EQ(read_.mailboxes[1].login, "cy");
  EXPECT_FALSE(read_.mailboxes[1].send_to_alternate);
  EXPECT_EQ(read_.dialup.user + read_.dialup.password, "\xC3\xA4nnline");
  EXPECT_EQ(read_.dialup.option, DialOption::kOnlyIfConnected);
  EXPECT_EQ(read_.dialup.forbidden_hours, written_.dialup.forbidden_hours);
  // A forbidden hour is written as 0, a permitted one as 1. Index [6][1] is therefore the second
  // digit of day7, with the other 23 left at 1.
  EXPECT_THAT(Content("Data/fetchwell.xml"), HasSubstr("\n      <day7>101111111111111111111111</day7>\n"));
  EXPECT_THAT(Content("Data/fetchwell.xml"), Not(HasSubstr("s3cret")));
  struct stat file = {};
  stat(written_.FilePath().c_str(), &file);
  EXPECT_EQ(file.st_mode & S_IRWXO, 0u);
}

TEST_F(SettingsTest, AnErrorEndsTheReadingAndIsTold) {
  const struct {
    const char *from, *to, *error;
    size_t mailboxes;
  } kCases[] = {
      {"</pop>", "", "Unable to load XML document into the parser", 0},
      {"dial if not", "dial when not", "Invalid value in node 'fetchwell/dialup/option'", 0},
      {"<day3>1", "<day3>", "Invalid schedular format", 0},
      {">10<", ">010<", "Invalid value for 'fetchwell/pop/check_period'", 0},
      {">10<", ">4294967306<", "Invalid value for 'fetchwell/pop/check_period'", 0},
      {">51200<", ">-1<", "Invalid value for 'fetchwell/pop/max_size'", 0},
      {"<login>cy</login>", "", "Missing node 'fetchwell/pop/mailboxes/mailbox/login'", 1},
      {"to_field", "", "'send to' field error", 1},
  };
  // The last column shows how far the reading came: an error in the second mailbox leaves the
  // first one in place. Among the numbers, 010 fails for its leading zero, and 4294967306 is 2^32
  // + 10, which would pass as 10 if it were cut to 32 bits.
  for (const auto& test : kCases) {
    EXPECT_THAT(Edit(test.from, test.to), HasSubstr(test.error));
    EXPECT_THAT(read_.mailboxes, SizeIs(test.mailboxes)) << test.error;
    EXPECT_THAT(Log(), HasSubstr(test.error));
  }
}

TEST_F(SettingsTest, OnlyTheExactWordDeletes) {
  // A misspelt, capitalised or empty word is no error either; it reads as "inform", so that a
  // typing mistake cannot cause mails to be deleted.
  for (const std::string word : {"delete", "Delete", "infrom", ""}) {
    EXPECT_EQ(Edit("inform", word), "");
    EXPECT_EQ(read_.inform_if_larger, word != "delete");
  }
}

TEST_F(SettingsTest, NoOtherFileIsRead) {
  sys::ReplaceFile(Path("secret"), "true");
  // The other file holds the word "true", so log_pop would come back true if the parser fetched
  // the entity.
  Edit("<fetchwell>\n  <logs>\n    <log_pop>true",
       "<!DOCTYPE fetchwell [<!ENTITY x SYSTEM \"" + Path("secret") + "\">]><fetchwell><logs><log_pop>&x;");
  EXPECT_FALSE(read_.log_pop);
}

TEST(ServerAddressTest, Forms) {
  const std::pair<const char*, ServerAddress> kGood[] = {
      {"host", {"host", 110, false}},        {"host:1110", {"host", 1110, false}},  {"host:995", {"host", 995, true}},
      {"pop3s://host", {"host", 995, true}}, {"POP3S://[::1]:1", {"::1", 1, true}}, {"[::1]", {"::1", 110, false}},
  };
  for (const auto& [text, address] : kGood) EXPECT_EQ(ParseServerAddress(text), address) << text;
  // An IPv6 address needs both brackets, and a port after it needs its colon. Ports run from 1 to
  // 65535, with nothing behind the digits.
  for (const char* text : {"", "::1", "[::1", "[::1]110", "host:", "host:0", "host:65536", "host:1x", "imap://host"}) {
    EXPECT_EQ(ParseServerAddress(text), std::nullopt) << text;
  }
}

}  // namespace
}  // namespace pullsvc
