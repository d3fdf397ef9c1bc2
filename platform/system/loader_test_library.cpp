// Built into two libraries. Their classes and variables have the same names and belong to each library alone.
#include <atomic>

#include "platform/text/types.h"

namespace {

constexpr char kThisLibrary[] = LIBRARY_NAME;

std::atomic<bool> objects_exist = true;

struct Object {
  ~Object() { objects_exist = false; }
} object;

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

extern "C" PLATFORM_API bool ObjectsExist() {
  return objects_exist;
}
