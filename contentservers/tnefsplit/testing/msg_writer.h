// The parts of a message file, for tests that need a particular or a damaged one.
#pragma once

#include "contentservers/tnefsplit/testing/message.h"
#include "platform/com/storage/testing/compound_file.h"

namespace outlook {

constexpr char kPropertyStream[] = "__properties_version1.0";

// The properties of one folder of the file: of the message, of a recipient or of an attachment.
class MsgProperties {
 public:
  explicit MsgProperties(std::string header = std::string(8, '\0')) : entries_(std::move(header)) {}

  MsgProperties& Add(DWORD tag, ULONGLONG number);
  MsgProperties& Add(DWORD tag, std::u16string_view text);
  MsgProperties& Add(DWORD tag, std::string_view bytes);

  testing_support::CompoundFolder folder() const;

 private:
  MsgProperties& AddStream(DWORD tag, std::string bytes, size_t size);

  std::string entries_;
  std::map<std::string, std::string> streams_;
};

std::string MessageHeader(size_t recipients, size_t attachments);

testing_support::CompoundFolder MsgFolder(const Message& message);

}  // namespace outlook
