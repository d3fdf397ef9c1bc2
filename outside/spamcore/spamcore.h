// The Bayesian filter: it learns the tokens of example mails, keeps their counts in files, and judges mail by them.
//
// Trainers write two token files, one for spam and one for good mail:
//
//   filter.ExtractTokens(text, length);  // once for each mail
//   Spamcore::LockHandle lock;
//   if (FAILED(filter._lock(path, &lock))) return;
//   filter.Load(path, 0);
//   if (SUCCEEDED(filter.Save(path))) filter.ClearTokens();
//   filter._unlock(&lock);
//
// MakeWeightsFile makes a third of them, which is the one to judge by. Each file keeps apart what each installation has
// learnt, its share, and every merge takes the newest share of each: merges can be repeated, in any order.
//
// Narrow paths are ANSI text. Nothing here throws. A failure changes no object and no file, and the log "spamcore"
// tells its reason.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/system/error.h"
#include "platform/system/named_mutex.h"
#include "platform/system/wait.h"

namespace Spamcore {

constexpr HRESULT kFileMissing = HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND);  // not logged: it can be taken for empty
constexpr HRESULT kFileDamaged = HRESULT(0x80040301);                       // or cut
constexpr HRESULT kFileOfAnotherKind = HRESULT(0x80040302);

// There is no verdict before so many mails of each kind were learnt.
constexpr DWORD kLeastMails = 100;

struct _token_meta_info {
  DWORD mails = 0;
};

// A lock that is held, by the thread that took it. It is given back at the latest when its handle goes.
struct GiveBack {
  void operator()(sys::NamedMutex* mutex) const {
    mutex->Unlock();
    delete mutex;
  }
};
using LockHandle = std::unique_ptr<sys::NamedMutex, GiveBack>;

class Tally;
class TokenFile;

// Several threads may use the const operations at once.
class PLATFORM_API CSpamFilter {
 public:
  CSpamFilter();
  CSpamFilter(const CSpamFilter& other);
  CSpamFilter& operator=(const CSpamFilter& other);
  virtual ~CSpamFilter();

  // Learns one mail. A text is UTF-8 (mail_text.h), and ends at its length or its first zero. S_FALSE for one without
  // tokens, which is no mail.
  HRESULT ExtractTokens(const char* text, ULONG length);
  // By the weights file that was loaded: below 0 for spam. The further from 0, the surer; 0 while too little is known.
  HRESULT Filter(const char* text, ULONG length, LONG* verdict) const;

  // Merges a file into what was loaded before. What was extracted stays. The flags mean nothing.
  HRESULT Load(std::u16string_view path, DWORD flags);
  // Writes what the file holds, what was loaded, and what was extracted, which joins this installation's share and
  // counts as loaded from then on. The caller holds the file's lock. A file that cannot be loaded is not overwritten.
  HRESULT Save(std::u16string_view path);

  HRESULT ClearTokens();
  bool Empty() const;
  // The records, which may be null, tell the two sides of a weights file.
  DWORD TokenCount(_token_meta_info* spam, _token_meta_info* good) const;

  // One lock for a name in all processes of the installation. A name with a "/" or a "." is a path, however it is
  // spelt. Fails after ten seconds, and for an empty name: there is then no handle, and sys::LastError tells why.
  static HRESULT _lock(std::u16string_view name, LockHandle* handle);
  static HRESULT _lock(std::string_view name, LockHandle* handle);
  static HRESULT _unlock(LockHandle* handle);  // also closes the handle

 private:
  std::shared_ptr<const TokenFile> loaded_;  // never null
  std::unique_ptr<Tally> extracted_;         // never null
};

}  // namespace Spamcore

namespace SpamcoreLW {

// Merges one token file into another, under the lock of the local one, which may be missing.
PLATFORM_API HRESULT MergeTokFiles(const char* local, const char* update);

// Merges weights files, whose list ends with null, into a file that may be one of them. It takes no lock. Gives
// E_ABORT when the event, which may be null, is set.
PLATFORM_API HRESULT ReconcileTokFiles(const char16_t* result, const char16_t* const* inputs, sys::Waitable* stop);

// Whether there will be verdicts, and from how many mails and tokens. A missing file is a success with zeros.
PLATFORM_API HRESULT FilterableWeightsFile(const char* path, DWORD* filterable, DWORD* spam_mails, DWORD* good_mails,
                                           DWORD* tokens);

// Brings the weights file up to date, under its lock: this installation's shares become what the token files hold, and
// those of others stay. S_FALSE when there was nothing to write. A damaged weights file is made anew. `culprit`, which
// may be null, gets the path of the file that a failure is about.
PLATFORM_API HRESULT MakeWeightsFile(std::u16string_view weights, std::u16string_view spam, std::u16string_view good,
                                     std::u16string* culprit = nullptr);

}  // namespace SpamcoreLW
