// Control over the suite's services. Each operation leaves its outcome as the thread's last error, and its result is
// non-zero when that is none.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "common/util/text_arg.h"
#include "platform/system/service.h"
#include "platform/system/wait.h"

namespace util {

enum DependentFilter : DWORD { kActiveDependents = 1, kInactiveDependents = 2, kAllDependents = 3 };

// The services that depend on one, in the order in which they have to stop, with a cursor. It is read in the width in
// which it was asked for.
struct CHlpDependents {
  struct Entry {
    std::u16string name;
    std::u16string display_name;
    sys::ServiceStatus status;
  };
  std::vector<Entry> entries;
  size_t cursor = 0;
  bool wide = false;
};

class CHlpServiceManager {
 public:
  // Only this machine's services can be reached.
  int OpenA(std::string_view machine = {}) { return OpenW(text::FromAnsi(machine)); }
  int OpenW(std::u16string_view machine = {});
  void Close() { open_ = false; }

  // Without `wait` they return when the service has answered.
  int StartServiceA(std::string_view name, bool wait, DWORD milliseconds = sys::kInfinite) {
    return StartServiceW(text::FromAnsi(name), wait, milliseconds);
  }
  int StartServiceW(std::u16string_view name, bool wait, DWORD milliseconds = sys::kInfinite);
  int StopServiceA(std::string_view name, bool wait, DWORD milliseconds = sys::kInfinite) {
    return StopServiceW(text::FromAnsi(name), wait, milliseconds);
  }
  int StopServiceW(std::u16string_view name, bool wait, DWORD milliseconds = sys::kInfinite);

  int QueryStateA(std::string_view name, DWORD& state) { return QueryStateW(text::FromAnsi(name), state); }
  int QueryStateW(std::u16string_view name, DWORD& state);
  int WaitForStateA(std::string_view name, DWORD state, DWORD milliseconds = sys::kInfinite) {
    return WaitForStateW(text::FromAnsi(name), state, milliseconds);
  }
  int WaitForStateW(std::u16string_view name, DWORD state, DWORD milliseconds = sys::kInfinite);

  int GetDisplayNameA(std::string_view name, std::string& text) { return GetDisplayName(name, &text); }
  int GetDisplayNameW(std::u16string_view name, std::u16string& text) { return GetDisplayName(name, &text); }
  int GetStartTypeA(std::string_view name, DWORD& type) { return GetStartTypeW(text::FromAnsi(name), type); }
  int GetStartTypeW(std::u16string_view name, DWORD& type);
  int GetAccountA(std::string_view name, std::string& account) { return GetAccount(name, &account); }
  int GetAccountW(std::u16string_view name, std::u16string& account) { return GetAccount(name, &account); }

  int SetDisplayNameA(std::string_view name, std::string_view text) {
    return SetDisplayNameW(text::FromAnsi(name), text::FromAnsi(text));
  }
  int SetDisplayNameW(std::u16string_view name, std::u16string_view text);
  int SetStartTypeA(std::string_view name, DWORD type) { return SetStartTypeW(text::FromAnsi(name), type); }
  int SetStartTypeW(std::u16string_view name, DWORD type);
  int SetAccountA(std::string_view name, std::string_view account) {
    return SetAccountW(text::FromAnsi(name), text::FromAnsi(account));
  }
  int SetAccountW(std::u16string_view name, std::u16string_view account);

  // Only for a disabled service; for another one the last error is ERROR_SERVICE_DISABLED.
  int IsMarkedForDeleteA(std::string_view name) { return IsMarkedForDeleteW(text::FromAnsi(name)); }
  int IsMarkedForDeleteW(std::u16string_view name);

  int EnumDependentsA(std::string_view name, DWORD filter, CHlpDependents& found) {
    return EnumDependents(name, filter, found, false);
  }
  int EnumDependentsW(std::u16string_view name, DWORD filter, CHlpDependents& found) {
    return EnumDependents(name, filter, found, true);
  }
  // They give the service at the cursor and move on.
  int NextDependentA(CHlpDependents& all, std::string& name) { return TakeDependent(all, false, 1, &name); }
  int NextDependentW(CHlpDependents& all, std::u16string& name) { return TakeDependent(all, true, 1, &name); }
  int PrevDependentA(CHlpDependents& all, std::string& name) { return TakeDependent(all, false, -1, &name); }
  int PrevDependentW(CHlpDependents& all, std::u16string& name) { return TakeDependent(all, true, -1, &name); }
  void SetEnumCursor(CHlpDependents& all, bool to_last) { all.cursor = to_last ? all.entries.size() - 1 : 0; }
  void FreeEnum(CHlpDependents& all) { all = {}; }

  // They wait for each service. Starting takes those that depend on the service along, and so does stopping; a restart
  // starts only those again that it stopped.
  int StartWithDependentsA(std::string_view name) { return StartWithDependentsW(text::FromAnsi(name)); }
  int StartWithDependentsW(std::u16string_view name);
  int StopWithDependentsA(std::string_view name, CHlpDependents* stopped = nullptr) {
    return StopWithDependents(name, stopped, false);
  }
  int StopWithDependentsW(std::u16string_view name, CHlpDependents* stopped = nullptr) {
    return StopWithDependents(name, stopped, true);
  }
  int RestartA(std::string_view name) { return RestartW(text::FromAnsi(name)); }
  int RestartW(std::u16string_view name);

 private:
  int GetDisplayName(const TextArg& name, TextOut text);
  int GetAccount(const TextArg& name, TextOut account);
  int EnumDependents(const TextArg& name, DWORD filter, CHlpDependents& found, bool wide);
  int TakeDependent(CHlpDependents& all, bool wide, int step, TextOut name);
  int StopWithDependents(const TextArg& name, CHlpDependents* stopped, bool wide);

  bool open_ = false;
};

int HlpGetServiceDescription(const TextArg& name, TextOut description);
int HlpSetServiceDescription(const TextArg& name, const TextArg& description);

}  // namespace util
