// Tells the person, when the console opens, which of the suite's services do not run.
#pragma once

namespace console {

// Each finding is logged, and is a notice. Those that follow from a stopped mail server are only logged.
void CheckServices();

}  // namespace console
