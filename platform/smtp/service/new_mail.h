// A mail that is arriving: its text is written into the queue's folder piece by piece, and becomes a mail of the queue
// when it is complete.
//
//   smtp::NewMail arriving(folder);
//   arriving.Write("Received: ...\r\n");
//   arriving.Write(text);
//   const com::Ptr<smtp::Mail> mail = arriving.Finish({.sender = "ann@example.org", .recipients = {"bob@localhost"}});
//   mail->Save();
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/smtp/service/mail.h"
#include "platform/smtp/service/mail_text.h"

namespace smtp {

struct Origin {
  std::string sender = {};                           // empty or "<>": the null sender
  std::vector<std::string> recipients = {};          // who is named twice gets the mail once, and counts as one
  std::map<std::string, std::string> failures = {};  // why some of them can't get it
  // Only for mail that came over the network.
  std::optional<std::string> client_address = {};
  std::optional<std::string> helo_name = {};
  std::string pickup_file = {};     // only for mail of the pickup folder: the file's name
  std::string mailbox_folder = {};  // as its envelope may name one
  bool is_report = false;           // on other mail that was not delivered
};

// For the journal. Of many addresses it names ten, and counts the others: strangers decide how many there are.
constexpr size_t kMostNamed = 10;
std::string NameSome(const std::vector<std::string>& addresses);
// From whom, by which client or from which file, and to whom.
std::string DescribeWay(const std::string& sender, const std::string& place,
                        const std::vector<std::string>& recipients);

// The field that a server puts on top of mail that it gets with SMTP. It ends in the address of the client.
std::string ReceivedField(const Origin& origin, std::string_view protocol, const std::string& id);

// Saves a mail and lets the queue work on it. It throws when the mail cannot be stored.
using Accept = std::function<void(com::Ptr<Mail> mail)>;

// Unless it is finished and saved, nothing of it stays. Failures are a _com_error.
class NewMail {
 public:
  static constexpr DWORD kMostReceivedFields = 100;  // a mail with more goes in a circle

  explicit NewMail(const std::string& folder);

  const std::string& id() const { return id_; }
  ULONGLONG size() const { return size_; }
  DWORD received_fields() const { return header_.received_fields(); }
  bool is_fetched() const { return header_.is_fetched(); }

  void Write(std::string_view piece);  // a lone LF becomes CR LF
  com::Ptr<Mail> Finish(const Origin& origin);
  com::Ptr<Mail> FinishWith(MailRecord record);

 private:
  const std::string folder_;
  const std::string id_;
  std::unique_ptr<Content> content_;
  LineEnds line_ends_;
  HeaderReader header_;
  ULONGLONG size_ = 0;
};

}  // namespace smtp
