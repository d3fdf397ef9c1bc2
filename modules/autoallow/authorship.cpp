#include "modules/autoallow/authorship.h"

#include <algorithm>
#include <span>

#include "modules/framework/body_text.h"
#include "mta/mail_parts.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"
#include "platform/text/starts.h"

namespace autoallow {
namespace {

// What the programs in which people write mail call themselves, in small letters. Those that send by themselves name a
// library, or nothing.
constexpr std::u16string_view kMailPrograms[] = {
    u"airmail",
    u"alpine",
    u"apple mail",
    u"aqua mail",
    u"betterbird",
    u"bluemail",
    u"claws mail",
    u"em_client",
    u"em client",
    u"evolution",
    u"fairemail",
    u"geary",
    u"gnus",
    u"horde application",
    u"ipad mail",
    u"iphone mail",
    u"k-9 mail",
    u"kmail",
    u"lotus notes",
    u"mailbird",
    u"mailmate",
    u"macoutlook",
    u"microsoft outlook",
    u"mutt",
    u"notes release",
    u"open-xchange",
    u"outlook-",
    u"pegasus mail",
    u"postbox",
    u"rainloop",
    u"roundcube",
    u"seamonkey",
    u"snappymail",
    u"sogomail",
    u"squirrelmail",
    u"sylpheed",
    u"the bat!",
    u"thunderbird",
    u"trojita",
    u"windows live mail",
    u"zimbra",
};

constexpr size_t kFewWords = 3;
constexpr size_t kShortText = 400;  // characters; a longer one may quote whatever was answered

bool Mentions(std::u16string_view lower_case, std::span<const std::u16string_view> words) {
  return std::ranges::any_of(words, [&](auto word) { return lower_case.find(word) != lower_case.npos; });
}

bool IsFromMailProgram(IMimeEntity* mail) {
  const auto names_one = [&](const char* field) {
    return Mentions(text::ToLowerAscii(FirstHeader(mail, field).value_or(u"")), kMailPrograms);
  };
  return names_one("User-Agent") || names_one("X-Mailer") ||
         FirstHeader(mail, "Thread-Index") ||  // Outlook with Exchange
         FirstHeader(mail, "Message-ID").value_or(u"").find(u"@mail.gmail.com>") != std::u16string::npos;
}

// A mailing list writes to whoever has subscribed, and the POP3 service hands on what strangers wrote.
bool IsSentToMany(IMimeEntity* mail) {
  const std::u16string precedence = FirstWord(mail, "Precedence");
  return precedence == u"bulk" || precedence == u"junk" || precedence == u"list" || FirstHeader(mail, "List-Id") ||
         FirstHeader(mail, "List-Unsubscribe") || FirstHeader(mail, "X-ORVEL-FETCHWELL");
}

bool HasCalendar(IMimeEntity* part) {
  return text::StartsNoCaseAscii(ContentTypeOf(part), u"text/calendar") ||
         (IsMultipart(part) && std::ranges::any_of(Children(part), [](const auto& it) { return HasCalendar(&*it); }));
}

// The start of what people read, in small letters.
std::u16string StartOfText(framework::CMessageWrapper& message) {
  std::vector<framework::BodyText> bodies;
  for (const auto& part : message.texts().empty() ? message.pages() : message.texts())
    bodies.emplace_back(part.get(), message.bag());
  const com::Ptr<IStream> text = framework::SeenText(bodies, com::NewMemoryStream());
  std::u16string start(kShortText + 1, u'\0');
  ULONG size = 0;
  com::Check(text->Read(start.data(), ULONG(start.size() * sizeof(char16_t)), &size));
  start.resize(size / sizeof(char16_t));
  return text::ToLower(start);
}

size_t CountWords(std::u16string_view text) {
  size_t words = 0;
  for (bool in_word = false; const char16_t c : text) {
    const bool is_space = text::IsSpace(c);
    words += !is_space && !in_word;
    in_word = !is_space;
  }
  return words;
}

// Mail programs do that at a click, with an address and mostly also a subject from the mail that they leave.
bool Unsubscribes(framework::CMessageWrapper& message) {
  constexpr std::u16string_view kWords[] = {u"unsubscri", u"opt-out", u"optout", u"automatically generated"};
  const auto says_so = [&](std::u16string_view text) { return Mentions(text::ToLower(text), kWords); };
  const std::u16string text = StartOfText(message);
  return CountWords(text) < kFewWords || (text.size() <= kShortText && says_so(text)) || says_so(*message.Subject()) ||
         std::ranges::any_of(message.SmtpRecipients(), [&](const auto& one) { return says_so(one.local()); });
}

}  // namespace

bool IsWrittenByPerson(framework::CMessageWrapper& message) {
  const com::Ptr<IMimeEntity> mail = message.MimeMessage();
  return IsFromMailProgram(&*mail) && !IsAutomatic(&*mail) && !IsSentToMany(&*mail) &&
         FirstWord(&*mail, "Content-Type") != u"multipart/report" && !HasCalendar(&*mail) && !Unsubscribes(message);
}

}  // namespace autoallow
