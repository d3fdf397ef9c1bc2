/*
 * Reads addresses, domains and wildcard patterns out of typed, pasted or imported text, and holds
 * the dialogs that ask for them. A word loses its wrapping, is tried as an entry and then as a
 * bare domain; a text in which some word fails is read once more as the addressees of a mail. The
 * dialogs run such checks in Accept, which refuses a text that fails them. The import of lines
 * uses the same reading as the list dialog. One global, shared by the subscriber dialogs, decides
 * whether test data is offered.
 */
#include "console/common/address_dialogs.h"

#include "common/wildcards/wildcards.h"
#include "console/common/list_text.h"
#include "console/common/settings.h"
#include "console/common/validation.h"
#include "platform/com/error.h"
#include "platform/system/bare_guid.h"
#include "platform/text/atom.h"
#include "platform/text/compare.h"
#include "platform/text/mail_address.h"

namespace console {
namespace {

using Text = std::u16string_view;

enum Field {
  kSeveral = 10,
  kAddress = 216,
  kFirstName = 1022,
  kLastName = 1023,
  kCompany = 1024,
  kTestData = 1046,
  kAnyAddress = 1074,
  kEntry = 1182,
  kDescription = 1183,
  kSubdomains = 1184,
  kRecipient = 1507,
  kSender = 1508,
  kListType = 1523,
};
enum Message {
  kEditEntry = 20509,
  kNoAddress = 128,
  kNoListEntry = 312,
  kNoPattern = 313,
  kNoSubscriber = 314,
  kNoDomainPattern = 316
};

// Needs a comparison of its own wherever it is allowed, since CoversDomain turns it down: behind
// "*@" there is no dot.
constexpr char16_t kEverybody[] = u"*@*";
constexpr size_t kLongestEntry = 255;         // of a list's table
// The index is the position in the combo box: type 5 is shown as item 1, and item 1 is stored as 5
// again.
constexpr int kTypes[] = {4, 5, 0, 1, 2, 3};  // as it stores them, of the items from which a person chooses

// Whoever has typed this as a subscriber's address gets a button that makes up subscribers, until the console ends.
constexpr Text kTestCode = u"_vqzkaw_";
bool g_offersTestData = false;

bool Holds(Text text, Text part) {
  return text.find(part) != text.npos;
}

bool IsAddressOrDomainPattern(std::u16string text) {
  std::ranges::replace(text, u'*', u'X');
  return IsValidEmailOrDomainW(text);
}

// With wildcards, and with signs that mean what they do in regular expressions.
bool CanBeDomain(Text text) {
  std::u16string domain(text);
  std::ranges::replace_if(
      domain, [](char16_t c) { return Holds(u"*?_", Text(&c, 1)); }, u'X');
  // One of "^$|" lets the text pass without the domain check. Otherwise the wildcards have become
  // X by now, so "*.example.com" is checked as "X.example.com".
  return domain.find_first_of(u"^$|") != domain.npos || (IsValidDomainW(domain) && !domain.ends_with(u'.'));
}

bool IsListEntry(Text text) {
  const auto is_allowed = [](char16_t c) {
    return text::IsLetter(c) || text::IsDigit(c) || (c >= 0x80 && text::IsVisible(c)) ||
           Holds(u"*.@-_?#$%&'()!^+=/{|}~`", Text(&c, 1));
  };
  // The single "@" is checked before the text is cut behind it; without one, npos + 1 would be 0
  // and the whole text would pass for the domain.
  return text.size() <= kLongestEntry && !text.starts_with(u'@') && !text.starts_with(u'.') &&
         std::ranges::all_of(text, is_allowed) && HasSingleAtSignW(text) &&
         CanBeDomain(text.substr(text.find(u'@') + 1));
}

// As other programs write it: 'ann@example.com', mailto:ann@example.com?subject=Hello, SMTP:ann@example.com
Text WithoutWrapping(Text word) {
  constexpr Text kMarks = u"'\"()[]<>‘’“”„«»";
  while (word.size() > 2 && Holds(kMarks, word.substr(0, 1)) && Holds(kMarks, word.substr(word.size() - 1)))
    word = word.substr(1, word.size() - 2);
  // A colon within a quoted name, as in "a:b"@example.com, ends no scheme.
  const size_t scheme = word.starts_with(u'"') ? word.npos : word.find(u':');
  if (scheme == word.npos) return word;
  word.remove_prefix(scheme + 1);
  // Only behind a scheme does "?" begin parameters. Elsewhere it is a sign that an entry may
  // contain, and such a word has been returned above.
  return word.substr(0, word.find(u'?'));
}

// *@example.com for a domain, and nothing for what is no entry.
std::u16string ListEntryFor(Text word) {
  word = WithoutWrapping(word);
  if (const std::u16string plain = PlainEntry(word); IsListEntry(plain)) return plain;
  // The comparison yields 0 or 1, so this drops a leading "@" and nothing else.
  const std::u16string domain = text::Domain(word.substr(word.starts_with(u'@'))).text();
  // Looks at the first character of the last part: "1.2.3" is a number because of its 3. Without a
  // dot, npos + 1 is 0, and at the end of the text the index meets the terminating null, so no
  // case reads beyond the string.
  const bool is_number = text::IsDigit(domain[domain.rfind(u'.') + 1]);  // such as a date, or a server's address
  return !is_number && Holds(domain, u".") && IsValidDomainW(domain) ? u"*@" + domain : u"";
}

// Of a text whose words all are entries, or else those that are addressed in it as in mail: Ann <ann@example.com>.
std::vector<std::u16string> ListEntriesIn(std::u16string text) {
  std::vector<std::u16string> entries;
  for (const Text word : WordsIn(text)) entries.push_back(ListEntryFor(word));
  if (std::ranges::count(entries, u"") == 0) return entries;
  // Nothing is returned rather than the good words alone, so that the caller refuses the text and
  // the odd word is not lost unnoticed.
  if (!Holds(text, u"<")) return {};
  // They may come from lines, between which a field leaves a blank.
  for (size_t at = 0; (at = text.find(u"> ", at)) != text.npos; ++at) text.insert(at + 1, u",");
  // The first pass has left empty strings here. Unlike in that pass, an addressee that is no entry
  // is now skipped and the others are kept.
  entries.clear();
  for (const text::Address& address : text::AddressesIn(text))
    if (IsListEntry(address.text())) entries.push_back(address.text());
  return entries;
}

// Empty when there is not just one.
std::u16string OneAddressIn(Text text) {
  text = WithoutWrapping(TrimBlanks(text));
  if (const std::u16string plain = PlainEntry(text); IsValidEmailAddressW(plain)) return plain;
  // Two addresses give nothing rather than the first of them, since nobody could tell which one
  // was meant.
  const std::vector<text::Address> addresses = text::AddressesIn(text);
  return addresses.size() == 1 && IsValidEmailAddressW(addresses[0].text()) ? addresses[0].text() : u"";
}

// The first word for which there is no entry, so that whoever has pasted many finds it.
void SelectOddWord(ui::EditControl& edit, std::u16string (*entry_for)(Text word)) {
  const Text text = edit.text();
  const std::vector<Text> words = WordsIn(text);
  const auto odd = std::ranges::find_if(words, [=](Text word) { return entry_for(word).empty(); });
  // With "<" the text was read as mail, where a name is no mistake, so no word is marked.
  if (Holds(text, u"<") || odd == words.end()) return;
  const size_t from = odd->data() - text.data();
  edit.Select(from, from + odd->size());
}

// Looks only at where "@" and the dots stand. Stars pass, so both callers leave them to
// CoversDomain.
bool HasShapeOfAddress(Text text) {
  return HasSingleAtSignW(text) && !text.starts_with(u'@') && !text.starts_with(u'.') && !text.ends_with(u'.') &&
         !Holds(text, u"..") && !Holds(text, u"@.") && !Holds(text, u".@");
}

// Behind each domain an entry for all that are below it.
void AddSubdomains(std::vector<std::u16string>* entries) {
  for (size_t i = 0; i < entries->size(); ++i) {
    // A copy, because the insertion below may move the strings of the vector.
    const std::u16string entry = (*entries)[i];
    // The loop also meets the entries it inserts. "*@example.com" gets "*@*.example.com" behind
    // it, and that one has a star in its domain, so it gets none and the loop ends.
    if (entry.starts_with(u"*@") && !Holds(Text(entry).substr(2), u"*"))
      entries->insert(entries->begin() + i + 1, u"*@*." + entry.substr(2));
  }
}

// Of a text that has the shape of an address: *@example.com or *@*.example.com.
bool CoversDomain(Text text) {
  if (!text.starts_with(u"*@")) return false;
  // "*@*.example.com" leaves "example.com" and passes. "*@*.com" leaves "com", which has no dot,
  // and "*@a*.example.com" keeps a star; both fail.
  const Text domain = text.substr(text.starts_with(u"*@*.") ? 4 : 2);
  return Holds(domain, u".") && !Holds(domain, u"*");
}

}  // namespace

CEmailEntryDlg::CEmailEntryDlg() : EntryDialog(10022) {
  Bind(kAddress, address);
}

void CEmailEntryDlg::Prepare() {
  Item(kSeveral).Show(takes_several);
}

bool CEmailEntryDlg::Accept() {
  const std::u16string& typed = Trim(kAddress);
  addresses = takes_several ? ListEntriesIn(typed) : std::vector<std::u16string>();
  // From here on there is at least one element, be it an empty string. With none, all_of would be
  // true and addresses[0] would not exist.
  if (addresses.empty()) addresses = {OneAddressIn(typed)};
  // ListEntriesIn also lets domains and patterns through, so each result must pass again as a
  // plain address. A single one that fails refuses them all.
  const auto fits = [](const std::u16string& each) {
    return IsValidEmailAddressW(each) && each.size() <= kLongestEntry;
  };
  // The bound field gets the first address in its plain form, without the wrapping or the names
  // that were typed around it.
  if (std::ranges::all_of(addresses, fits)) return Edit(kAddress).SetText(addresses[0]), true;
  Refuse(refusal, kAddress);
  if (takes_several) SelectOddWord(Edit(kAddress), OneAddressIn);
  return false;
}

std::optional<std::u16string> AskForAddress(const std::u16string& before) {
  CEmailEntryDlg dialog;
  dialog.address = before;
  return dialog.DoModal() == ui::kOk ? std::optional(dialog.address) : std::nullopt;
}

std::vector<std::u16string> AskForAddresses(const std::u16string& before) {
  CEmailEntryDlg dialog;
  dialog.address = before;
  dialog.takes_several = true;
  return dialog.DoModal() == ui::kOk ? dialog.addresses : std::vector<std::u16string>();
}

CAddressEntryDlg::CAddressEntryDlg() : EntryDialog(10023) {
  Bind(kAddress, address);
  Bind(kDescription, description);
}

bool CAddressEntryDlg::Accept() {
  std::u16string plain = TrimAddress(kAddress);
  std::erase(plain, u'*');
  if (plain.starts_with(u'@')) plain.insert(0, u"X");
  if (!Holds(plain, u"@")) plain += u"@com";
  return IsValidEmailAddressW(plain) || Refuse(kNoAddress, kAddress);
}

CMMExceptionDlg::CMMExceptionDlg() : EntryDialog(10038) {
  Bind(kAddress, address);
}

bool CMMExceptionDlg::Accept() {
  return IsAddressOrDomainPattern(Trim(kAddress)) || Refuse(kNoPattern, kAddress);
}

std::optional<std::u16string> AskForPattern(const std::u16string& before) {
  CMMExceptionDlg dialog;
  dialog.address = before;
  return dialog.DoModal() == ui::kOk ? std::optional(dialog.address) : std::nullopt;
}

CGreylistingExclusionDlg::CGreylistingExclusionDlg() : EntryDialog(1257) {
  Bind(kAddress, address);
}

void CGreylistingExclusionDlg::Prepare() {
  Button(first_type_ == 1 ? kSender : kRecipient).Choose();
}

bool CGreylistingExclusionDlg::Accept() {
  if (!IsAddressOrDomainPattern(TrimAddress(kAddress))) return Refuse(kNoPattern, kAddress);
  // Set only after the address has passed, and apart from first_type_, so a refused attempt does
  // not change what GetEntryType returns.
  type_ = Button(kRecipient).checked() ? 2 : 1;
  return true;
}

CListEntryDlg::CListEntryDlg() : EntryDialog(129) {
  Bind(kEntry, entry);
  Bind(kDescription, description);
}

void CListEntryDlg::Prepare() {
  if (!entry.empty()) SetTitle(ui::Text(kEditEntry));
  // A type that is not in the table is shown as item 1, and OK then stores it as 5 unless another
  // item is chosen.
  const auto* const shown = std::ranges::find(kTypes, type);
  Combo(kListType).Select(shown == std::end(kTypes) ? 1 : int(shown - kTypes));
}

bool CListEntryDlg::Accept() {
  const std::u16string& typed = Trim(kEntry);
  // One that came from a file or another program may be odd, and stays so.
  entries = !entry.empty() && typed == entry ? std::vector{entry} : ListEntriesIn(typed);
  if (entries.empty()) return Refuse(kNoListEntry, kEntry), SelectOddWord(Edit(kEntry), ListEntryFor), false;
  // Comes after the check, and also applies to an entry that was left unchanged: one domain then
  // yields two entries.
  if (Button(kSubdomains).checked()) AddSubdomains(&entries);
  type = kTypes[Combo(kListType).selected()];
  return true;
}

std::vector<std::u16string> ListEntriesInLine(Text line) {
  // A line whose words all are entries gives all of them. A row of a table fails here as soon as a
  // word in it is something else, such as a name.
  if (std::vector<std::u16string> entries = ListEntriesIn(std::u16string(line)); !entries.empty()) return entries;
  const std::vector<std::u16string> cells = EntriesIn(line, u"\t;,");
  for (const std::u16string& cell : cells)
    if (std::vector<std::u16string> entries = ListEntriesIn(cell); !entries.empty() && Holds(cell, u"@"))
      return entries;
  // In another column a date or the name of a file would pass for a domain.
  return cells.empty() ? cells : ListEntriesIn(cells[0]);
}

std::vector<std::u16string> AddressesInLine(Text line) {
  std::vector<std::u16string> addresses = ListEntriesInLine(line);
  // Domains have the form "*@example.com" by now, so the check for a plain address removes them
  // together with the patterns.
  std::erase_if(addresses, std::not_fn(IsValidEmailAddressW));
  return addresses;
}

CMMRuleObjectDlg::CMMRuleObjectDlg() : EntryDialog(10043) {
  Bind(kAddress, object);
  On(ui::Event::kClicked, {kAnyAddress}, [this] {
    // Clearing the box leaves "*@*" in the field and only makes it editable again.
    if (Button(kAnyAddress).checked()) Edit(kAddress).SetText(kEverybody);
    Edit(kAddress).SetReadOnly(Button(kAnyAddress).checked());
  });
}

bool CMMRuleObjectDlg::IsValidObject(Text text) {
  return text == kEverybody || (HasShapeOfAddress(text) && (!Holds(text, u"*") || CoversDomain(text)));
}

bool CMMRuleObjectDlg::Accept() {
  return IsValidObject(Edit(kAddress).text()) || Refuse(kNoPattern, kAddress);
}

CLocalDomainPickerDlg::CLocalDomainPickerDlg() : EntryDialog(10037) {
  On(ui::Event::kClicked, {kAnyAddress}, [this] {
    if (Button(kAnyAddress).checked()) Combo(kAddress).SetText(kEverybody);
    Combo(kAddress).Enable(!Button(kAnyAddress).checked());
  });
}

bool CLocalDomainPickerDlg::IsValidPattern(Text text) {
  const auto is_allowed = [](char16_t c) {
    // Above 0xFF any character passes; up to there only letters, digits and the listed signs do.
    return c > 0xFF || text::IsLetter(c) || text::IsDigit(c) || Holds(u"-._#'()`*@", Text(&c, 1));
  };
  return text == kEverybody || (HasShapeOfAddress(text) && CoversDomain(text) && std::ranges::all_of(text, is_allowed));
}

void CLocalDomainPickerDlg::Prepare() {
  std::vector<std::u16string> patterns;
  try {
    // InitConnection must have been called before the dialog opens. An error is only logged, and
    // the patterns read before it are still offered.
    for (const auto rows = connection_->Execute(u"SELECT entry FROM domain_list"); !rows->Eof(); rows->MoveNext())
      patterns.push_back(u"*@" + text::Domain(rows->Field(u"entry").Text()).text());
  } catch (const _com_error& error) {
    g_consoleSettings.Log(kError, u"Error opening domain_list (0x%X)", error.Error());
    g_consoleSettings.Log(kError, u"Error opening local domain table (0x%X)", error.Error());
  }
  Combo(kAddress).SetItems(patterns);
  Combo(kAddress).SetText(pattern);
}

bool CLocalDomainPickerDlg::Accept() {
  const ui::ComboControl& box = Combo(kAddress);
  const bool fits = std::ssize(box.text()) <= box.element().Number("limit");  // also a pattern that was chosen
  if (!fits || !IsValidPattern(box.text())) return Refuse(kNoDomainPattern, kAddress);
  pattern = box.text();
  return true;
}

CSubscriberEntryDlg::CSubscriberEntryDlg() : EntryDialog(130) {
  Bind(kEntry, address);
  Bind(kFirstName, first_name);
  Bind(kLastName, last_name);
  Bind(kCompany, company);
  On(ui::Event::kClicked, {kTestData}, [this] {
    const std::u16string unique = text::ToLowerAscii(sys::BareGuidText(sys::NewGuid()));
    for (const int edit : {kEntry, kFirstName, kLastName, kCompany}) Edit(edit).SetText(unique);
  });
}

void CSubscriberEntryDlg::Prepare() {
  Edit(kEntry).SetReadOnly(is_address_read_only);
  // Read when the dialog opens, so the button first appears in the dialog after the one in which
  // the code was typed.
  Item(kTestData).Show(g_offersTestData);
}

bool CSubscriberEntryDlg::Accept() {
  // Must come before the address check, which may refuse the code. The |= keeps the flag once it
  // is set.
  g_offersTestData |= Edit(kEntry).text() == kTestCode;
  // An address that cannot be changed is the key of a stored row, and stays as it is.
  return IsValidEmailAddressW(is_address_read_only ? Edit(kEntry).text() : Trim(kEntry)) ||
         Refuse(kNoSubscriber, kEntry);
}

}  // namespace console
