// What phishupdate, spamupdate and patchcheck are alike in: a task reads its settings, checks at its start and then by
// its interval, reads its settings again after a refresh, and mails the administrator. A plug-in derives its class, and
// its two exports are a call each:
//
//   return update::InitTask(task, plugin_key, [&] { return std::make_unique<MyTask>(registry_root, folder); });
//   return update::RunTask(stop, task);
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "outside/scanfw/strings.h"
#include "outside/taskhost/task.h"
#include "platform/ado/ado.h"
#include "update/frame/failure.h"
#include "update/frame/notifier.h"

namespace update {

struct TaskNames {
  const char* log_source;
  const char* log_file;
  const char16_t* string_table;
  const char* title;       // in the lines of its start and end
  const char* check_line;  // before each check
};

class UpdateTask {
 public:
  UpdateTask(const TaskNames& names, std::u16string_view registry_root, std::u16string_view application_folder);
  virtual ~UpdateTask() = default;

  // The steps of the start, in their order. The log tells why one gives false.
  bool OpenConfigDb();  // a file that cannot be opened fails only the next step
  bool ReadAll();
  bool CreatePickupSubmitter();
  bool OpenStringTable();

  // Until the stop. `minute` is in milliseconds.
  void Run(sys::Event& stop, DWORD minute);
  void LogEnd() const;

  const Log& log() const { return log_; }

 protected:
  // These may fail by an exception. What ReadSettings has read before a failure counts. Check runs only while the task
  // is enabled, and at once when it becomes so.
  virtual void ReadSettings() = 0;
  virtual void ReadRegistrySettings();
  virtual void Check(sys::Event& stop) = 0;

  // The minutes until the next check. They are asked for, and then told, after each check and each reading of settings.
  virtual DWORD NextPeriod() = 0;
  virtual void TellPeriod(DWORD /*before*/, DWORD /*now*/) const {}

  // Values of the product's key, or of one below it. A missing one is a failure.
  DWORD RegistryNumber(const char16_t* name, const char16_t* subkey = u"") const;
  std::u16string RegistryText(const char16_t* name) const;

  // A text of the task's string table, shorter than `room`. A missing one is a failure.
  template <class... T>
  std::u16string LoadText(const char16_t* key, DWORD room, const T&... values) const {
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    return FormatText(key, room, text::Args(args, sizeof...(T)));
  }
  // To the administrator. A failure is only logged, by the format `not_sent`, which takes the result.
  void SubmitNotificationMail(const std::u16string& subject, const std::u16string& body, const char* not_sent) const;

  bool enabled_ = false;  // from the settings

  _Connection& database() const { return *database_; }
  const std::u16string& registry_root() const { return registry_root_; }
  const std::u16string& application_folder() const { return application_folder_; }
  const std::u16string& administrator() const { return administrator_; }
  const std::u16string& product_name() const { return product_name_; }
  DWORD build() const { return build_; }

 private:
  void ReadAdministratorEmail();
  void ReadStandardSchema();
  DWORD ReadRefreshCounter() const;
  bool TakeChangedSettings();
  void RunCheck(sys::Event& stop);
  std::u16string FormatText(const char16_t* key, DWORD room, text::Args values) const;

  const TaskNames names_;
  const std::u16string registry_root_;
  const std::u16string application_folder_;
  const Log log_;
  com::Ptr<_Connection> database_;
  std::u16string administrator_;
  std::u16string product_name_;
  DWORD build_ = 0;
  DWORD refresh_counter_ = 0;
  std::optional<Notifier> notifier_;
  std::unique_ptr<StringTable, int (*)(StringTable*)> strings_{nullptr, VeskUninit};
};

// ProcessInit and ProcessMain.
LONG InitTask(void** task, const char16_t* plugin_key, const std::function<std::unique_ptr<UpdateTask>()>& make);
LONG RunTask(sys::Event* stop, void** task);

}  // namespace update
