// A connection of the library to another mail server, as the settings name it: smtp://name:password@host:port/own.name
#pragma once

#include <curl/curl.h>

#include <memory>
#include <new>
#include <string>

namespace smtp {

// The server is greeted as `own_name`, unless the address has another name for its path.
std::string WithGreeting(std::string url, const std::string& own_name);

class ServerHandle {
 public:
  // Sets it up for that server, but for time limits and what is to be done there.
  explicit ServerHandle(const std::string& url);
  ServerHandle(const ServerHandle&) = delete;
  ServerHandle& operator=(const ServerHandle&) = delete;

  CURL* get() const { return handle_.get(); }
  // Whether encryption is a mere offer. It is not where a password goes out.
  bool may_go_in_clear() const { return may_go_in_clear_; }

  template <class Value>
  void Set(CURLoption option, Value value) const {
    if (curl_easy_setopt(get(), option, value) != CURLE_OK) throw std::bad_alloc();
  }

  // For the library: only a host on this machine gets the password in the clear.
  curl_socket_t OpenSocket(const curl_sockaddr& address) const;

 private:
  std::unique_ptr<CURL, void (*)(CURL*)> handle_{curl_easy_init(), curl_easy_cleanup};
  bool may_go_in_clear_ = false;
};

}  // namespace smtp
