/*
 * Collects an arriving mail and makes it a mail of the queue. Write completes the line ends of
 * each piece, shows the result to the header reader and stores it. Finish turns the envelope and
 * what the header said into a record, and FinishWith commits the content and joins both in a Mail.
 * The text helpers describe a mail for the journal and build its Received field.
 */
#include "platform/smtp/service/new_mail.h"

#include <set>
#include <span>

#include "platform/smtp/mail_file.h"
#include "platform/system/clock.h"
#include "platform/system/machine.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"
#include "platform/text/join.h"
#include "platform/text/mail_date.h"

namespace smtp {
namespace {

constexpr size_t kLongestHeloName = 255;  // handlers read it into fixed buffers

Properties PropertiesOf(const Origin& origin, const std::string& message_id) {
  Properties properties;
  properties.PutText(kSender, origin.sender.empty() ? "<>" : origin.sender);
  if (!origin.pickup_file.empty()) properties.PutText(kPickupFileName, origin.pickup_file);
  if (origin.client_address) properties.PutText(kConnectionAddress, *origin.client_address);
  if (origin.helo_name) properties.PutText(kHeloDomain, origin.helo_name->substr(0, kLongestHeloName));
  if (origin.is_report) properties.PutNumber(IMMPID_MP_MSGCLASS, MP_MSGCLASS_NONDELIVERY_REPORT);
  if (!message_id.empty()) properties.PutText(kMessageId, message_id);
  const text::FileTime now = sys::Now();
  properties.Put(kArrivalTime, {reinterpret_cast<const char*>(&now), sizeof now});
  return properties;
}

// A client must not be able to write an address of its choice in front of its own.
std::string HostNameIn(std::string_view name) {
  std::string host;
  std::copy_if(name.begin(), name.end(), std::back_inserter(host),
               [](char c) { return text::IsLetter(c) || text::IsDigit(c) || c == '.' || c == '-'; });
  return host.empty() ? "unknown" : host;
}

}  // namespace

std::string NameSome(const std::vector<std::string>& addresses) {
  const std::span<const std::string> named(addresses.data(), std::min(addresses.size(), kMostNamed));
  const std::string text = text::Join(named, ", ");
  // Twelve addresses give ten and " and 2 more"; with ten or fewer nothing is added.
  return named.size() == addresses.size() ? text
                                          : text + text::Format(" and %lu more", DWORD(addresses.size() - kMostNamed));
}

std::string DescribeWay(const std::string& sender, const std::string& place,
                        const std::vector<std::string>& recipients) {
  std::string text = "from " + (sender.empty() ? "<>" : sender);
  if (!place.empty()) text += " (" + place + ")";
  return recipients.empty() ? text : text + " to " + NameSome(recipients);
}

std::string ReceivedField(const Origin& origin, std::string_view protocol, const std::string& id) {
  std::string from;
  if (origin.client_address) {
    from = text::Format("from %s ([%s]) ", HostNameIn(origin.helo_name.value_or("")), *origin.client_address);
  }
  return text::Format("Received: %sby %s with %s id %s;\r\n\t%s\r\n", from, sys::HostName(), protocol, id,
                      text::MailDate(sys::Now()));
}

// content_ is made with id_, which therefore has to be declared before it.
NewMail::NewMail(const std::string& folder)
    : folder_(folder), id_(NewFileName()), content_(std::make_unique<Content>(folder, id_)) {}

void NewMail::Write(std::string_view piece) {
  const std::string text = line_ends_.Complete(piece);
  header_.Read(text);
  // size_ is the offset of this piece and counts the CRs that were added, so it moves on only
  // after the write.
  content_->Write(size_, text.data(), text.size());
  size_ += text.size();
}

com::Ptr<Mail> NewMail::Finish(const Origin& origin) {
  MailRecord record;
  record.mailbox_folder = origin.mailbox_folder;
  record.properties = PropertiesOf(origin, header_.message_id());
  record.properties.PutText(kQueueId, id_);
  std::set<text::Address> known;
  for (const std::string& address : origin.recipients) {
    const text::Address recipient(address);
    // Duplicates are dropped, save those that parse to an empty address: each of them stays a
    // recipient of its own.
    const bool is_new = recipient.empty() || known.insert(recipient).second;
    if (!is_new) continue;
    record.recipients.emplace_back().properties.PutText(kRecipient, address);
    if (const auto failure = origin.failures.find(address); failure != origin.failures.end())
      record.recipients.back().failure = failure->second;
  }
  return FinishWith(std::move(record));
}

com::Ptr<Mail> NewMail::FinishWith(MailRecord record) {
  // Commits before the Mail exists and then gives the content away, so nothing may be written or
  // finished here afterwards. The record is used as it comes; the queue id is put in by Finish,
  // not here.
  content_->Commit();
  return com::Make<Mail>(folder_, id_, std::move(record), std::move(content_));
}

}  // namespace smtp
