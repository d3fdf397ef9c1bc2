// The library context: what a caller sets up once and every message made with it shares. It knows where large bodies
// go, how header values become text and back, and lends out the buffers for reading and writing.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/block_decoder.h"
#include "platform/text/compare.h"
#include "platform/text/types.h"

namespace mime {

// The forms in which users of the library want header values handled.
struct Settings {
  bool split_encoded_words = true;  // long values become several encoded words, between which a field can be folded
  int version = 29;                 // in the banner
};

class CUtils {
 public:
  CUtils(std::u16string_view temporary_folder, const Settings& settings);

  const std::shared_ptr<const std::string>& temporary_folder() const { return temporary_folder_; }
  bool splits_words() const { return settings_.split_encoded_words; }

  // A header value as text; see DecodeWords.
  static std::u16string DecodeHeaderValue(std::string_view raw, DWORD encoding = text::kAnsiText);
  // Text as a header value: plain ASCII as it is, else as one encoded word or several.
  static std::string EncodeHeaderValue(std::u16string_view text, bool split);
  // A file name as it stands between the double quotes of a parameter.
  static std::string EncodeFileName(std::u16string_view name);

  // The parameter of that name in a value such as `attachment; filename="a.txt"`; empty without one.
  static std::u16string GetHeaderParameter(std::string_view value, std::string_view name);

  // A buffer for one reader or writer; it goes back to the context when it is given up.
  static constexpr size_t kBufferSize = 128 * 1024;
  class Buffer {
   public:
    explicit Buffer(const CUtils& owner);
    ~Buffer();
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    char* data() const { return bytes_.get(); }

   private:
    const CUtils& owner_;
    std::unique_ptr<char[]> bytes_;
  };

 private:
  const std::shared_ptr<const std::string> temporary_folder_;
  const Settings settings_;
  mutable std::mutex buffers_lock_;
  mutable std::vector<std::unique_ptr<char[]>> buffers_;
};
using Context = std::shared_ptr<const CUtils>;

HRESULT MimeLibInitW(const char16_t* temporary_folder, Context* context, const Settings& settings = {});

}  // namespace mime
