// The mail server that takes all mail for other places.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "platform/text/types.h"

namespace smtp {

struct Answer {
  enum Kind { kTaken, kRefused, kLater };
  Kind kind;
  std::string text;  // what the server said, or why it said nothing; on one line
};

class NextHop {
 public:
  // smtp://host:port or smtps://...; empty for none. Throws a std::runtime_error for anything else.
  explicit NextHop(const std::string& url);

  bool exists() const { return !url_.empty(); }

  // One answer for each recipient. The mail goes there once, unless the server refuses one of the recipients: then each
  // gets a transfer and an answer of its own.
  std::vector<Answer> Transfer(const std::string& sender, const std::vector<std::string>& recipients,
                               const std::string& mail_file) const;

  // Transfers that still run a while later end, and are to be repeated.
  void Stop() { is_stopping_ = true; }

 private:
  const std::string url_;
  std::atomic<bool> is_stopping_ = false;
};

}  // namespace smtp
