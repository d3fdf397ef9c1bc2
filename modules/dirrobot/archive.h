// The folder DirrobotProcessed, which keeps every command mail. It is for its owner alone: the mails hold the password.
#pragma once

#include <string_view>

#include "common/log/component_log.h"
#include "mime/mimeobj/mimeobj.h"

namespace dirrobot {

// The file's name tells the address, the status and the time. A failure is only logged.
void SaveProcessedMessage(const logging::ComponentLog& log, IMimeMessage& mail, std::u16string_view address,
                          std::string_view status);

}  // namespace dirrobot
