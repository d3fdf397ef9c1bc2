// The mails that are due, and whose turn it is: next comes the party (networks.h) that has had none for longest. So
// whoever sends much waits behind his own mail, and a newcomer waits for hardly anybody. Every other turn is for own
// mail, however many strangers there are.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>

#include "platform/smtp/service/mail.h"

namespace smtp {

class Turns {
 public:
  void Add(QueuedMail mail) {
    // A newcomer comes before those who had a turn lately, but a stream of them keeps nobody out.
    const Turn last_turn = last_turns_.try_emplace(mail.party, turn_ - kMemory).first->second;
    const Place place = {last_turn, mail.party};
    lines_[mail.is_own][place].push_back(std::move(mail));
  }

  bool empty() const { return lines_[false].empty() && lines_[true].empty(); }

  // Not when it is empty.
  QueuedMail TakeNext() {
    const bool is_for_own = turn_ % 2;
    Lines& lines = lines_[lines_[is_for_own].empty() ? !is_for_own : is_for_own];
    Lines::node_type line = lines.extract(lines.begin());
    QueuedMail mail = std::move(line.mapped().front());
    line.mapped().pop_front();
    last_turns_[mail.party] = line.key().first = ++turn_;
    if (!line.mapped().empty()) lines.insert(std::move(line));
    if (turn_ % kMemory == 0) ForgetOld();
    return mail;
  }

 private:
  using Turn = ULONGLONG;
  using Place = std::pair<Turn, std::string>;  // the party's last turn, and its name
  using Lines = std::map<Place, std::deque<QueuedMail>>;
  static constexpr Turn kMemory = 10'000;  // after so many, a party without mail is as good as new

  void ForgetOld() {
    std::erase_if(last_turns_, [&](const auto& party) {
      const Place place = {party.second, party.first};
      return party.second + kMemory <= turn_ && !lines_[false].contains(place) && !lines_[true].contains(place);
    });
  }

  Lines lines_[2];  // of strangers' mail and of own
  std::unordered_map<std::string, Turn> last_turns_;
  Turn turn_ = kMemory;
};

}  // namespace smtp
