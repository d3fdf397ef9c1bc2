// The table of odd mails: we read each as the readers do that it names, and they do.
#include "mime/odd_mails.h"

#include <fstream>

#include "mime/mail_testing.h"
#include "platform/system/file.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/installation.h"
#include "platform/text/format.h"

namespace {

using namespace mime_testing;

// Goes on behind the inserted text, so `to` may contain `from`. `from` must not be empty, or the
// search would never end.
std::string ReplaceAll(std::string text, std::string_view from, std::string_view to) {
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
  return text;
}

TEST(OddMails, AreReadAsPeopleSeeThem) {
  for (const OddMail& odd : OddMails()) {
    // Drops one line break before a closing quote, since the rows leave out the break that ends a
    // text.
    EXPECT_EQ(ReplaceAll(Tree(*Load(odd.mail)), "\n\"", "\""), odd.tree) << odd.what;
  }
}

// Of the readers that are installed.
TEST(OddMails, AreSeenSoByTheReadersNamed) {
  const testing_support::TestInstallation installation;
  testing_support::Dovecot server(
      {.certificate_name = "", .protocol = testing_support::DovecotOptions::kImap, .password = "password"});
  const std::string folder = installation.folder() + "/mails";
  sys::MakeFolder(folder);
  const std::vector<OddMail> mails = OddMails();
  for (size_t i = 0; i < mails.size(); ++i) {
    // The temporary stream closes at the end of the statement, so each file is complete before the
    // readers start.
    std::ofstream(text::Format("%s/%03d", folder, i)) << Mail(mails[i].mail);
    server.Put("ann", Mail(mails[i].mail));
  }
  const std::string command =
      text::Format("/usr/bin/python3 '%s' '%s' %d password", MAIL_READERS, folder, server.port());
  FILE* const output = popen(command.c_str(), "r");
  size_t number = 0;
  char letter = 0;
  char tree[4000];
  size_t answers = 0;
  // An answer is one line with the mail's number, the reader's letter and the tree. `%zu` skips
  // the break that the line before has left.
  for (; fscanf(output, "%zu\t%c\t%3999[^\n]", &number, &letter, tree) == 3; ++answers) {
    const OddMail& odd = mails.at(number);
    if (odd.readers.find(letter) != odd.readers.npos) {
      // Breaks within an answer are spelled as a backslash and an n to keep it on one line, so the
      // expected tree is spelled alike.
      EXPECT_EQ(tree, ReplaceAll(odd.tree, "\n", "\\n")) << letter << ": " << odd.what;
    }
  }
  EXPECT_EQ(pclose(output), 0);
  // Keeps the test from passing when hardly any reader has answered. Answers of readers that the
  // row does not name count too.
  EXPECT_GE(answers, 2 * mails.size());
}

}  // namespace
