// Settings of SQLite for the whole process, made when this library is loaded and so before anybody uses it.
#include <sqlite3.h>

namespace {

// SQLite would keep count of its memory, for which all threads take one lock with every allocation. Nobody asks for it.
[[maybe_unused]] const int kNoStatistics = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);

}  // namespace
