// What is said to another mail server on one connection. The greeting, the encryption and the login are the library's.
//
//   Dialogue server(url, patience, may_wait);
//   Answer answer = server.Open();
//   if (answer.kind == Answer::kTaken) answer = server.BeginMail("ann@example.com", size, false);
//   if (answer.kind == Answer::kTaken) answer = server.AddRecipient("bob@example.com");
//   if (answer.kind == Answer::kTaken) answer = server.SendText(text);
//
// When the server hangs up or is silent for too long the answer is kNone, and then kLater for whoever comes after that.
#pragma once

#include <curl/curl.h>

#include <chrono>
#include <functional>
#include <limits>
#include <memory>
#include <new>
#include <string>

#include "platform/com/interfaces.h"
#include "platform/smtp/client/reply.h"

namespace smtp {

class Dialogue {
 public:
  static constexpr ULONGLONG kAnySize = std::numeric_limits<ULONGLONG>::max();

  // Asked several times a second while the server says nothing, with the milliseconds that this has taken. False ends
  // the conversation.
  using MayWait = std::function<bool(DWORD silence)>;

  // The address is smtp://name:password@host:port/own.name, and `patience` is for each answer.
  Dialogue(const std::string& url, std::chrono::seconds patience, MayWait may_wait);
  ~Dialogue();
  Dialogue(const Dialogue&) = delete;
  Dialogue& operator=(const Dialogue&) = delete;

  Answer Open();  // kAway, or kTaken
  Answer BeginMail(const std::string& sender, ULONGLONG size, bool needs_utf8);
  Answer AddRecipient(const std::string& recipient);
  Answer SendText(IStream* text);

  // What the server has said of itself.
  bool takes_utf8() const { return takes_utf8_; }  // in addresses
  ULONGLONG largest_mail() const { return largest_mail_; }

  bool was_silent() const;                                                     // for too long
  bool refuses_login() const { return is_login_refused_; }                     // for ever
  const std::string& failed_encryption() const { return failed_encryption_; }  // why it goes in the clear; else empty

  // For the library: only a host on this machine gets the password in the clear.
  curl_socket_t OpenSocket(const curl_sockaddr& address) const;

 private:
  template <class Value>
  void Set(CURLoption option, Value value) const {
    if (curl_easy_setopt(handle_.get(), option, value) != CURLE_OK) throw std::bad_alloc();
  }
  static size_t NoteLine(char* line, size_t size, size_t count, void* dialogue);
  static int MustEnd(void* dialogue, curl_off_t, curl_off_t, curl_off_t, curl_off_t);
  void StartClock();
  bool GoesOn() const;
  void Wait(short events);
  void Write(std::string_view text);
  std::string Say(const std::string& command);
  Answer AnswerTo(const std::string& command);
  // For those who have nothing to do with it that a recipient has ended the conversation.
  Answer Unasked() const { return {Answer::kLater, failure_, true}; }

  const std::chrono::seconds patience_;
  const MayWait may_wait_;
  const std::unique_ptr<CURL, void (*)(CURL*)> handle_{curl_easy_init(), curl_easy_cleanup};
  // Whether encryption is a mere offer. It is not where a password goes out.
  bool may_go_in_clear_ = false;
  std::chrono::steady_clock::time_point deadline_;
  DWORD last_word_ = 0;  // of ours, by the clock that tells people of a silence
  std::string failure_;  // that has ended the conversation
  std::string failed_encryption_;
  bool is_login_refused_ = false;
  Reply greeting_;  // or whatever the server has said last before the first mail
  bool takes_utf8_ = false;
  bool takes_size_ = false;
  ULONGLONG largest_mail_ = kAnySize;
};

}  // namespace smtp
