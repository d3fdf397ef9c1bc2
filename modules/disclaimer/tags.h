// The tags of a disclaimer, such as [Date], [RecipientName] and [ad_jobtitle], and their values for one mail.
#pragma once

#include <optional>
#include <string>

#include "modules/disclaimer/sender.h"

namespace disclaimer {

enum class Markup { kText, kHtml };

// So that it is text wherever it stands in a page, also in an attribute's value.
std::u16string EscapeHtml(std::u16string_view text);

class Tags {
 public:
  // `from` and `to` are the values of the mail's fields, empty without one.
  Tags(const Sender& sender, std::u16string from, std::u16string to, const Log& log)
      : sender_(sender), from_(std::move(from)), to_(std::move(to)), log_(log) {}

  // The disclaimer with its tags replaced. Values are not searched for tags.
  std::u16string parse_disclaimer(std::u16string_view disclaimer, Markup markup);

 private:
  // These give nothing for a tag that stays as it is written.
  std::optional<std::u16string> ReplaceDisclaimerTag(std::u16string_view tag, Markup markup);
  std::optional<std::u16string> ValueFromOutside(std::u16string_view tag);
  std::optional<std::u16string> Get_varRecipients() const;

  bool MeansAllRecipients(std::u16string_view tag) const;
  std::u16string DirectoryValue(std::u16string_view tag);
  std::u16string Blank(std::u16string_view warning) const;

  const Sender& sender_;
  const std::u16string from_;
  const std::u16string to_;
  const Log& log_;
};

}  // namespace disclaimer
