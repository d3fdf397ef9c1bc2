#include "modules/autoallow/authorship.h"

#include <algorithm>
#include <span>

#include "modules/framework/body_text.h"
#include "mta/mail_parts.h"
#include "mta/worksheet.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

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

// What stands in a mail that only says "leave me in peace", or that a program has written: the beginnings of such
// words, in small letters. Mail programs send the first kind at a click, with an address, a subject and a text that a
// stranger has chosen. Whoever is learnt too late for such a word is judged by the filters meanwhile.
constexpr std::u16string_view kWordsOfPrograms[] = {
    // Not to get mail any more
    u"unsub", u"opt-out", u"optout", u"opt out", u"remove me", u"abmeld", u"abbestell", u"austrag", u"désabonn",
    u"désinscri", u"desinscri", u"darse de baja", u"darme de baja", u"cancelar la suscrip", u"cancelar suscrip",
    u"descadastr", u"cancelar a subscri", u"cancelar a inscri", u"cancelar subscri", u"disiscri",
    u"cancella l'iscrizione", u"annulla iscrizione", u"uitschrijv", u"afmeld", u"afmæld", u"frameld", u"avregistrer",
    u"avprenumer", u"avsluta prenumeration", u"avmeld", u"peruuta tilaus", u"wypis", u"odhlás", u"odhlas", u"leiratkoz",
    u"dezabon", u"abonelikten", u"отпис", u"відпис", u"διαγραφή", u"退订", u"退訂", u"配信停止", u"수신거부",
    // To get it from now on
    u"confirm your subscription", u"confirm subscri", u"confirmation code",
    // Out of the office
    u"automatic re", u"automatically", u"automatische antwort", u"automatisch antwoord", u"automatique", u"automática",
    u"automatica", u"automatyczn", u"automaattinen", u"automatická", u"automatikus", u"automatisk", u"otomatik",
    u"autosvar", u"autorepl", u"auto-repl", u"auto repl", u"out of office", u"out of the office", u"abwesenheit",
    u"автомат", u"автоответ", u"автовідпов", u"αυτόματη", u"自动", u"自動", u"자동"};

constexpr size_t kLeastText = 10;   // bytes in UTF-8, so that it holds for any script
constexpr size_t kShortText = 400;  // characters; a longer one may well speak of such things
constexpr size_t kMostRead = 10'000;

bool Mentions(std::u16string_view lower_case, std::span<const std::u16string_view> words) {
  return std::ranges::any_of(words, [&](auto word) { return lower_case.find(word) != lower_case.npos; });
}

// A program that says who it is has to be one of them. Of the others, those tell who name nobody else.
bool IsFromMailProgram(IMimeEntity* mail) {
  const std::u16string names =
      FirstHeader(mail, "User-Agent").value_or(u"") + FirstHeader(mail, "X-Mailer").value_or(u"");
  if (!names.empty()) return Mentions(text::ToLowerAscii(names), kMailPrograms);
  return FirstHeader(mail, "Thread-Index") ||  // Outlook with Exchange
         FirstHeader(mail, "Message-ID").value_or(u"").find(u"@mail.gmail.com>") != std::u16string::npos;
}

// A mailing list writes to whoever has subscribed, and the POP3 service hands on what strangers wrote.
bool IsSentToMany(IMimeEntity* mail) {
  const std::u16string precedence = FirstWord(mail, "Precedence");
  return precedence == u"bulk" || precedence == u"junk" || precedence == u"list" || FirstHeader(mail, "List-Id") ||
         FirstHeader(mail, "List-Unsubscribe") || FirstHeader(mail, "X-ORVEL-FETCHWELL");
}

bool HasCalendar(IMimeEntity* part) {
  const std::u16string type = text::ToLowerAscii(ContentTypeOf(part));
  return type == u"text/calendar" || type == u"application/ics" ||
         (IsMultipart(part) && std::ranges::any_of(Children(part), [](const auto& it) { return HasCalendar(&*it); }));
}

// The start of the mail's text, in small letters: of its plain form, in which quotes are marked.
std::u16string StartOfText(framework::CMessageWrapper& message) {
  std::vector<ShownText> texts =
      ShownTexts(message.MimeMessage<IMimeMessage>().get(), Worksheet::In(message.bag()).get());
  std::erase_if(texts, &ShownText::is_apart);
  const auto plain = std::ranges::find_if(texts, std::not_fn(&ShownText::is_page));
  if (texts.empty()) return {};
  const ShownText& shown = plain == texts.end() ? texts.front() : *plain;
  const com::Ptr<IStream> text =
      framework::SeenText({framework::BodyText(shown.part.get(), message.bag())}, com::NewMemoryStream());
  std::u16string start(kMostRead, u'\0');
  ULONG size = 0;
  com::Check(text->Read(start.data(), ULONG(start.size() * sizeof(char16_t)), &size));
  start.resize(size / sizeof(char16_t));
  return text::ToLower(start);
}

// What the writer has put there himself, without what he answers and without a signature.
std::u16string OwnWords(std::u16string_view text) {
  std::u16string own;
  while (!text.empty()) {
    const std::u16string_view line = text::Trim(text.substr(0, text.find(u'\n')));
    text.remove_prefix(std::min(text.find(u'\n'), text.size() - 1) + 1);
    const bool has_address = line.find(u'@') != line.npos && line.find(u':') != line.npos;
    if (line.starts_with(u'>') || (has_address && line.ends_with(u':'))) continue;  // "Ann <ann@example.com> wrote:"
    if (line.starts_with(u"--") || line.starts_with(u"__") || has_address) break;   // "From: Ann <ann@example.com>"
    own.append(line).append(u" ");
  }
  return own;
}

// By its text, its subject or whom it is for.
bool IsSentAtAClick(framework::CMessageWrapper& message) {
  const auto says_so = [&](std::u16string_view text) { return Mentions(text::ToLower(text), kWordsOfPrograms); };
  const std::u16string text = OwnWords(StartOfText(message));
  return text::ToUtf8(text).size() < kLeastText || (text.size() <= kShortText && says_so(text)) ||
         says_so(*message.Subject()) ||
         std::ranges::any_of(message.SmtpRecipients(), [&](const auto& one) { return says_so(one.local()); });
}

}  // namespace

bool IsWrittenByPerson(framework::CMessageWrapper& message) {
  const com::Ptr<IMimeEntity> mail = message.MimeMessage();
  return IsFromMailProgram(&*mail) && !IsAutomatic(&*mail) && !IsSentToMany(&*mail) &&
         FirstWord(&*mail, "Content-Type") != u"multipart/report" && !HasCalendar(&*mail) && !IsSentAtAClick(message);
}

}  // namespace autoallow
