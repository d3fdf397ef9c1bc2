// What a new installation does to real mail: how many of the corpus's mails it marks or holds back, and whether saving
// a mail without a change gives the same bytes.
#include <gtest/gtest.h>

#include <cstdio>

#include "mime/mail_testing.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/corpus.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/smtp_client.h"
#include "tests/programs.h"

namespace {

using suite_testing::Service;

constexpr size_t kMostGoodMailsMarked = 4;

// With both kinds of line ends.
size_t CountAlteredBySaving(const std::vector<std::string>& mails) {
  const auto is_kept = [](const std::string& mail) {
    return mime_testing::SavedChanges(mime_testing::LoadBytes(mail), mail) == mail;
  };
  return size_t(std::ranges::count_if(mails, [&](const std::string& mail) {
    std::string bare = mail;
    std::erase(bare, '\r');
    return !is_kept(mail) || !is_kept(bare);
  }));
}

// Those that do not arrive in the inbox without a tag.
size_t CountMarked(const std::vector<std::string>& mails) {
  const testing_support::TestInstallation installation;
  Service::Set(u"Listen", u"127.0.0.1:0");
  Service service;
  for (const std::string& mail : mails) {
    testing_support::SmtpClient(service.address()).SendMail("ann@localhost", {"bob@localhost"}, mail);
  }
  size_t untouched = 0;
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

}  // namespace

int main() {
  const std::vector<std::string> good = testing_support::GoodCorpusMails(), spam = testing_support::SpamCorpusMails();
  const size_t altered = CountAlteredBySaving(good) + CountAlteredBySaving(spam);
  std::printf("Altered by saving without a change: %zu of %zu mails\n", altered, good.size() + spam.size());
  const size_t marked = CountMarked(good);
  std::printf("Marked or held back: %zu of %zu good mails\n", marked, good.size());
  std::printf("Marked or held back: %zu of %zu spam mails\n", CountMarked(spam), spam.size());
  return altered == 0 && marked <= kMostGoodMailsMarked ? 0 : 1;
}
