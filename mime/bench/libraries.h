// The two libraries that the benchmark compares, doing the same work: a mail is loaded from its file, every decoded
// body is read once, the subject is changed, and the mail is written to a new file.
#pragma once

#include <string>

namespace mime_bench {

constexpr char kSubject[] = "[scanned] a new subject";

void RewriteWithOurs(const std::string& from, const std::string& to);
void RewriteWithGMime(const std::string& from, const std::string& to);

// What GMime finds in a mail: its subject, and below it the tree of parts with types, file names and decoded bodies.
struct Description {
  std::string subject;
  std::string parts;
};
Description Describe(const std::string& mail);

}  // namespace mime_bench
