// A web server that publishes updates as docs/updates.md tells, for the installation that the process works in.
#pragma once

#include <string>

#include "platform/testing/web_server.h"

namespace update_testing {

class UpdateServer : public testing_support::WebServer {
 public:
  explicit UpdateServer(std::string_view settings = "");

  // Each ends with the file that makes clients ask for the others.
  void PublishRevision(DWORD number, std::string_view lines) const;
  void PublishFullList(DWORD number, std::string_view lines);
  void PublishTokens(std::string_view token_file);

  // `name` is without ".zip". Its stamp is later than all before.
  void PublishArchive(const std::string& name, std::string_view archive);
  void PublishNumber(std::string_view number) const { Publish("quillon/phishlist", number); }
  void PublishPatches(std::string_view list) const;  // and names it in the settings

 private:
  std::string Zip(const std::string& name, std::string_view content) const;

  int stamps_ = 0;
};

// The token file of another installation, which has learnt these mails as spam.
std::string ForeignTokens(const std::vector<std::string>& texts);

}  // namespace update_testing
