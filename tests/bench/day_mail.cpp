/*
 * Sends mail under running numbers and later looks for these numbers wherever mail can arrive. A
 * number is noted as accepted once the server has answered 250, or at once for a provider's mail;
 * the final account compares the noted numbers with the copies found. Clients share atomic
 * counters and add to the accepted numbers under a lock. The account reads these without it, so
 * all senders must have ended before; the check for repeated mail looks only at what has arrived
 * and can run in between.
 */
#include "tests/bench/day_mail.h"

#include "outside/spamcore/testing/training.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/files.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/format.h"

namespace suite_testing {
namespace {

constexpr std::string_view kNumberField = "X-Day-Number: ";
// Of addresses and texts. What the suite learns and caches then stops growing.
constexpr int kVariants = 20;

// In front of all other fields, so that a search finds this number first. The text must therefore
// begin with its header.
std::string Numbered(int number, const std::string& text) {
  return std::string(kNumberField) + std::to_string(number) + "\r\n" + text;
}

std::vector<Letter> MadeUpLetters(int variant) {
  const auto address = [&](const char* name) { return text::Format("%s%d@example.org", name, variant); };
  std::vector<Letter> letters = {
      WholeSuite::Inbound({.to = "cy@localhost"}, text::Format("192.0.2.%d", 100 + variant)),
      WholeSuite::Inbound({.from = "friend@example.net"}),
      WholeSuite::Inbound({.from = address("partner")}),
      WholeSuite::Inbound({.to = "nobody@localhost"}),
      WholeSuite::Blacklisted(),
      {.from = address("stranger"), .client = WholeSuite::kStranger},
      {.from = "bob@localhost", .to = address("partner")},
  };
  for (const auto& [filter, letter] : WholeSuite::SpamOfEachFilter()) letters.push_back(letter);
  // Commands come only with variants 0 and 10, which block a sender, and 5 and 15, which teach a
  // spam text.
  if (variant % 10 == 0) letters.push_back(WholeSuite::RobotCommand("ADDBLIST: " + address("pest")));
  if (variant % 10 == 5)
    letters.push_back(WholeSuite::RobotCommand("ADDASSPAM\r\n" + spamcore_testing::SpamText(variant)));
  return letters;
}

}  // namespace

void DayMail::SendInbound(const std::string& text) {
  const Letter envelope = WholeSuite::Inbound({});
  Send(envelope, envelope.fields + text);
}

void DayMail::SendOutbound(const std::string& text) {
  Send({.from = "bob@localhost", .to = "dee@example.org"}, text);
}

// Each call takes one turn, whichever thread makes it. Turn 50 is place 2 of round 2 and sends the
// third letter of variant 2; turn 47, the last of its round, sends real mail outwards.
void DayMail::SendNextOfTheDay(const std::vector<std::string>& real_mails) {
  constexpr int kTurns = 24;  // of a round: first the made-up letters, then real mail
  const int turn = turn_++, round = turn / kTurns;
  const std::vector<Letter> letters = MadeUpLetters(round % kVariants);
  if (size_t(turn % kTurns) < letters.size()) return Send(letters[turn % kTurns]);
  // The whole turn is the index, not the place in the round, so later rounds reach other mails.
  // The list must not be empty.
  const std::string& text = real_mails[size_t(turn) % real_mails.size()];
  turn % kTurns == kTurns - 1 ? SendOutbound(text) : SendInbound(text);
}

std::string DayMail::NextForProvider(size_t size) {
  const int number = ++last_;
  // Counts as accepted before anybody has fetched it, so a mail that is never fetched is reported
  // as lost.
  Accept(number);
  fetched_.insert(number);
  std::string mail = Numbered(number, WholeSuite::Inbound({}).Text());
  while (mail.size() < size) mail += "See you on Monday, or on any other day of that week.\r\n";
  return mail;
}

void DayMail::Send(const Letter& envelope, const std::string& text) {
  // The number is used up even if sending fails, which leaves a gap among the accepted ones.
  const int number = ++last_;
  try {
    testing_support::SmtpClient client(server_, envelope.client);
    if (client.SendMail(envelope.from, {envelope.to}, Numbered(number, text)).starts_with("250")) Accept(number);
  } catch (const std::system_error&) {
  }
}

void DayMail::Accept(int number) {
  const std::lock_guard hold(lock_);
  accepted_.insert(number);
}

std::map<int, int> DayMail::Copies() const {
  std::map<int, int> copies;
  const auto count = [&](const std::string&, const std::string& mail) {
    const size_t at = mail.find(kNumberField);
    if (at != mail.npos) ++copies[std::atoi(mail.c_str() + at + kNumberField.size())];
  };
  for (const char* user : {"bob@localhost", "cy@localhost", "nobody@localhost"})
    testing_support::ForFilesIn(smtp::MailboxFolder(user) + "/new", "*", count);
  testing_support::ForFilesIn(suite_.folder() + "/DirrobotProcessed", "*", count);
  for (const testing_support::TakenMail& mail : suite_.next_hop.mails()) count("", mail.text);
  return copies;
}

bool DayMail::IsNoneRepeated() const {
  int repeated = 0;
  for (const auto& [number, copies] : Copies()) {
    if (copies > 1 && ++repeated <= 10) std::printf("Mail %d has arrived %d TIMES.\n", number, copies);
  }
  return repeated == 0;
}

bool DayMail::Account() const {
  // A copy that can change, since looking up a number that never arrived adds it with 0.
  std::map<int, int> copies = Copies();
  int lost = 0, repeated = 0, fetched_again = 0;
  for (const int number : accepted_) {
    if (copies[number] == 0 && ++lost <= 10) std::printf("Mail %d is LOST.\n", number);
    repeated += copies[number] > 1;
    fetched_again += copies[number] > 1 && fetched_.contains(number);
  }
  std::printf("Mails: %d offered, %zu accepted, %d lost, %d arrived more than once, of which %d were fetched\n",
              last_.load(), accepted_.size(), lost, repeated, fetched_again);
  // Repeated mail is only printed, but a run in which nothing was accepted fails.
  return lost == 0 && !accepted_.empty();
}

}  // namespace suite_testing
