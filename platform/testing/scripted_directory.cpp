/*
 * Builds LDAP messages as BER bytes and plays them back to clients, one client after the other on
 * a single thread. The functions in `ldap` make operations without their envelope, because the
 * message id is known only when a search arrives. Talk then wraps each prepared operation together
 * with the id of the request. The thread runs until `ends_` is set.
 */
#include "platform/testing/scripted_directory.h"

#include "platform/testing/loopback.h"

namespace testing_support {
namespace {

enum Tag : char {
  kNumber = 0x02,
  kText = 0x04,
  kCode = 0x0A,
  kSequence = 0x30,
  kSet = 0x31,
  kBind = 0x60,
  kBindAnswer = 0x61,
  kSearch = 0x63,
  kEntry = 0x64,
  kEndOfSearch = 0x65,
  kControls = char(0xA0),
};

constexpr BYTE kLongSize = 0x80;
constexpr char kPages[] = "1.2.840.113556.1.4.319";  // the control by which a search is cut into pages

// Writes tag, size and content, with the size in the long form even when it is small. A content of
// 300 bytes gets 0x82 0x01 0x2C, and an empty one 0x81 0x00.
std::string Encoded(Tag tag, const std::string& content) {
  std::string size;
  for (size_t rest = content.size(); rest > 0 || size.empty(); rest >>= 8) size.insert(0, 1, char(rest));
  return char(tag) + std::string(1, char(kLongSize | size.size())) + size + content;
}

std::string Result(char code, const std::string& words) {
  return Encoded(kCode, std::string(1, code)) + Encoded(kText, "") + Encoded(kText, words);
}

}  // namespace

std::string ldap::Attribute(const std::string& name, const std::vector<std::string>& values) {
  std::string all;
  for (const std::string& value : values) all += Encoded(kText, value);
  return Encoded(kSequence, Encoded(kText, name) + Encoded(kSet, all));
}

std::string ldap::Entry(const std::string& name, const std::string& attributes) {
  return Encoded(kEntry, Encoded(kText, name) + Encoded(kSequence, attributes));
}

// The cookie travels in a control beside the end of the search, not inside it. The control's value
// is a text that itself holds an encoded sequence: a size estimate of 0, then the cookie.
std::string ldap::End(char code, const std::string& words, const std::string& cookie) {
  const std::string end = Encoded(kEndOfSearch, Result(code, words));
  if (cookie.empty()) return end;
  const std::string page = Encoded(kSequence, Encoded(kNumber, std::string(1, '\0')) + Encoded(kText, cookie));
  return end + Encoded(kControls, Encoded(kSequence, Encoded(kText, kPages) + Encoded(kText, page)));
}

ScriptedDirectory::ScriptedDirectory(std::vector<std::string> answer)
    : answer_(std::move(answer)),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      port_(ListenOnLoopback(listener_.descriptor())),
      thread_([this] {
        while (sys::WaitForAny({&ends_, &listener_}) != 0) {
          LineSocket client(accept4(listener_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC));
          Talk(client);
        }
      }) {}

void ScriptedDirectory::Talk(LineSocket& client) {
  for (std::string head; sys::WaitForAny({&ends_, &client}) != 0 && (head = client.Read(2)).size() == 2;) {
    size_t size = BYTE(head[1]);
    // In the long form the first byte only tells how many size bytes follow: 0x82 0x01 0x2C is 1
    // << 8 | 0x2C, or 300.
    if (size > kLongSize) {
      const std::string digits = client.Read(size - kLongSize);
      size = 0;
      for (const char digit : digits) size = size << 8 | BYTE(digit);
    }
    const std::string request = client.Read(size);
    // The id is copied with its tag and size, so it need not be decoded. For 02 01 05 that is 3
    // bytes, and the operation's tag stands at index 3.
    const size_t id_size = 2 + BYTE(request[1]);
    const std::string id = request.substr(0, id_size);
    const char operation = request[id_size];
    if (operation == kBind) client.Write(Encoded(kSequence, id + Encoded(kBindAnswer, Result(0, ""))));
    if (operation != kSearch) continue;
    std::string answer;
    for (const std::string& message : answer_) answer += Encoded(kSequence, id + message);
    client.Write(answer);
  }
}

}  // namespace testing_support
