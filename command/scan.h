// Sends one mail the way that it would take through the SMTP service, and says in plain words what happened. It goes
// through the same event handlers, in a queue that is thrown away; instead of a delivery there is the outcome.
#pragma once

#include <optional>
#include <string>
#include <vector>

struct ScanRequest {
  std::string file;
  // What is not given comes from the mail's header.
  std::optional<std::string> sender = {};
  std::vector<std::string> recipients = {};
  std::optional<std::string> address = {};  // of the client
  std::optional<std::string> helo_name = {};
  std::string save_as = {};  // a file for the mail as it would be delivered
};

// The program's result: 0 when the mail was scanned, whatever the verdict. Throws a std::runtime_error that says what
// is wrong with the request, and a _com_error.
int ScanMail(const ScanRequest& request);
