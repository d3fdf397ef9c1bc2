#include "platform/net/download.h"

#include <curl/curl.h>

#include "platform/text/compare.h"

namespace net {
namespace {

using Clock = std::chrono::steady_clock;
using Take = std::function<bool(std::string_view)>;

constexpr long kMostRedirections = 5;

DownloadResult::Outcome OutcomeOf(CURLcode code) {
  switch (code) {
    case CURLE_URL_MALFORMAT:
    case CURLE_UNSUPPORTED_PROTOCOL:
      return DownloadResult::kBadAddress;
    case CURLE_OPERATION_TIMEDOUT:
      return DownloadResult::kTimedOut;
    case CURLE_HTTP_RETURNED_ERROR:
    case CURLE_TOO_MANY_REDIRECTS:
    case CURLE_LOGIN_DENIED:
    case CURLE_REMOTE_ACCESS_DENIED:
    case CURLE_REMOTE_FILE_NOT_FOUND:
      return DownloadResult::kRefused;
    default:
      return DownloadResult::kNetworkError;
  }
}

unsigned long SchemesOf(Proxy::Scheme scheme) {
  if (scheme == Proxy::Scheme::kAny) return CURLAUTH_BASIC | CURLAUTH_DIGEST;
  return scheme == Proxy::Scheme::kBasic ? CURLAUTH_BASIC : CURLAUTH_DIGEST;
}

// libcurl reads a proxy's credentials as a part of a URL.
std::string Escaped(std::string_view credentials) {
  std::string escaped;
  for (const char c : credentials) escaped += c == '%' ? "%25" : std::string(1, c);
  return escaped;
}

// It runs in libcurl's interface for many transfers, as only that one can wait for something else beside them.
class Transfer {
 public:
  Transfer(const std::string& url, const DownloadOptions& options, const Take& take);
  ~Transfer() { curl_multi_remove_handle(loop_.get(), handle_.get()); }
  DownloadResult Run();

 private:
  static size_t OnHeader(char*, size_t, size_t size, void* transfer);
  static size_t OnBody(char* data, size_t, size_t size, void* transfer);
  DownloadResult Judge(CURLcode code) const;

  template <class Value>
  void Set(CURLoption option, Value value) {
    if (curl_easy_setopt(handle_.get(), option, value) != CURLE_OK) throw std::bad_alloc();
  }

  const DownloadOptions& options_;
  const Take& take_;
  char error_[CURL_ERROR_SIZE] = "";
  ULONGLONG size_ = 0;
  Clock::time_point last_heard_ = Clock::now();
  std::exception_ptr thrown_;  // by `take_`; it must not pass through libcurl
  const std::unique_ptr<CURL, void (*)(CURL*)> handle_{curl_easy_init(), curl_easy_cleanup};
  const std::unique_ptr<CURLM, CURLMcode (*)(CURLM*)> loop_{curl_multi_init(), curl_multi_cleanup};
};

Transfer::Transfer(const std::string& url, const DownloadOptions& options, const Take& take)
    : options_(options), take_(take) {
  Set(CURLOPT_URL, url.c_str());
  Set(CURLOPT_PROTOCOLS_STR, "http,https,ftp");
  Set(CURLOPT_REDIR_PROTOCOLS_STR, text::ToLowerAscii(url).starts_with("https:") ? "https" : "http,https");
  Set(CURLOPT_FOLLOWLOCATION, 1L);
  Set(CURLOPT_MAXREDIRS, kMostRedirections);
  Set(CURLOPT_FAILONERROR, 1L);
  Set(CURLOPT_PROXY, options.proxy.address.c_str());
  Set(CURLOPT_NOPROXY, "");
  if (!options.proxy.credentials.empty()) {
    Set(CURLOPT_PROXYUSERPWD, Escaped(options.proxy.credentials).c_str());
    Set(CURLOPT_PROXYAUTH, SchemesOf(options.proxy.scheme));
  }
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_ERRORBUFFER, error_);
  Set(CURLOPT_HEADERFUNCTION, &Transfer::OnHeader);
  Set(CURLOPT_HEADERDATA, this);
  Set(CURLOPT_WRITEFUNCTION, &Transfer::OnBody);
  Set(CURLOPT_WRITEDATA, this);
  if (curl_multi_add_handle(loop_.get(), handle_.get()) != CURLM_OK) throw std::bad_alloc();
}

size_t Transfer::OnHeader(char*, size_t, size_t size, void* transfer) {
  static_cast<Transfer*>(transfer)->last_heard_ = Clock::now();
  return size;
}

size_t Transfer::OnBody(char* data, size_t, size_t size, void* transfer) {
  auto& self = *static_cast<Transfer*>(transfer);
  self.size_ += size;
  try {
    if (self.size_ > self.options_.size_limit || !self.take_({data, size})) return CURL_WRITEFUNC_ERROR;
  } catch (...) {
    self.thrown_ = std::current_exception();
    return CURL_WRITEFUNC_ERROR;
  }
  self.last_heard_ = Clock::now();
  return size;
}

DownloadResult Transfer::Run() {
  curl_waitfd abort = {options_.abort ? options_.abort->descriptor() : -1, CURL_WAIT_POLLIN, 0};
  for (int count = 0;;) {
    if (options_.abort && sys::WaitFor(*options_.abort, 0)) return {DownloadResult::kAborted, "Aborted"};
    if (curl_multi_perform(loop_.get(), &count) != CURLM_OK) throw std::bad_alloc();
    if (thrown_) std::rethrow_exception(thrown_);
    if (const CURLMsg* const end = curl_multi_info_read(loop_.get(), &count)) return Judge(end->data.result);
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(last_heard_ + options_.timeout - Clock::now());
    if (left.count() <= 0) return {DownloadResult::kTimedOut, "The server is silent"};
    curl_multi_poll(loop_.get(), &abort, options_.abort ? 1 : 0, int(left.count()), nullptr);
  }
}

DownloadResult Transfer::Judge(CURLcode code) const {
  if (size_ > options_.size_limit) return {DownloadResult::kTooLarge, curl_easy_strerror(CURLE_FILESIZE_EXCEEDED)};
  if (code == CURLE_WRITE_ERROR) return {DownloadResult::kAborted, "Aborted"};
  if (code != CURLE_OK) return {OutcomeOf(code), *error_ ? error_ : curl_easy_strerror(code)};
  long status = 0;
  curl_easy_getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &status);
  if (status >= 300) return {DownloadResult::kRefused, "The server answered with " + std::to_string(status)};
  return {DownloadResult::kDone};
}

}  // namespace

DownloadResult Download(const std::string& url, const DownloadOptions& options, const Take& take) {
  return Transfer(url, options, take).Run();
}

}  // namespace net
