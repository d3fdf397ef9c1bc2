/*
 * Works out from a mail's file who sent it, to whom, and from which machine. OriginOf parses the
 * header, looks for a Received field of this installation, and fills each part of the envelope:
 * what the request gives wins over what the mail tells, and defaults come last. All readers share
 * one stream, so those that run after Parse seek back to its start. SubjectOf opens and parses in
 * the same way.
 */
#include "command/mail_origin.h"

#include <ctime>

#include "contentservers/infofetch/infofetch.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/mail_parts.h"
#include "platform/ado/ado.h"
#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/system/machine.h"
#include "platform/text/convert.h"
#include "platform/text/mail_address.h"
#include "platform/text/regex.h"

namespace {

constexpr char kThisMachine[] = "127.0.0.1";
// Only this many bytes, 262,144, are searched for the installation's own field.
constexpr size_t kLongestHeader = 256 * 1024;

com::Ptr<IStream> Open(const std::string& file) {
  com::Ptr<IStream> stream;
  com::Check(com::OpenFileStream(file, {}, &stream));
  return stream;
}

// The context is made at the first call and shared by later ones. If making it throws, the static
// stays unset and the next call tries again.
com::Ptr<IMimeEntity> Parse(IStream* mail) {
  static const DWORD context = [] {
    DWORD made = 0;
    com::Check(InitW(text::FromUtf8(sys::TempFolder()).c_str(), &made));
    return made;
  }();
  com::Ptr<IMimeMessage> message;
  com::Check(CreateMimeMessage(context, message.Out()));
  com::Check(message->Load(mail));
  return message.As<IMimeEntity>();
}

com::Ptr<IPropertyBag> BagWith(const char16_t* name, com::Variant value) {
  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  com::Check(bag->Write(name, &value));
  return bag;
}

// The client's address as the mail's newest Received field has it.
std::string ClientAddress(IStream* mail) {
  const com::Ptr<_Connection> connection = ado::OpenConfiguration();
  com::Variant database(connection.get());
  database.vt = VT_DISPATCH;
  HRESULT result = S_OK;
  const auto retriever = com::Create<IInfoRetriever>(CLSID_InfoRetriever, &result);
  com::Check(result);
  com::Check(retriever->Init(BagWith(infofetch::kDbConnection, database).get()));
  com::Check(mail->Seek(0, STREAM_SEEK_SET, nullptr));
  com::Check(retriever->LoadMessage(mail, BagWith(infofetch::kStreamType, com::Variant(ULONG(0))).get()));
  com::Variant addresses;
  // Any result but S_OK counts as an empty list, which ends as the address of this machine.
  const std::string list =
      retriever->GetProp(infofetch::kGetAllIps, &addresses) == S_OK ? text::ToUtf8(addresses.Text()) : "";
  retriever->UnLoadMessage();
  retriever->UnInit(nullptr);
  // Without a semicolon find returns npos and substr takes the whole text; "a;b" gives "a".
  const std::string newest = list.substr(0, list.find(';'));
  return newest.empty() ? kThisMachine : newest;
}

// In seconds since 1970, as text::MailDate writes it.
std::optional<long long> SecondsOf(const std::string& date) {
  std::tm time = {};
  if (!strptime(date.c_str(), "%a, %d %b %Y %H:%M:%S %z", &time)) return std::nullopt;
  // timegm takes the fields for UTC, so the zone's offset has to come off: 12:00:00 +0200 has an
  // offset of 7200 and becomes 10:00:00 UTC.
  const long offset = time.tm_gmtoff;  // which timegm clears
  return timegm(&time) - offset;
}

// The newest Received field that this installation has written tells who had connected; see smtp::ReceivedField.
void FindOwnField(IStream* mail, MailOrigin* found) {
  std::string header(kLongestHeader, '\0');
  ULONG size = 0;
  com::Check(mail->Seek(0, STREAM_SEEK_SET, nullptr));
  com::Check(mail->Read(header.data(), ULONG(header.size()), &size));
  header.resize(size);
  // Cuts at the first blank line, whichever line ends the mail uses. A search that finds nothing
  // returns npos, the largest value, so min falls back to the size.
  header.resize(std::min({header.find("\n\r\n"), header.find("\n\n"), header.size()}));
  // The groups are the greeting name, the client's address, the host that wrote the field, the id
  // and the date.
  static const text::Regex kField(
      uR"((?:^|\n)Received: from (\S+) \(\[([^\]\s]+)\]\)\s+by (\S+)\s+)"
      uR"(with \S+ id ([0-9A-Fa-f-]{36});\s+([^\r\n]+)\r?)");
  const std::u16string units(header.begin(), header.end());  // one for each byte
  text::RegexMatch field;
  // A match ends before its line feed, so the next search can use that line feed to recognise a
  // field that follows directly.
  for (size_t from = 0; kField.Search(units, &field, from); from = field[0].end) {
    // Offsets in `units` are valid in `header` too, since both have one element for each byte.
    const auto group = [&](size_t i) { return header.substr(field[i].begin, field[i].end - field[i].begin); };
    if (group(3) != sys::HostName()) continue;
    // Steps over the line feed that the match leaves out. If that stands at offset 99, the match
    // ends at 99 and the mail starts at 100.
    found->start = field[0].end + 1;
    found->origin.helo_name = group(1);
    found->origin.client_address = group(2);
    found->earlier_id = group(4);
    found->earlier_time = SecondsOf(group(5));
    return;
  }
}

// To comes before Cc, and an address that is named twice keeps its first place.
std::vector<std::string> NamedRecipients(IMimeEntity* header) {
  std::vector<std::string> recipients;
  for (const char* name : {"To", "Cc"}) {
    for (const text::Address& found : text::AddressesIn(FirstAddressText(header, name))) {
      if (!std::ranges::count(recipients, found.utf8())) recipients.push_back(found.utf8());
    }
  }
  return recipients;
}

}  // namespace

MailOrigin OriginOf(const ScanRequest& request) {
  const com::Ptr<IStream> mail = Open(request.file);
  const com::Ptr<IMimeEntity> header = Parse(mail.get());
  const auto field = [&](const char* name) { return FirstHeader(header.get(), name).value_or(u""); };
  MailOrigin found = {.origin = {.recipients = request.recipients}};
  FindOwnField(mail.get(), &found);
  smtp::Origin& origin = found.origin;
  origin.sender = text::Address(field("Return-Path")).utf8();
  if (origin.sender.empty()) origin.sender = text::SenderIn(FirstAddressText(header.get(), "From")).utf8();
  // Comes after both fallbacks, so that a given sender holds even when it is empty.
  if (request.sender) origin.sender = *request.sender;
  if (origin.recipients.empty()) origin.recipients = NamedRecipients(header.get());
  if (origin.recipients.empty()) throw std::runtime_error("the mail names no recipient. Add one with --to ADDRESS");
  if (request.address) origin.client_address = request.address;
  // Opens the database, and is therefore reached only when neither the request nor an own field
  // has the address.
  if (!origin.client_address) origin.client_address = ClientAddress(mail.get());
  if (request.helo_name || !origin.helo_name) origin.helo_name = request.helo_name.value_or("localhost");
  return found;
}

std::u16string SubjectOf(const std::string& file) {
  const com::Ptr<IStream> mail = Open(file);
  return FirstHeader(Parse(mail.get()).get(), "Subject").value_or(u"");
}
