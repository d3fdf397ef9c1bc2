#include "platform/smtp/service/next_hop.h"

#include <curl/curl.h>

#include <chrono>
#include <memory>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr long kConnectSeconds = 60;
constexpr long kAnswerSeconds = 600;  // a server may think for ten minutes about a mail
constexpr std::chrono::seconds kTimeToStop{5};

struct FreeHandle {
  void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
  void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using Handle = std::unique_ptr<CURL, FreeHandle>;
using List = std::unique_ptr<curl_slist, FreeHandle>;

// One connection, on which mail goes out.
class Client {
 public:
  Client(const std::string& url, const std::atomic<bool>& is_stopping);
  Answer Send(const std::string& sender, std::span<const std::string> recipients, const std::string& mail_file);
  bool was_recipient_refused() const { return last_command_ == "RCPT"; }

 private:
  static size_t ReadMail(char* data, size_t size, size_t count, void* file);
  static int Watch(CURL*, curl_infotype type, char* data, size_t size, void* client);
  static int MayGoOn(void* client, curl_off_t, curl_off_t, curl_off_t, curl_off_t);
  Answer Judge(CURLcode result) const;

  template <class Value>
  void Set(CURLoption option, Value value) {
    if (curl_easy_setopt(handle_.get(), option, value) != CURLE_OK) throw std::bad_alloc();
  }

  const Handle handle_;
  const std::atomic<bool>& is_stopping_;
  std::optional<std::chrono::steady_clock::time_point> end_;  // once it is stopping
  bool is_leaving_ = false;
  std::string last_command_;
  std::string last_reply_;
  char error_[CURL_ERROR_SIZE] = "";
};

Client::Client(const std::string& url, const std::atomic<bool>& is_stopping)
    : handle_(curl_easy_init()), is_stopping_(is_stopping) {
  Set(CURLOPT_URL, url.c_str());
  Set(CURLOPT_PROTOCOLS_STR, "smtp,smtps");
  Set(CURLOPT_PROXY, "");  // whatever the environment says
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  Set(CURLOPT_SERVER_RESPONSE_TIMEOUT, kAnswerSeconds);
  Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  Set(CURLOPT_LOW_SPEED_TIME, kAnswerSeconds);
  Set(CURLOPT_UPLOAD, 1L);
  Set(CURLOPT_READFUNCTION, &Client::ReadMail);
  Set(CURLOPT_ERRORBUFFER, error_);
  Set(CURLOPT_VERBOSE, 1L);
  Set(CURLOPT_DEBUGFUNCTION, &Client::Watch);
  Set(CURLOPT_DEBUGDATA, this);
  Set(CURLOPT_NOPROGRESS, 0L);
  Set(CURLOPT_XFERINFOFUNCTION, &Client::MayGoOn);
  Set(CURLOPT_XFERINFODATA, this);
}

size_t Client::ReadMail(char* data, size_t size, size_t count, void* file) {
  return static_cast<sys::File*>(file)->Read(data, size * count).value_or(CURL_READFUNC_ABORT);
}

// Keeps the last command's first word, and the last line that the server said. Taking leave does not count.
int Client::Watch(CURL*, curl_infotype type, char* data, size_t size, void* client) {
  auto& self = *static_cast<Client*>(client);
  const std::string_view line = text::Trim(std::string_view(data, size));
  if (type == CURLINFO_HEADER_OUT) self.is_leaving_ = line == "QUIT";
  if (self.is_leaving_) return 0;
  if (type == CURLINFO_HEADER_OUT) self.last_command_ = line.substr(0, line.find(' '));
  if (type == CURLINFO_HEADER_IN) {
    self.last_reply_ = line;
    std::replace_if(
        self.last_reply_.begin(), self.last_reply_.end(), [](char c) { return BYTE(c) < ' '; }, ' ');
  }
  return 0;
}

int Client::MayGoOn(void* client, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  auto& self = *static_cast<Client*>(client);
  if (!self.is_stopping_) return 0;
  const auto now = std::chrono::steady_clock::now();
  if (!self.end_) self.end_ = now + kTimeToStop;
  return now >= *self.end_;
}

Answer Client::Send(const std::string& sender, std::span<const std::string> recipients, const std::string& mail_file) {
  sys::File file;
  const auto size = file.Open(mail_file, {}) ? file.Size() : std::nullopt;
  if (!size) return {Answer::kLater, text::ToUtf8(sys::ErrorText(sys::LastError()))};
  List list;
  for (const std::string& recipient : recipients) {
    curl_slist* const longer = curl_slist_append(list.get(), recipient.c_str());
    if (!longer) throw std::bad_alloc();
    list.release();
    list.reset(longer);
  }
  is_leaving_ = false;
  last_command_.clear();
  last_reply_.clear();
  Set(CURLOPT_READDATA, &file);
  Set(CURLOPT_INFILESIZE_LARGE, curl_off_t(*size));
  Set(CURLOPT_MAIL_FROM, sender == "<>" ? "" : sender.c_str());
  Set(CURLOPT_MAIL_RCPT, list.get());
  return Judge(curl_easy_perform(handle_.get()));
}

Answer Client::Judge(CURLcode result) const {
  if (result == CURLE_OK) return {Answer::kTaken, last_reply_};
  long code = 0;
  curl_easy_getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &code);
  // A login that fails says nothing about the mail.
  const bool is_final = code >= 500 && code < 600 && result != CURLE_LOGIN_DENIED;
  const bool is_answer = code >= 400 && code < 600 && !last_reply_.empty();
  const std::string error = *error_ ? error_ : curl_easy_strerror(result);
  return {is_final ? Answer::kRefused : Answer::kLater, is_answer ? last_reply_ : error};
}

}  // namespace

NextHop::NextHop(const std::string& url) : url_(url) {
  const std::string start = text::ToLowerAscii(url.substr(0, url.find("://")));
  if (!url.empty() && start != "smtp" && start != "smtps") {
    throw std::runtime_error("The next hop has to be given as smtp://host:port or smtps://host:port.");
  }
  curl_global_init(CURL_GLOBAL_DEFAULT);  // while no other thread uses it
}

std::vector<Answer> NextHop::Transfer(const std::string& sender, const std::vector<std::string>& recipients,
                                      const std::string& mail_file) const {
  Client client(url_, is_stopping_);
  const Answer answer = client.Send(sender, recipients, mail_file);
  if (answer.kind == Answer::kTaken || recipients.size() == 1 || !client.was_recipient_refused()) {
    return std::vector(recipients.size(), answer);
  }
  std::vector<Answer> answers;
  for (const std::string& recipient : recipients) answers.push_back(client.Send(sender, {&recipient, 1}, mail_file));
  return answers;
}

}  // namespace smtp
