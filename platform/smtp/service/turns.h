// Whose turn it is, wherever something is done for clients that others wait for: next comes the party (networks.h) that
// has had no turn for longest. So whoever wants much waits behind himself, and a newcomer waits for hardly anybody. Own
// users have every second turn, however many strangers there are.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <string>

#include "platform/text/types.h"

namespace smtp {

enum class Standing {
  kStranger,
  kOwn,  // belongs to the own networks
};

struct Claim {
  std::string party;
  Standing standing = Standing::kStranger;
  std::string own_sender = {};  // who has a pace of his own at another server (paces.h); no stranger has
};

template <class Item>
class Turns {
 public:
  void Add(const Claim& claim, Item item) {
    Class& own = classes_[size_t(claim.standing)];
    // A newcomer comes before those who had a turn lately, but a stream of them keeps nobody out.
    const Turn last_turn = own.last_turns.try_emplace(claim.party, turn_ - kMemory).first->second;
    own.lines[{last_turn, claim.party}].push_back(std::move(item));
    ++size_;
  }
  size_t size() const { return size_; }

  // Of those who may come; nothing when there is none.
  template <class Condition>
  std::optional<Item> TakeNext(Condition may_come) {
    for (size_t i = 1; i <= classes_.size(); ++i) {
      const size_t next = (turn_ + i) % classes_.size();
      auto& lines = classes_[next].lines;
      const auto first = std::ranges::find_if(lines, [&](const auto& line) { return may_come(line.second.front()); });
      if (first == lines.end()) continue;
      if (turn_ % kMemory == 0) ForgetOld();  // which may lack memory, and then nothing is taken
      return TakeFrom(&classes_[next], lines.extract(first));
    }
    return std::nullopt;
  }

 private:
  using Turn = ULONGLONG;
  using Lines = std::map<std::pair<Turn, std::string>, std::deque<Item>>;  // by the party's last turn, and its name
  struct Class {
    Lines lines;
    std::map<std::string, Turn> last_turns;
  };
  static constexpr Turn kMemory = 3'000;  // after so many, a party that has wanted none is as good as new

  Item TakeFrom(Class* its_class, typename Lines::node_type line) {
    Item item = std::move(line.mapped().front());
    line.mapped().pop_front();
    --size_;
    its_class->last_turns[line.key().second] = line.key().first = ++turn_;
    if (!line.mapped().empty()) its_class->lines.insert(std::move(line));
    return item;
  }

  void ForgetOld() {
    for (Class& each : classes_) {
      std::erase_if(each.last_turns, [&](const auto& party) {
        return party.second + kMemory <= turn_ && !each.lines.contains({party.second, party.first});
      });
    }
  }

  std::array<Class, 2> classes_;  // by standing
  Turn turn_ = kMemory;
  size_t size_ = 0;
};

}  // namespace smtp
