// What others know of the master's web server: its service, and its values in the key Publisher below the product's
// key. It reads them when it starts. Its log is named publisher.
#pragma once

namespace publisher {

constexpr char16_t kService[] = u"ORVELQLWEB";
// It starts anew within its process, and so keeps its account, whoever asks. Until then it reports that it is starting.
constexpr unsigned kControlRestart = 128;

constexpr char16_t kKey[] = u"Publisher";
constexpr char16_t kListen[] = u"Listen";  // "192.0.2.1:8025" or "[::]:8025"; empty for nowhere
constexpr char16_t kFolder[] = u"Folder";  // a full path
constexpr char16_t kUser[] = u"User";
constexpr char16_t kPasswordHash[] = u"PasswordHash";    // of passwords::StoredForm
constexpr char16_t kLargestUpload[] = u"LargestUpload";  // in bytes

// The folder below Folder in which uploads lie until they are whole.
constexpr char kIncoming[] = ".incoming";

}  // namespace publisher
