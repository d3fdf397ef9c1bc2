#include "platform/testing/mail_server.h"

#include <arpa/inet.h>
#include <openssl/ssl.h>
#include <signal.h>

#include <list>
#include <map>
#include <mutex>

#include "platform/system/threads.h"
#include "platform/testing/line_socket.h"
#include "platform/testing/loopback.h"
#include "platform/text/compare.h"

namespace testing_support {
namespace {

using TlsContext = std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)>;

class Client final : public LineSocket {
 public:
  using LineSocket::LineSocket;

  bool is_encrypted() const { return tls_ != nullptr; }
  bool Encrypt(SSL_CTX* context) {
    tls_.reset(SSL_new(context));
    SSL_set_fd(tls_.get(), descriptor());
    return SSL_accept(tls_.get()) == 1;
  }

 private:
  ssize_t Receive(void* piece, size_t size) override {
    return tls_ ? SSL_read(tls_.get(), piece, int(size)) : LineSocket::Receive(piece, size);
  }
  ssize_t Send(std::string_view bytes) override {
    return tls_ ? SSL_write(tls_.get(), bytes.data(), int(bytes.size())) : LineSocket::Send(bytes);
  }

  std::unique_ptr<SSL, void (*)(SSL*)> tls_{nullptr, SSL_free};
};

}  // namespace

struct MailServer::State {
  State();
  void Run();
  void Talk(Client& client);
  std::string AnswerTo(const std::string& command);
  bool StartTls(Client& client);
  bool Say(LineSocket& client, const std::string& answer);
  bool ReadText(LineSocket& client, std::string* text);

  LineSocket listener{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  std::atomic<size_t> connections = 0;
  mutable std::mutex lock;  // guards all below
  struct Reply {
    std::string text;
    std::chrono::milliseconds delay = {};
  };
  std::map<std::string, Reply> answers;
  std::vector<TakenMail> mails;
  size_t most_recipients = SIZE_MAX;
  std::string too_many;
  TlsContext tls{nullptr, SSL_CTX_free};
  sys::Event hangs_up{true};
  sys::Event ends{true};
  std::optional<sys::Thread> thread;
};

MailServer::State::State() {
  ListenOnLoopback(listener.descriptor());
  thread.emplace([this] { Run(); });
}

void MailServer::State::Run() {
  std::list<sys::Thread> conversations;
  while (sys::WaitForAny({&ends, &listener}) != 0) {
    std::erase_if(conversations, [](sys::Thread& each) { return sys::WaitFor(each, 0); });
    conversations.emplace_back([this, descriptor = accept4(listener.descriptor(), nullptr, nullptr, SOCK_CLOEXEC)] {
      Client client(descriptor);
      Talk(client);
    });
  }
}

std::string MailServer::State::AnswerTo(const std::string& command) {
  std::unique_lock hold(lock);
  for (const auto& [begin, answer] : answers) {
    if (begin.empty() ? !command.empty() : !command.starts_with(begin)) continue;
    const Reply reply = answer;
    hold.unlock();
    sys::WaitForAny({&ends}, DWORD(reply.delay.count()));
    return reply.text;
  }
  return command.empty() ? "220 test" : command == "DATA" ? "354 Go on" : "250 OK";
}

void MailServer::State::Talk(Client& client) {
  ++connections;
  TakenMail mail;
  std::optional<std::string> command = "";
  do {
    std::string answer = AnswerTo(*command);
    if (command->starts_with("RCPT TO:")) {
      const std::lock_guard hold(lock);
      if (mail.recipients.size() >= most_recipients) answer = too_many;
    }
    if (!Say(client, answer)) return;
    if (*command == "STARTTLS" && !StartTls(client)) return;
    if (command->starts_with("MAIL FROM:")) {
      mail = {.sender = command->substr(10, command->find('>') - 9), .is_encrypted = client.is_encrypted()};
    }
    if (command->starts_with("RCPT TO:") && answer.starts_with('2')) mail.recipients.push_back(command->substr(8));
    if (answer.starts_with("354")) {
      if (!ReadText(client, &mail.text)) return;
      answer = AnswerTo(".");
      if (answer.starts_with('2')) {
        const std::lock_guard hold(lock);
        mails.push_back(mail);
      }
      if (!Say(client, answer)) return;
    }
    command = client.ReadLine(&ends);
  } while (command && *command != "QUIT");
}

bool MailServer::State::StartTls(Client& client) {
  const std::lock_guard hold(lock);
  return !tls || client.Encrypt(tls.get());
}

// False when the conversation is over.
bool MailServer::State::Say(LineSocket& client, const std::string& answer) {
  if (answer != kSilence) return !answer.empty() && client.Write(answer + "\r\n") && !answer.starts_with("421");
  while (sys::WaitForAny({&ends, &hangs_up, &client}) == 2 && client.ReadLine()) continue;
  return false;
}

bool MailServer::State::ReadText(LineSocket& client, std::string* text) {
  while (const auto line = client.ReadLine(&ends)) {
    if (*line == ".") return true;
    text->append(*line, line->starts_with('.')).append("\r\n");
  }
  return false;
}

MailServer::MailServer() : state_(std::make_unique<State>()) {}

MailServer::~MailServer() {
  state_->ends.Set();
  state_->thread->Join();
}

std::string MailServer::address() const {
  sockaddr_in address;
  socklen_t size = sizeof address;
  getsockname(state_->listener.descriptor(), reinterpret_cast<sockaddr*>(&address), &size);
  return "127.0.0.1:" + std::to_string(ntohs(address.sin_port));
}

void MailServer::Set(const std::string& command, const std::string& answer, std::chrono::milliseconds delay) {
  const std::lock_guard hold(state_->lock);
  state_->answers[command] = {answer, delay};
}

void MailServer::OfferTls(const std::string& folder) {
  signal(SIGPIPE, SIG_IGN);
  const std::lock_guard hold(state_->lock);
  state_->tls.reset(SSL_CTX_new(TLS_server_method()));
  SSL_CTX_use_certificate_file(state_->tls.get(), (folder + "/certificate.pem").c_str(), SSL_FILETYPE_PEM);
  SSL_CTX_use_PrivateKey_file(state_->tls.get(), (folder + "/key.pem").c_str(), SSL_FILETYPE_PEM);
  state_->answers["EHLO"] = {"250-test\r\n250-AUTH PLAIN\r\n250 STARTTLS"};
  state_->answers["STARTTLS"] = {"220 Go on"};
}

void MailServer::LimitRecipients(size_t most, const std::string& answer) {
  const std::lock_guard hold(state_->lock);
  state_->most_recipients = most;
  state_->too_many = answer;
}

size_t MailServer::connections() const {
  return state_->connections;
}

std::vector<TakenMail> MailServer::mails() const {
  const std::lock_guard hold(state_->lock);
  return state_->mails;
}

void MailServer::HangUp() {
  state_->hangs_up.Set();
}

}  // namespace testing_support
