/*
 * Replaces the bracketed tags of a disclaimer with values for one mail. parse_disclaimer finds
 * each tag and asks ReplaceDisclaimerTag, which uses the date, the registry's words for all
 * recipients, or a value from the mail's fields or the directory. Only values of the last kind
 * have control characters blanked and, for HTML, are escaped. Throughout, an empty optional means
 * that the tag stays as written, while a blank value removes it.
 */
#include "modules/disclaimer/tags.h"

#include "modules/disclaimer/rules.h"
#include "platform/system/clock.h"
#include "platform/system/read_error.h"
#include "platform/system/registry.h"

namespace disclaimer {
namespace {

constexpr std::u16string_view kNoValue = u"Attribute empty, Will not replace tag.";

// Tags are compared whole, with brackets and case, so [AD_City] is not in the table.
constexpr struct {
  std::u16string_view tag;
  const char16_t* attribute;
} kDirectoryTags[] = {
    {u"[ad_initials]", u"initials"},
    {u"[ad_firstname]", u"givenName"},
    {u"[ad_lastname]", u"sn"},
    {u"[ad_displayname]", u"displayName"},
    {u"[ad_jobtitle]", u"title"},
    {kManagerTag, u"manager"},
    {u"[ad_department]", u"department"},
    {u"[ad_office]", u"physicalDeliveryOfficeName"},
    {u"[ad_company]", u"company"},
    {u"[ad_webpage]", u"wWWHomePage"},
    {u"[ad_email]", u"mail"},
    {u"[ad_telnumber]", u"telephoneNumber"},
    {u"[ad_telhome]", u"homePhone"},
    {u"[ad_telmobile]", u"mobile"},
    {u"[ad_telpager]", u"pager"},
    {u"[ad_telfax]", u"facsimileTelephoneNumber"},
    {u"[ad_telipphone]", u"ipPhone"},
    {u"[ad_pobox]", u"postOfficeBox"},
    {u"[ad_street]", u"streetAddress"},
    {u"[ad_city]", u"l"},
    {u"[ad_state]", u"st"},
    {u"[ad_country]", u"co"},
    {u"[ad_zipcode]", u"postalCode"},
};

std::u16string_view TrimAddressText(std::u16string_view text) {
  // With nothing but such characters the search gives npos, which would be too large for
  // remove_prefix. The line below then turns npos + 1 into 0 and returns an empty text.
  text.remove_prefix(std::min(text.find_first_not_of(u" \t\"<"), text.size()));
  return text.substr(0, text.find_last_not_of(u" \t\">") + 1);
}

// The address itself where it has no name.
std::u16string GetDisplayName(std::u16string_view field) {
  // Trimming first removes the opening bracket of a field that is only an address in brackets, so
  // the search for '<' finds none and the address becomes the name. In a field with a name, the
  // part before the last '<' is trimmed again to drop the closing quote.
  const std::u16string_view trimmed = TrimAddressText(field);
  return std::u16string(TrimAddressText(trimmed.substr(0, trimmed.rfind(u'<'))));
}

std::u16string GetEmailAddress(std::u16string_view field) {
  const size_t open = field.rfind(u'<'), close = field.rfind(u'>');
  // Without '<' open is npos and the whole field is taken. If only '>' is missing, close is npos
  // and the rest after '<' is taken.
  return std::u16string(open < close ? field.substr(open + 1, close - open - 1) : field);
}

// Covers CR and LF as well as the Unicode line and paragraph separators, so a value cannot start a
// new line in the disclaimer.
bool IsControl(char16_t c) {
  return c < 0x20 || (c >= 0x7F && c <= 0x9F) || c == 0x2028 || c == 0x2029;
}

}  // namespace

std::u16string EscapeHtml(std::u16string_view text) {
  constexpr std::u16string_view kSpecial = u"&<>\"'";
  // In the same order as kSpecial, whose index selects the reference.
  constexpr const char16_t* kReferences[] = {u"&amp;", u"&lt;", u"&gt;", u"&quot;", u"&#39;"};
  std::u16string escaped;
  for (const char16_t c : text) {
    const size_t special = kSpecial.find(c);
    special == kSpecial.npos ? escaped += c : escaped += kReferences[special];
  }
  return escaped;
}

std::u16string Tags::parse_disclaimer(std::u16string_view disclaimer, Markup markup) {
  log_.Info(u"CMTAMMessage::parse_disclaimer,s_disclaimer.size[%i]", disclaimer.size());
  std::u16string result;
  for (size_t close; (close = disclaimer.find(u']')) != disclaimer.npos; disclaimer.remove_prefix(close + 1)) {
    // The nearest '[' before the ']' opens the tag: in "[[Date]" the first bracket is copied as
    // text and only [Date] is replaced.
    const size_t open = disclaimer.rfind(u'[', close);
    const std::optional<std::u16string> value =
        open == disclaimer.npos ? std::nullopt
                                : ReplaceDisclaimerTag(disclaimer.substr(open, close + 1 - open), markup);
    // Without a value the text is copied up to and including the ']', tag and all. Each round goes
    // past one ']', so the loop ends.
    result += disclaimer.substr(0, value ? open : close + 1);
    if (value) result += *value;
  }
  log_.Info(u"CMTAMMessage::parse_disclaimer finished.");
  return result += disclaimer;
}

std::optional<std::u16string> Tags::ReplaceDisclaimerTag(std::u16string_view tag, Markup markup) {
  log_.Detail(u"ReplaceDisclaimerTag([%s])...", tag);
  std::optional<std::u16string> value;
  if (tag == u"[Date]") {
    const text::DateTime today = sys::LocalTime();
    // Day first and without leading zeros: 5 March 2024 gives 5/3/2024.
    value = text::Format(u"%hu/%hu/%hu", today.day, today.month, today.year);
  } else if (MeansAllRecipients(tag)) {
    if (to_.empty()) log_.Warning(u"MIME To not available...replace tag with value in registry.");
    // Goes in without escaping, also into HTML, so the registry value may contain markup.
    value = Get_varRecipients();
    if (!value) log_.Warning(u"Get_varRecipients failed, Will not replace %s tag.", tag);
  } else if ((value = ValueFromOutside(tag))) {
    std::ranges::replace_if(*value, IsControl, u' ');
    if (markup == Markup::kHtml) value = EscapeHtml(*value);
  }
  if (value) log_.Info(u"ReplaceDisclaimerTag([%s])...succeeded", *value);
  return value;
}

bool Tags::MeansAllRecipients(std::u16string_view tag) const {
  // Any comma counts, even one within a quoted name. A missing To field means all recipients for
  // the name only; the address then becomes a blank.
  const bool are_several = to_.find(u',') != to_.npos;
  return (tag == u"[RecipientName]" && (are_several || to_.empty())) || (tag == u"[RecipientEmail]" && are_several);
}

// What a mail or the directory says, and so cannot be trusted.
std::optional<std::u16string> Tags::ValueFromOutside(std::u16string_view tag) {
  constexpr std::u16string_view kNoFrom = u"MIME FROM not available.";
  if (tag == u"[SenderName]") return from_.empty() ? Blank(kNoFrom) : GetDisplayName(from_);
  if (tag == u"[SenderEmail]") return from_.empty() ? Blank(kNoFrom) : GetEmailAddress(from_);
  if (tag == u"[RecipientName]") return GetDisplayName(to_);
  if (tag == u"[RecipientEmail]") return to_.empty() ? Blank(u"MIME To not available.") : GetEmailAddress(to_);
  // For an unknown sender other tags stay as written, whereas for a known user DirectoryValue
  // blanks those it does not know.
  if (!sender_.user) return std::nullopt;
  try {
    return DirectoryValue(tag);
  } catch (const _com_error& error) {
    LogComError(error);
    // A failed lookup blanks the tag instead of showing it to the recipient.
    return u" ";
  }
}

std::u16string Tags::DirectoryValue(std::u16string_view tag) {
  const auto known = std::ranges::find_if(kDirectoryTags, [&](const auto& row) { return row.tag == tag; });
  if (known == std::end(kDirectoryTags)) return Blank(u"AD Attribute not found.");
  // For the manager this is a distinguished name and only tells whether there is one; the text
  // comes from managers_name.
  const std::u16string value = AttributeOf(*sender_.user, known->attribute);
  if (value.empty()) return Blank(kNoValue);
  if (tag != kManagerTag) return value;
  // The attribute names a manager, but no entry was found for it: the tag vanishes without even a
  // space.
  if (!sender_.managers_name) return u"";
  return sender_.managers_name->empty() ? Blank(kNoValue) : *sender_.managers_name;
}

std::u16string Tags::Blank(std::u16string_view warning) const {
  log_.Warning(warning);
  return u" ";
}

// Gives nothing when the key cannot be opened, the value cannot be read or it has another type,
// and the tag then stays in the text.
std::optional<std::u16string> Tags::Get_varRecipients() const {
  constexpr char16_t kName[] = u"varRecipients";
  sys::RegKey config;
  if (const DWORD error = config.Open(sys::RegRoot::kLocalMachine, ConfigKey())) {
    Log().Error(u"Failed to open base registry key, lWinErr[%li]", error);
    return std::nullopt;
  }
  if (std::optional<std::u16string> words = config.Text(kName)) return words;
  // Tells a failed read from a value that is there but is not text.
  if (const DWORD error = sys::ReadError(config, kName)) {
    Log().Error(u"Failed to query varRecipients registry value, lWinErr[%li]", error);
  } else {
    Log().Error(u"varRecipients value in registry must be of type REG_SZ.");
  }
  return std::nullopt;
}

}  // namespace disclaimer
