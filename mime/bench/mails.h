// The mails that the benchmark works on. They are the same in every run.
#pragma once

#include <string>

namespace mime_bench {

enum class Kind { kSmallTexts, kNestedMultiparts, kLargeAttachments };
constexpr Kind kKinds[] = {Kind::kSmallTexts, Kind::kNestedMultiparts, Kind::kLargeAttachments};
const char* NameOf(Kind kind);

// Fills a folder with mails of one kind until they have about that many bytes.
void WriteMails(Kind kind, size_t bytes, const std::string& folder);

// One mail of about that many bytes: a text and an attachment.
void WriteMailWithAttachment(size_t bytes, const std::string& path);

// One mail that consists of small parts.
void WriteMailOfParts(size_t parts, const std::string& path);

}  // namespace mime_bench
