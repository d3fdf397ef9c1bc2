/*
 * Fetches a small text from the given address, reads it as one number and compares that with the
 * installed build. Fetch and BuildIn throw on any trouble, and AdvancedAutoCheck runs both inside
 * GuardDescribed, which makes the exception a failure code with a description.
 */
#include "outside/autocheck/autocheck.h"

#include <charconv>

#include "outside/patchprobe/stored_proxy.h"
#include "platform/com/described.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

constexpr ULONGLONG kLargestAnswer = 1024;

std::string Fetch(const std::string& address, std::chrono::seconds timeout) {
  std::string answer;
  const net::DownloadOptions options = {
      .proxy = patchprobe::ReadProxy(), .timeout = timeout, .size_limit = kLargestAnswer};
  const net::DownloadResult result = net::Download(address, options, [&](std::string_view piece) {
    answer += piece;
    return true;
  });
  if (result.outcome != net::DownloadResult::kDone)
    throw _com_error(E_FAIL, u"The number of the newest build cannot be fetched: " + text::FromUtf8(result.reason));
  return answer;
}

DWORD BuildIn(std::string_view answer) {
  answer = text::Trim(answer);
  DWORD build = 0;
  const char* const end = answer.data() + answer.size();
  const auto [stop, error] = std::from_chars(answer.data(), end, build);
  // The whole text has to be digits and fit a DWORD: "1234" is taken, while an empty answer,
  // "1234x" and 4294967296 fail, as does a page of HTML.
  if (error != std::errc() || stop != end)
    throw _com_error(E_FAIL, u"The server's answer is not the number of a build");
  return build;
}

}  // namespace

HRESULT AdvancedAutoCheck(const char16_t* address, DWORD installed_build, DWORD seconds) {
  if (!address) return E_POINTER;
  return com::GuardDescribed([&] {
    const DWORD newest = BuildIn(Fetch(text::ToUtf8(address), std::chrono::seconds(seconds)));
    // An equal or older number counts as no new build.
    return newest > installed_build ? AUTOCHECK_NEW_BUILD : AUTOCHECK_NO_NEW_BUILD;
  });
}
