/*
 * Puts updates into the folder of a test web server in the form that the update tasks fetch.
 * Archives are packed by the zip program in a work folder and then published with a time stamp
 * beside them, while phishing lists are announced by a number. ForeignTokens makes content for
 * PublishTokens by teaching a filter in a separate installation.
 */
#include "update/testing/update_server.h"

#include "outside/spamcore/testing/training.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/format.h"

namespace update_testing {

UpdateServer::UpdateServer(std::string_view settings) : WebServer(settings) {
  Publish("quillon/index.html", "");
}

void UpdateServer::PublishRevision(DWORD number, std::string_view lines) const {
  Publish("quillon/phishrev" + std::to_string(number), lines);
  PublishNumber(std::to_string(number) + "\n");
}

void UpdateServer::PublishFullList(DWORD number, std::string_view lines) {
  PublishArchive("phishlist", Zip("phishlist", lines));
  PublishNumber(std::to_string(number) + "\n");
}

void UpdateServer::PublishTokens(std::string_view token_file) {
  PublishArchive("spam", Zip("spam.tok", token_file));
}

void UpdateServer::PublishArchive(const std::string& name, std::string_view archive) {
  Publish("quillon/" + name + ".zip", archive);
  // The year grows with each archive, whatever its name: the first stamp is 2026-12-26-09:00:00,
  // the second 2027-12-26-09:00:00.
  Publish("quillon/" + name + ".txt", text::Format("%d-12-26-09:00:00", 2026 + stamps_++));
}

void UpdateServer::PublishPatches(std::string_view list) const {
  Publish("quillon/patches.xml", list);
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  config.SetText(u"PatchListUrl", text::FromUtf8(Url("quillon/patches.xml")));
}

// The old new.zip is removed first because zip adds to an existing archive, which would carry
// entries over from the previous call. `name` goes unquoted into the shell command, so it must be
// a plain word.
std::string UpdateServer::Zip(const std::string& name, std::string_view content) const {
  Publish("work/" + name, content);
  const std::string work = sys::JoinPath(folder(), "work");
  const std::string command = text::Format("cd '%s' && rm -f new.zip && zip -q new.zip %s", work, name);
  if (std::system(command.c_str()) != 0) throw std::runtime_error(command + " has failed");
  return sys::ReadWholeFile(sys::JoinPath(work, "new.zip")).value();
}

std::string ForeignTokens(const std::vector<std::string>& texts) {
  const testing_support::TestInstallation publisher;
  const spamcore_testing::Files files;
  com::Check(spamcore_testing::Teach(files.spam, texts));
  return sys::ReadWholeFile(files.spam).value();
}

}  // namespace update_testing
