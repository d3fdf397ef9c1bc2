// How all processes of the suite keep their heaps, so that one that is warm does not grow. The scan host has more.
#include <malloc.h>

namespace {

// Else each thread gets a heap of its own, and each heap grows until it could hold the most that any thread needs.
constexpr int kMostHeaps = 4;

[[maybe_unused]] const int kFewHeaps = mallopt(M_ARENA_MAX, kMostHeaps);

}  // namespace
