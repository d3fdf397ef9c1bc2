/*
 * Drives a training task from outside, through the named area and the named event that the task
 * itself creates. Settings are left first, then the event is set, and the pass is over when the
 * task has reset it. TrainingFolders puts this together with a mail server and a first pass, after
 * which mails are written and counted as plain files.
 */
#include "tasks/testing/training_folders.h"

#include <unistd.h>

#include <fstream>

#include "outside/spamcore/testing/training.h"
#include "platform/smtp/public_store.h"
#include "platform/system/named_area.h"
#include "platform/system/named_event.h"
#include "tasks/process_now.h"

namespace fs = std::filesystem;

namespace training_testing {
namespace {

std::u16string Global(const char16_t* name) {
  return std::u16string(u"Global\\") + name;
}

std::unique_ptr<sys::NamedEvent> EventOf(Road road) {
  return sys::NamedEvent::Open(Global(road == kStore ? training::kStoreTaskEvent : training::kImapTaskEvent));
}

}  // namespace

const update_testing::Task& TaskOf(Road road) {
  static constexpr update_testing::Task kTasks[] = {{"folderscan", "FolderScan.orvel_log.txt"},
                                                    {"remotefolders", "RemoteFolders.orvel_log.txt"}};
  // The comparison serves as the index: 0 for the store and 1 for IMAP.
  return kTasks[road == kImap];
}

bool LeaveImapSettings(const std::string& server, WORD port, bool use_ssl, const std::string& password) {
  using training::ImapSettingsArea;
  const auto area = sys::NamedArea::Open(Global(training::kImapSettingsArea), sizeof(ImapSettingsArea));
  if (!area) return false;
  // The empty braces fill the text fields with zeros. As the copies below leave out the last byte,
  // a text that is too long is cut but still ends in a NUL.
  ImapSettingsArea settings = {ImapSettingsArea::kFresh, {}, "ann", {}, port, use_ssl};
  server.copy(settings.server, sizeof settings.server - 1);
  password.copy(settings.password, sizeof settings.password - 1);
  *static_cast<ImapSettingsArea*>(area->data()) = settings;
  return true;
}

bool RequestPass(Road road) {
  const auto event = EventOf(road);
  if (event) event->Set();
  return event != nullptr;
}

void WaitForEndOfPass(Road road) {
  // The event is opened anew for each look and released in between, so the loop also ends when the
  // task is gone and its event with it.
  for (std::unique_ptr<sys::NamedEvent> event; (event = EventOf(road)) && event->IsSet(); event.reset()) usleep(2000);
}

void RunPass(Road road) {
  // A request made during a running pass would be lost, because the task resets the event at the
  // end of that pass.
  WaitForEndOfPass(road);
  if (!RequestPass(road)) throw std::runtime_error("The task does not run: " + update_testing::LogOf(TaskOf(road)));
  WaitForEndOfPass(road);
}

Learnt::Learnt() {
  DWORD is_filterable;
  spamcore_testing::MakeWeights();
  SpamcoreLW::FilterableWeightsFile(spamcore_testing::Files().weights.c_str(), &is_filterable, &spam, &good, &tokens);
}

// The subject ends before the first full stop and has at most 70 characters: "Buy now. It is
// cheap" gives "Buy now".
std::string MailOf(const std::string& text) {
  return "From: ann@example.com\nSubject: " + text.substr(0, std::min<size_t>(text.find('.'), 70)) + "\n\n" + text +
         "\n";
}

testing_support::DovecotOptions ServerFor(Road road) {
  return {.protocol = testing_support::DovecotOptions::kImap,
          .password = kPassword,
          .shared_maildir = road == kStore ? smtp::MakePublicStore() : ""};
}

// The server must be up and the settings must be left before the pass. That first pass creates the
// folders, without which Put and Waiting would fail.
TrainingFolders::TrainingFolders(Road road) : road_(road) {
  if (road == kImap) server_.emplace(ServerFor(road));
  task_.emplace(TaskOf(road));
  if (server_) LeaveImapSettings("127.0.0.1", server_->port(), false);
  Pass();
}

fs::path TrainingFolders::PathOf(const std::string& folder) const {
  // The folder hierarchy is one directory name with dots between the levels, such as ".Spam
  // filter.This is spam".
  return fs::path(server_ ? server_->shared_maildir() : smtp::MakePublicStore()) / (".Spam filter." + folder);
}

std::string TrainingFolders::Put(const std::string& folder, const std::string& mail, const std::string& place) {
  const std::string name = std::to_string(1'000'000'000 + ++mails_) + ".test";
  const fs::path path = PathOf(folder) / (place.empty() ? "new/" + name : place);
  if (!(std::ofstream(path) << mail).flush()) throw std::runtime_error(path.string() + " cannot be written");
  // Set explicitly because the umask limits the mode with which the stream creates the file.
  fs::permissions(path, fs::perms(0666));
  return path;
}

size_t TrainingFolders::Waiting(const std::string& folder) const {
  // Both parts count, since a mail moves from "new" to "cur" once a mail program has seen it.
  const auto count = [&](const char* part) { return std::distance(fs::directory_iterator(PathOf(folder) / part), {}); };
  return count("new") + count("cur");
}

}  // namespace training_testing
