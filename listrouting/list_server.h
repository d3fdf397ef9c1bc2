// Handing mail to the list server. It is another program, which watches the folder listsvc/Incoming for files such as
// 1f2_1f8_4010a8c0_000000000000001.emx:
//
//   x-sender:ann@example.com
//   x-receiver:news@example.com        one line for each list
//   Received: ...                      the mail begins at once; junk has a field that says so on top
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "common/context/module_context.h"
#include "platform/smtp/mail_file.h"

namespace listroute {

class CListsvcSubmitter {
 public:
  explicit CListsvcSubmitter(context::CModuleContext* module);

  // Any number of threads may hand over mails at once. What fails raises a _com_error.

  // Writes a mail where the list server does not see it yet. Unless HandOver follows, nothing of it stays.
  void Write(const std::string& sender, const std::vector<std::string>& lists, IStream* mail, bool is_junk,
             smtp::MailFile* file);
  void HandOver(smtp::MailFile* file);

  // Mail that the list server has not taken, and with a receiver who is no list any more, counts as any other: it goes
  // to the pickup folder, whose files begin alike. Lists among its receivers get it from there.
  void GiveBack(const std::function<bool(std::string_view address)>& is_list) const;

 private:
  std::string NextFile();

  context::CModuleContext& module_;
  const std::string incoming_;
  std::atomic<DWORD> files_ = 0;
};

}  // namespace listroute
