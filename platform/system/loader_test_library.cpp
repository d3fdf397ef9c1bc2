// Built into two libraries. Their classes and variables have the same names and belong to each library alone.
#include "platform/text/types.h"

namespace {

constexpr char kThisLibrary[] = LIBRARY_NAME;

}  // namespace

struct Failure {
  virtual ~Failure() = default;
  virtual const char* Library() const { return kThisLibrary; }
};

inline int calls = 0;

extern "C" PLATFORM_API int CountCall() {
  return ++calls;
}

extern "C" PLATFORM_API const char* NameFromCaughtObject() {
  try {
    throw Failure();
  } catch (const Failure& failure) {
    return failure.Library();
  }
}
