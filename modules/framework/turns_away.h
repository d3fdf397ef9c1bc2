// For contexts that work while the sender of a mail still waits. Each mail is brought to them before it is accepted,
// unless all say that they would refuse and delay none.
#pragma once

namespace framework {

class TurnsAway {
 public:
  virtual bool MayTurnAway() const = 0;  // by the settings as they were read last

 protected:
  ~TurnsAway() = default;
};

}  // namespace framework
