// How the engine's own code fails: by an exception that carries the number its caller gets.
#pragma once

#include "platform/ese/ese.h"
#include "platform/system/sqlite.h"

namespace ese {

struct Failure {
  JET_ERR code;
};

// The number for one of SQLite's result codes.
JET_ERR ErrorOf(int sqlite_result);

// Runs the body of one of the engine's calls; without an answer of its own, its end is a success.
template <class Body>
JET_ERR Guard(Body body) noexcept {
  try {
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
      return JET_errSuccess;
    } else {
      return body();
    }
  } catch (const Failure& failure) {
    return failure.code;
  } catch (const sqlite::Error& error) {
    return ErrorOf(error.code);
  } catch (const std::bad_alloc&) {
    return JET_errOutOfMemory;
  } catch (...) {
    return JET_errInternal;
  }
}

}  // namespace ese
