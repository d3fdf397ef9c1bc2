/*
 * Runs a module in a test engine against a private name server and a test database. The
 * constructor points the database at that server, so this is done before a test can start the
 * engine. Tests then change settings, call Start, and pass mails to Judge, which returns the block
 * report and keeps the other marks for later checks. Questions are read back from the name server.
 */
#include "modules/dnsfailsafe/testing/reputation_scene.h"

#include <thread>

#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace reputation_testing {

Mail From(const std::string& ip) {
  return {.ip = ip};
}

Mail WithText(const std::string& text, const std::string& html) {
  const std::string html_part = html.empty() ? "" : "\r\n--b\r\nContent-Type: text/html\r\n\r\n" + html;
  return {"From: ann@example.com\r\nContent-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n\r\n" + text +
          html_part + "\r\n--b--\r\n"};
}

ReputationScene::ReputationScene() {
  Set("UPDATE dns_server SET use_default = 0, name = '" + names.address() + "'");
}

void ReputationScene::Set(const std::string& statement) const {
  Execute("config.mdb", text::FromUtf8(statement));
}

sys::RegKey ReputationScene::Config() {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  return key;
}

void ReputationScene::Start(const std::string& library) {
  // An engine from an earlier Start is destroyed first, so a test can go through several
  // libraries. The name server and its count of questions live on.
  engine_.emplace(std::vector{mta_testing::TestModule{.name = "first"}}, kSourceSubmission, std::vector{library});
}

std::string ReputationScene::Judge(const Mail& mail) {
  mta_testing::TestMessage message(*engine_, {mail.text, mail.sender, mail.recipients});
  com::Variant ip(text::FromUtf8(mail.ip)), helo(text::FromUtf8(mail.helo));
  message.handle().setProp(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &ip);
  message.handle().setProp(ORVEL_MTAMSGPROPS_HELO_DOMAIN, &helo);
  // The property is set for trials only; other mails go without it.
  if (com::Variant mark(1); mail.is_trial) message.handle().setProp(ORVEL_MTAMSGPROPS_IS_TRIAL, &mark);
  if (FAILED(message.Process())) return "failed";

  const std::pair<const char*, const char16_t*> numbers[] = {{"plugin", QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID},
                                                             {"reason", QLS_ACTIONS_PROP_DATALOG_REASON_ID},
                                                             {"details", QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS},
                                                             {"list", QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE},
                                                             {"spam", ORVEL_ASEMSGPROPS_SPAM}};
  std::string marks = text::ToUtf8(message.Get(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME).Text());
  for (const auto& [name, property] : numbers) {
    const com::Variant value = message.Get(property);
    // Properties that were not set are left out. A VT_INT of 5 under "plugin" becomes "
    // plugin=22:5".
    if (value.vt != VT_EMPTY) marks += text::Format(" %s=%d:%d", name, value.vt, value.Number());
  }
  // Mails may be judged on several threads, and the last to get here leaves its marks. A mail that
  // fails leaves the earlier ones in place.
  const std::lock_guard hold(marks_lock_);
  marks_ = std::move(marks);
  return text::ToUtf8(message.Get(QLS_ACTIONS_PROP_BLOCK_REPORT).Text());
}

std::vector<std::string> ReputationScene::NewQuestions() {
  std::vector<std::string> asked = names.names();
  // With 3 names known and 5 asked, the first 3 are dropped and 5 becomes the new mark. Sorting
  // comes after that, as it destroys the order of arrival.
  asked.erase(asked.begin(), asked.begin() + std::exchange(known_questions_, asked.size()));
  std::ranges::sort(asked);
  return asked;
}

// Counts from the start of the name server, not from the last NewQuestions, and waits without a
// time limit.
void ReputationScene::WaitForQuestions(int count) const {
  while (names.questions() < count) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

}  // namespace reputation_testing
