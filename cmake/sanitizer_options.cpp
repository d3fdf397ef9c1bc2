// Linked into every program of a build with a sanitizer.

// The sanitizer of gcc 12 guesses where the thread-local data of a loaded library lies. If that happens to begin 16
// bytes into a page, it takes the bytes before for its bounds, and the leak checker crashes on them. The checker does
// without the guess, for it follows all memory that the loader has allocated. What it passes over needs no report.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_options() {
  return "intercept_tls_get_addr=0:print_suppressions=0";
}

// libdbus, which Qt loads for the console, never frees a kilobyte that it takes once.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:libdbus-1";
}

// The thread sanitizer does not see into Boost's library, which hands the memory of searches from thread to thread, nor
// the C library's own lock around the time zone's name. That of gcc 12 misses when a lock is got by a given moment.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_suppressions() {
  return "race:boost::re_detail\nrace:tzset_internal\nmutex:std::timed_mutex::unlock";
}
