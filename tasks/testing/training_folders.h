// The training folders of the installation that a test or benchmark works in, and the requests for a pass. Whoever uses
// them links `training_folders`.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "platform/testing/dovecot.h"
#include "update/testing/tasks.h"

namespace training_testing {

enum Road { kStore = 1, kImap = 2 };  // as select_pf

constexpr char kSpam[] = "This is spam";
constexpr char kHam[] = "This is not spam";
constexpr char kBlock[] = "Block this sender";
constexpr char kAllow[] = "Allow this sender";
constexpr char kNewsletter[] = "Allow this newsletter";

constexpr char kPassword[] = "s3cret \"and\\more";  // of the user ann

const update_testing::Task& TaskOf(Road road);

// As the console does them. False when the task does not run.
bool LeaveImapSettings(const std::string& server, WORD port, bool use_ssl, const std::string& password = kPassword);
bool RequestPass(Road road);
void WaitForEndOfPass(Road road);
void RunPass(Road road);  // both; throws when the task does not run

// What the token files hold.
struct Learnt {
  Learnt();
  DWORD spam = 0;
  DWORD good = 0;
  DWORD tokens = 0;
};

std::string MailOf(const std::string& text);  // with LF at its lines' ends, and the first words as its subject

// For the store, the server shares public/. Over IMAP it has an empty namespace of its own.
testing_support::DovecotOptions ServerFor(Road road);

// A task that runs in this process and has made its folders, which are then reached as files.
class TrainingFolders {
 public:
  explicit TrainingFolders(Road road);

  void Pass() const { RunPass(road_); }
  void Stop() { task_.reset(); }
  std::string Log() const { return update_testing::LogOf(TaskOf(road_)); }

  std::filesystem::path PathOf(const std::string& folder) const;
  // The result is its path. `place` is such as "cur/1:2,S"; without one it is new mail.
  std::string Put(const std::string& folder, const std::string& mail, const std::string& place = {});
  size_t Waiting(const std::string& folder) const;
  size_t Processed(const std::string& folder) const { return Waiting(folder + ".Processed"); }

 private:
  const Road road_;
  std::optional<testing_support::Dovecot> server_;
  std::optional<update_testing::RunningTask> task_;
  int mails_ = 0;
};

}  // namespace training_testing
