// What stands behind a Scorvane.
#pragma once

#include <mutex>

#include "common/log/component_log.h"
#include "outside/scoring/failure.h"
#include "outside/scoring/options.h"
#include "outside/scoring/rule_set.h"
#include "platform/com/error.h"

namespace scoring {

struct LoadedRules {
  std::string folder;
  std::map<int, std::string> versions;  // by the number of the file
  RuleSet set;
};

// It never changes: a mail that is being scored keeps it while a reload makes the next one.
struct InEffect {
  Settings settings;
  std::shared_ptr<const LoadedRules> rules;  // null before the first load
};

struct Engine {
  std::shared_ptr<const InEffect> Current() const {
    const std::lock_guard hold(lock);
    return in_effect;
  }

  // Runs the body of a call: no exception leaves it.
  template <class Body>
  int Guard(const char* call, Body body) const {
    try {
      return body();
    } catch (const Failure& failure) {
      log.Error("%s: %s", call, failure.what());
      return failure.status;
    } catch (const _com_error& error) {
      log.Error("%s: %S (0x%08lX)", call, error.ErrorMessage(), error.Error());
      return error.Error() == E_OUTOFMEMORY ? kNotEnoughMemory : kInvalidArgument;
    } catch (const std::bad_alloc&) {
      log.Error("%s: out of memory", call);
      return kNotEnoughMemory;
    }
  }

  const std::string first_folder;
  const logging::ComponentLog log{"scoring"};
  const PlaceReader reader = {};

  mutable std::mutex lock = {};  // guards the next two
  Options options = {};
  std::shared_ptr<const InEffect> in_effect = std::make_shared<InEffect>();
};

// Hands a text to a caller's buffer.
int CopyOut(std::string_view text, char* buffer, size_t* length);

}  // namespace scoring
