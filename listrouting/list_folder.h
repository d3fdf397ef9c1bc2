// Where list routing leaves mail for the list server, below the installation's folder.
#pragma once

namespace listroute {

constexpr char kIncomingFolder[] = "listsvc/Incoming";

}  // namespace listroute
