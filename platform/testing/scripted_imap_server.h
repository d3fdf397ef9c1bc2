// An IMAP server on the loopback address that answers as a test tells it. Otherwise it has a shared namespace and two
// messages in every mailbox, and says OK to everything. A test program that uses it links `pop_servers`.
#pragma once

#include "platform/testing/scripted_pop_server.h"

namespace testing_support {

class ScriptedImapServer : private ScriptedPopServer {
 public:
  struct Answer {
    std::string command;  // how it begins, behind its tag
    std::string text;     // TAG stands for the tag, and HANG UP at its end for that; an empty one is silence
  };

  // The first that fits is given.
  explicit ScriptedImapServer(std::initializer_list<Answer> answers) : ScriptedImapServer(std::vector(answers)) {}
  explicit ScriptedImapServer(std::vector<Answer> answers) : ScriptedPopServer(ScriptOf(std::move(answers))) {}

  using ScriptedPopServer::Commands;
  using ScriptedPopServer::port;

 private:
  static Script ScriptOf(std::vector<Answer> answers) {
    answers.insert(answers.end(), {{"CAPABILITY", "* CAPABILITY IMAP4rev1 NAMESPACE\r\nTAG OK\r\n"},
                                   {"NAMESPACE", "* NAMESPACE NIL NIL ((\"Public/\" \"/\"))\r\nTAG OK\r\n"},
                                   {"SELECT", "* 2 EXISTS\r\nTAG OK\r\n"},
                                   {"", "TAG OK\r\n"}});
    return [answers](const std::string& line, LineSocket& client) {
      const std::string tag = line.empty() ? "*" : line.substr(0, line.find(' '));
      const std::string command = line.substr(line.find(' ') + 1);
      std::string text =
          std::ranges::find_if(answers, [&](const Answer& a) { return command.starts_with(a.command); })->text;
      if (const size_t at = text.find("TAG"); at != text.npos) text.replace(at, 3, tag);
      const size_t end = text.find("HANG UP");
      client.Write(text.substr(0, end));
      return end == text.npos ? kAnswered : kHangUp;
    };
  }
};

}  // namespace testing_support
