// What an installation does to real mail: how many of the corpus's mails it marks or holds back, when it is new and
// when its Bayesian filter was taught, and whether saving a mail without a change gives the same bytes.
#include <gtest/gtest.h>

#include <cstdio>

#include "mime/mail_testing.h"
#include "modules/tokengen/tokengen.h"
#include "outside/spamcore/testing/training.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/corpus.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/smtp_client.h"
#include "tests/programs.h"

namespace {

using suite_testing::Service;

constexpr double kMostGoodMarked = 0.2;  // per cent

// With both kinds of line ends.
size_t CountAlteredBySaving(const std::vector<std::string>& mails) {
  // Compares whole bytes, so a header folded in another way counts as a change just as lost text
  // does.
  const auto is_kept = [](const std::string& mail) {
    return mime_testing::SavedChanges(mime_testing::LoadBytes(mail), mail) == mail;
  };
  return size_t(std::ranges::count_if(mails, [&](const std::string& mail) {
    std::string bare = mail;
    std::erase(bare, '\r');
    // A mail counts once even where both forms are altered, which keeps the total comparable with
    // the number of mails.
    return !is_kept(mail) || !is_kept(bare);
  }));
}

// Those that do not arrive in the inbox without a tag.
size_t CountMarked(const std::vector<std::string>& mails) {
  // Port 0 lets the system pick a free one, so the address has to be asked from the running
  // service.
  Service::Set(u"Listen", u"127.0.0.1:0");
  Service service;
  for (const std::string& mail : mails) {
    testing_support::SmtpClient(service.address()).SendMail("ann@localhost", {"bob@localhost"}, mail);
  }
  // Counts what came through clean, since a mail held back leaves nothing to count. Of 100 sent,
  // 97 arrive and 2 of these are tagged: 95 are untouched and 5 marked. A mail without a subject
  // is untouched.
  size_t untouched = 0;
  // Ends after about three seconds without a new mail, not after a fixed time; each arrival sets
  // the count back.
  for (int quiet = 0; quiet < 30; ++quiet, usleep(100'000)) {
    for (const std::string& mail : testing_support::TakeFiles(smtp::MailboxFolder("bob@localhost") + "/new")) {
      const mime_testing::Message message = mime_testing::LoadBytes(mail);
      mime::CHeaderField* const subject = message->FindHeader("Subject");
      untouched += !subject || !subject->GetValue().starts_with(u"[SPAM] - ");
      quiet = 0;
    }
  }
  service.End(SIGINT);
  return mails.size() - untouched;
}

using Mails = std::vector<std::string>;

// Of each set every second mail, from the first or from the second.
Mails HalfOf(std::span<const std::string_view> sets, size_t first) {
  // The index starts again in each set, so a set of five gives 0, 2, 4 for first 0 and 1, 3 for
  // first 1. The halves share no position, which keeps taught mails out of the test.
  Mails half;
  for (const std::string_view set : sets) {
    const Mails mails = testing_support::CorpusMails(set);
    for (size_t i = first; i < mails.size(); i += 2) half.push_back(mails[i]);
  }
  return half;
}

// Turns mails into token texts as the filter's own generator makes them. A mail that yields no
// tokens is left out.
void Teach(const std::string& token_file, const Mails& mails) {
  CTokengen generator;
  com::Check(generator.Init());
  Mails texts;
  for (const std::string& mail : mails) {
    char* tokens = nullptr;
    ULONG length = 0;
    com::Check(generator.Generate(com::NewMemoryStream(mail).get(), &tokens, &length, StreamOption::kStream, true));
    // The text leaves out the last byte of the buffer and is copied here, before the buffer is
    // freed.
    if (tokens) texts.emplace_back(tokens, length - 1);
    generator.FreeBuffer(tokens, length);
  }
  com::Check(spamcore_testing::Teach(token_file, texts));
}

// The weights are made from both token files, so these come first, and the filter is switched on
// when its weights are there.
void TeachAndSwitchOn() {
  const spamcore_testing::Files files;
  Teach(files.good, HalfOf(testing_support::kGoodSets, 0));
  Teach(files.spam, HalfOf(testing_support::kSpamSets, 0));
  com::Check(spamcore_testing::MakeWeights());
  ado::OpenConfiguration()->Execute(u"UPDATE antispam2_spamfilter SET enable = 1");
}

// Whether both targets are met.
bool Report(const char* installation, const Mails& good, const Mails& spam, double least_spam) {
  const size_t lost = CountMarked(good), caught = CountMarked(spam);
  // With 3 of 1000 good mails marked the share is 0.3 and the target is missed. An empty list
  // gives no number, and then its target counts as missed too.
  const double lost_share = 100.0 * lost / good.size(), caught_share = 100.0 * caught / spam.size();
  std::printf("%s marks %zu of %zu good mails (%.2f %%, at most %.1f) and %zu of %zu spam (%.1f %%, at least %.0f)\n",
              installation, lost, good.size(), lost_share, kMostGoodMarked, caught, spam.size(), caught_share,
              least_spam);
  return lost_share <= kMostGoodMarked && caught_share >= least_spam;
}

}  // namespace

int main() {
  const Mails good = testing_support::GoodCorpusMails(), spam = testing_support::SpamCorpusMails();
  const size_t altered = CountAlteredBySaving(good) + CountAlteredBySaving(spam);
  std::printf("Altered by saving without a change: %zu of %zu mails\n", altered, good.size() + spam.size());
  const testing_support::TestInstallation installation;
  // Has to come before the teaching, which changes the same installation.
  const bool is_useful_at_once = Report("A new installation", good, spam, 40);
  TeachAndSwitchOn();
  const bool learns = Report("Taught every second mail, of the others it", HalfOf(testing_support::kGoodSets, 1),
                             HalfOf(testing_support::kSpamSets, 1), 90);
  // The script writes to the same output; without this its lines could come before the ones above.
  std::fflush(stdout);
  if (std::system(("'" PEER_SCRIPT "' '" + testing_support::CorpusFolder() + "'").c_str()) != 0)
    std::puts("rspamd could not be asked.");
  // The comparison with rspamd is for reading and has no say in the exit status.
  return altered == 0 && is_useful_at_once && learns ? 0 : 1;
}
