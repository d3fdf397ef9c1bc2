// The scrubbing engine: text outside of tags is copied, and each tag is made anew from what the configuration allows.
#pragma once

#include <string>
#include <string_view>

#include "contentservers/htmlclean/scanner.h"
#include "contentservers/htmlclean/scrub_config.h"

namespace htmlclean {

class CScrubber {
 public:
  HRESULT LoadConfig(std::u16string_view path);
  // Why a configuration was not loaded; empty without a reason.
  const std::u16string& LastError() const { return last_error_; }

  // Appends what is let through. E_ABORT when a configured expression is none or too hard: what was appended is then
  // not clean, or nothing.
  HRESULT scrub(Form form, std::u16string_view html, std::u16string* clean) const;

 private:
  HRESULT Run(Form form, std::u16string_view html, std::u16string* clean) const;

  ScrubConfig config_;
  std::u16string last_error_;
};

}  // namespace htmlclean
