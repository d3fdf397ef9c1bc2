// The pickup folder: the SMTP service sends each mail that is put there. A file holds the envelope and the message:
//
//   x-sender:ann@example.com          <> for the null sender
//   x-receiver:bob@example.com        one line for each receiver
//   x-orvel-folder:Spam/Old           if local receivers are to find it in this folder of their mailboxes
//   x-orvel-junk:yes                  if it is to be delivered as junk
//   x-orvel-unwanted:yes              if a filter has objected to it: nobody hears when it can't be delivered
//   x-orvel-earlier:ID                if it was in the queue before, under this id
//   x-orvel-report:yes                if it tells a sender, who may be forged, that his mail was not delivered
//   x-orvel-smtp: end                 what follows is the message, even if its first lines look like these
//   Received: ...
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/com/interfaces.h"

namespace smtp {

struct Envelope {
  std::string sender;  // empty or "<>": the null sender
  std::vector<std::string> receivers;
  std::string mailbox_folder = {};
  bool is_junk = false;
  bool is_unwanted = false;
  std::string earlier_id = {};  // the journal then tells under which id the mail goes on
  bool is_report = false;       // few of them go to strangers
};

constexpr size_t kLongestAddress = 256;

// Of mail that was fetched from a mailbox. Its receivers may have been found in its header, where some stand whom
// nobody knows here, so its sender hears only when none of them gets it.
constexpr char kFetchedField[] = "X-ORVEL-FETCHWELL";

// Whether an envelope can hold the address: it isn't empty or too long, and has no control characters.
PLATFORM_API bool IsAddress(std::string_view address);

PLATFORM_API std::string PickupFolder();
// Who may write there sends mail that nobody judges, so it is for the installation's owner and group only.
PLATFORM_API bool MakePickupFolder();

// Mail that nobody gets, and of which nobody can be told, is kept there in the same form.
PLATFORM_API std::string BadMailFolder();

// What stands in front of the message.
PLATFORM_API std::string EnvelopeText(const Envelope& envelope);

// The file is complete on the disk when it succeeds. Its name begins with the prefix, by which others recognise it, and
// never with a dot: such files are still being written.
PLATFORM_API HRESULT PutIntoPickupFolder(const Envelope& envelope, IStream* message, std::string_view name_prefix = {});

}  // namespace smtp
