// The messages whose modules wait for answers from the network. Each keeps threads, memory and sockets here, and its
// sender may have chosen name servers that take their time. So there are only so many places: for one message more, the
// one that has waited longest goes on with the answers that it has. So does a large one whose memory others need.
#pragma once

#include <list>
#include <mutex>
#include <optional>

#include "mta/worksheet.h"
#include "platform/net/dns.h"
#include "platform/system/wait.h"

class WaitingRoom {
 public:
  explicit WaitingRoom(size_t places) : places_(places) {}
  static WaitingRoom& OfProcess();

  // Sends on the large one that has waited longest, if there is any.
  void MakeRoomInMemory();

  // Held by the thread that asks the questions, while it does.
  class Place {
   public:
    Place(WaitingRoom* room, Worksheet::Questions* questions, bool is_large = false);
    ~Place();
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

   private:
    friend WaitingRoom;
    void Lose();  // under the room's lock

    WaitingRoom& room_;
    Worksheet::Questions& questions_;
    const bool is_large_;
    sys::Event is_lost_{true};
    const net::DnsCancel cancel_{&is_lost_};
    std::optional<std::list<Place*>::iterator> entry_;  // until it is lost
  };

 private:
  const size_t places_;
  std::mutex lock_;            // guards the next, and each place's entry
  std::list<Place*> waiting_;  // the first has waited longest
};
