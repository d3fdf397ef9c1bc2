// The tests of the bodies.
#include "modules/hdrcheck/checks.h"
#include "modules/hdrcheck/searches.h"
#include "modules/hdrcheck/suspicious_url.h"
#include "outside/tagstrip/tagstrip.h"
#include "platform/com/error.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace hdrcheck {
namespace {

// Whether a body is written in one of the chosen languages, as far as its charset tells.
bool IsInChosenLanguage(const IJobInfo& job, const com::Ptr<IMimeEntity>& part, bool is_html) {
  // The lock covers only the call on the MIME object. The charset is a local copy, so the lookup
  // and the logging below don't hold up checks on other threads.
  com::Bstr charset;
  {
    const std::lock_guard hold(job.engine.mime_lock());
    com::Check(part->get_Charset(charset.Out()));
  }
  // A part without a charset matches no language. With charsets_mode 1, a mail whose parts all
  // lack one is therefore a hit.
  if (charset.view().empty()) {
    job.Info(u"[ID:%2.2d] Text charset is empty [%d]", 0);
    return false;
  }
  constexpr DWORD kWesternEurope = 1252;
  const auto known = text::FindCharset(text::ToAnsi(charset.view()));
  // A charset that the table does not know is judged as code page 1252, not as belonging to no
  // language.
  const DWORD code_page = known ? known->family : kWesternEurope;
  job.Info(is_html ? u"[ID:%2.2d] HTML charset [%s]: Codepage [%d]" : u"[ID:%2.2d] Text charset [%s]: Codepage [%d]",
           charset.view(), code_page);
  const auto& languages = *job.engine.settings().languages;
  const auto language = languages.find(code_page);
  if (language == languages.end()) return false;
  job.Info(is_html ? u"[ID:%2.2d] Character set for HTML body part [%s] matches selected language group [%s]"
                   : u"[ID:%2.2d] Character set for text body part [%s] matches selected language group [%s]",
           charset.view(), language->second);
  return true;
}

// Strips at most two slashes and then at most two backslashes, in that order: "//host" and
// "/\host" both become "host", but "\/host" keeps its slash. A link of slashes alone ends up empty
// and is no hit.
bool HidesItsHost(std::string_view link) {
  for (const char slash : {'/', '/', '\\', '\\'}) {
    if (link.starts_with(slash)) link.remove_prefix(1);
  }
  return !link.empty() && IsSuspiciousUrl(link);
}

bool CharsetJob(const IJobInfo& job) {
  const CheckedMessage& message = job.engine.message();
  if (message.pages.empty() && message.texts.empty()) {
    job.Info(u"[ID:%2.2d] No text body parts found - no character sets extracted");
    return false;
  }
  // No map means that the languages were never read, and nothing is judged. An empty map is
  // different: with charsets_mode 1 it makes a hit of each mail that has a body.
  if (!job.engine.settings().languages) return false;
  const auto is_chosen = [&](const framework::CMessageWrapper::Parts& parts, bool are_pages) {
    return std::ranges::any_of(parts, [&](const auto& part) { return IsInChosenLanguage(job, part, are_pages); });
  };
  const bool is_found = is_chosen(message.pages, true) || is_chosen(message.texts, false);
  // In mode 0 a match is the hit, in mode 1 the lack of any match. With only Greek chosen, a mail
  // with one Greek and one Western part is a hit in mode 0 (true == true) and none in mode 1 (true
  // == false).
  return is_found == (job.engine.settings().charsets_mode == 0);
}

// Ends early when `is_over` says so.
template <class IsOver>
BodyFindings::Links SearchLinks(const std::string& texts, const std::string& pages, IsOver is_over) {
  // The space keeps a link at the end of the texts from running on into the start of the pages.
  std::string body;
  body.reserve(texts.size() + 1 + pages.size());
  body.append(texts).append(" ").append(pages);
  BodyFindings::Links found;
  for (Links (*const find)(std::string_view) : {FindAddresses, FindWebLinks, FindLinksWithoutScheme}) {
    // Asked before each search, not during one. When it ends the loop, the result covers only the
    // searches made so far.
    if (is_over()) break;
    // With 3 plain addresses, 2 web links and 1 link without a scheme, the count is 3 * 2 + 2 + 1
    // = 9.
    const Links links = find(body);
    // A plain address counts twice: once for the form that it has, once for the other.
    found.count += links.size() * (find == FindAddresses ? 2 : 1);
    found.hides_host = found.hides_host || std::any_of(links.begin(), links.end(), HidesItsHost);
  }
  return found;
}

std::optional<size_t> SizeWithoutTags(const std::string& html) {
  // One more than the input, for the closing NUL. The buffer starts uninitialised, so it is read
  // only after the call has succeeded.
  const auto text = std::make_unique_for_overwrite<char[]>(html.size() + 1);
  if (FAILED(fnTagstrip(text.get(), ULONG(html.size() + 1), html.c_str()))) return std::nullopt;
  return std::strlen(text.get());
}

bool EncodedIpJob(const IJobInfo& job) {
  const CheckedMessage& message = job.engine.message();
  job.Info(u"[ID:%2.2d] Email body length: %d", message.text_body.size() + 1 + message.html_body.size());
  const BodyFindings::Links links =
      message.findings ? message.findings->links
                       : SearchLinks(message.text_body, message.html_body, [&] { return job.IsDecided(); });
  // A check with a lower number has hit, so the search may have been cut short and its links are
  // incomplete. Answering false loses nothing, as the lowest number decides.
  if (job.IsDecided()) return false;
  job.Info(u"[ID:%2.2d] Urls extracted from body: %d", links.count);
  if (links.hides_host) job.Info(u"[ID:%2.2d] Encoded IP found");
  return links.hides_host;
}

bool RemoteImageJob(const IJobInfo& job) {
  const CheckedMessage& message = job.engine.message();
  const std::string& html = message.html_body;
  if (html.empty()) {
    job.Info(u"[ID:%2.2d] HTML body part is empty - skipping");
    return false;
  }
  const std::optional<size_t> without_tags =
      message.findings ? message.findings->size_without_tags : SizeWithoutTags(html);
  if (without_tags) job.Info(u"[ID:%2.2d] HTML body tags removed successfully");
  // If the tags could not be removed, the length of the whole HTML is held against the limit
  // instead.
  const size_t length = without_tags.value_or(html.size());
  const DWORD longest = job.setting.limit;
  // The limit itself still passes: with 500, a body of 500 characters is searched and one of 501
  // is not.
  if (length > longest) {
    job.Info(u"[ID:%2.2d] HTML body part is exceeded threshhold: %d > %d", length, longest);
    return false;
  }
  if (job.IsDecided()) return false;
  job.Info(u"[ID:%2.2d] Searching for remote images in HTML body part");
  const std::optional<RemoteImage> image = FindRemoteImage(html);
  if (!image) {
    job.Info(u"[ID:%2.2d] No remote images found");
    return false;
  }
  job.Info(image->is_background ? u"[ID:%2.2d] Email loading background image [%S] remotely"
                                : u"[ID:%2.2d] Email loading image [%S] remotely",
           image->address);
  return true;
}

constexpr Check kChecks[] = {
    {6, u"Charset", 20010, u"ashc_char_set", u"enable_charsets", kParts, kPool, CharsetJob},
    {7, u"Encoded IP", 20011, u"ids_encodedip", u"enable_encodedip", kTexts, kPool, EncodedIpJob},
    {8, u"Remote Images", 20009, u"ids_checkremoteimage", u"enable_remoteimage", kTexts, kPool, RemoteImageJob},
};

}  // namespace

constinit const std::span<const Check> kBodyChecks = kChecks;

// Runs each search to its end, since no other check can decide meanwhile, and uses nothing of an
// engine, so it can run on any thread. Without pages the size stays unset; RemoteImageJob returns
// on an empty body before it would look at it.
com::Ptr<BodyFindings> SearchBodies(const std::string& texts, const std::string& pages) {
  const auto findings = com::Make<BodyFindings>();
  findings->links = SearchLinks(texts, pages, [] { return false; });
  if (!pages.empty()) findings->size_without_tags = SizeWithoutTags(pages);
  return findings;
}

}  // namespace hdrcheck
