/*
 * Holds what the messages of one context share: settings, the folder for temporary files and a
 * pool of buffers. A Buffer takes its bytes from the pool or allocates them, and its destructor
 * gives them back, so the context must outlive it. The pool is mutable behind a lock because users
 * hold the context as const. The header functions are static and touch none of this state.
 */
#include "mime/utils.h"

#include "mime/encoded_words.h"
#include "mime/parameters.h"
#include "platform/com/error.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace mime {
namespace {

// At 128 KB each, at most 2 MB lie idle.
constexpr size_t kBuffersKept = 16;
constexpr size_t kCharactersPerWord = 61;

}  // namespace

CUtils::CUtils(std::u16string_view temporary_folder, const Settings& settings)
    : temporary_folder_(std::make_shared<const std::string>(text::ToUtf8(temporary_folder))), settings_(settings) {
  buffers_.reserve(kBuffersKept);  // so that giving one back cannot fail
}

std::u16string CUtils::DecodeHeaderValue(std::string_view raw, DWORD encoding) {
  return DecodeWords(raw, encoding);
}

std::string CUtils::EncodeHeaderValue(std::u16string_view text, bool split) {
  const auto is_plain = [](char16_t c) { return c >= 32 && c <= 127; };
  // A control character such as a line break is not plain either, so it goes into an encoded word,
  // not raw into the header.
  if (std::all_of(text.begin(), text.end(), is_plain)) return text::ToAnsi(text);
  return EncodeWords(text::ToUtf8(text), split ? kCharactersPerWord : 0);
}

std::string CUtils::EncodeFileName(std::u16string_view name) {
  // A quote or a backslash would end or change the quoted text, so such a name travels as an encoded word too.
  const bool is_quotable = name.find_first_of(u"\"\\") == name.npos;
  return is_quotable ? EncodeHeaderValue(name, false) : EncodeWords(text::ToUtf8(name), 0);
}

std::u16string CUtils::GetHeaderParameter(std::string_view value, std::string_view name) {
  for (const Parameter& parameter : ParametersNamed(name, value)) {
    if (parameter.text.empty()) continue;
    return parameter.charset.empty() ? DecodeHeaderValue(parameter.text)
                                     : FromCharset(parameter.text, parameter.charset);
  }
  return {};
}

CUtils::Buffer::Buffer(const CUtils& owner) : owner_(owner) {
  {
    std::lock_guard guard(owner_.buffers_lock_);
    if (!owner_.buffers_.empty()) {
      bytes_ = std::move(owner_.buffers_.back());
      owner_.buffers_.pop_back();
    }
  }
  // Allocated outside the lock. The bytes are not cleared, whether new or used before.
  if (!bytes_) bytes_ = std::make_unique_for_overwrite<char[]>(kBufferSize);
}

CUtils::Buffer::~Buffer() {
  std::lock_guard guard(owner_.buffers_lock_);
  // Bytes beyond the limit stay in `bytes_` and are freed with it, after the lock is released.
  if (owner_.buffers_.size() < kBuffersKept) owner_.buffers_.push_back(std::move(bytes_));
}

HRESULT MimeLibInitW(const char16_t* temporary_folder, Context* context, const Settings& settings) {
  if (!context) return E_POINTER;
  sys::Trace(text::Format("::MIME SDK::version %d::", settings.version));
  return com::Guard([&] {
    *context = std::make_shared<const CUtils>(text::View(temporary_folder), settings);
    return S_OK;
  });
}

}  // namespace mime
