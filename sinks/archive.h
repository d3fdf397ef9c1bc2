// Copies of mail on disk, for people who want to see what a sink did. A copy can be put into the pickup folder and is
// then delivered again.
#pragma once

#include <string>
#include <string_view>

#include "platform/smtp/message.h"
#include "sinks/queue_item.h"

namespace sinks {

// "IB[1@example.org].txt": characters that other systems refuse in a file's name are replaced. Without a Message-ID the
// clock stands in for it. It leaves room for a number behind it.
std::string ArchiveName(std::string_view prefix, std::u16string_view message_id);

// Where a file of that name exists, a number follows the name. False unless the whole mail was written.
bool ArchiveMessage(IMailMsgProperties* item, const AddressKinds& sender_kinds, const std::string& path);

}  // namespace sinks
