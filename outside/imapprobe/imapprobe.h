// Tries whether an IMAP server can hold the training folders, for the console's test button. A caller derives from the
// class to hear of the steps. The library is `imapprobe`.
#pragma once

#include <string>
#include <string_view>

#include "platform/system/wait.h"

namespace imapprobe {

// In their order. A test that fails has failed in the step of which it has told last.
enum Step : int {
  kResolving = 1,
  kConnecting = 2,
  kStartingTls = 3,  // left out without SSL
  kGreeting = 4,
  kLoggingIn = 5,
  kAskingCapabilities = 6,  // fails for a server without the NAMESPACE command
  kAskingNamespaces = 7,    // fails for a server without a shared namespace
  kListing = 8,
  kLoggingOut = 9,
};

}  // namespace imapprobe

class CImapProbe {
 public:
  virtual ~CImapProbe() = default;

  void SetCookie(void* cookie) { cookie_ = cookie; }
  // The folder whose registrykey.ini leads to the IMAP task's settings: its time-out, and a namespace that is given in
  // place of the server's, with which steps 6 and 7 are left out. Without one it is the installation's.
  void SetProductFolder(std::u16string_view folder) { product_folder_ = folder; }

  // Returns when the test has ended; negative for a failure. The texts are ANSI.
  int StartTest(std::string_view server, std::string_view user, std::string_view password, int port, bool use_ssl);
  // From any thread, also before the start. It holds for all later tests of this object.
  void CancelTest() { cancel_.Set(); }
  // After a failure: what the server or the system has said.
  const std::string& GetLastError() const { return last_error_; }

 protected:
  // On the thread of StartTest. Their results mean nothing.
  virtual int OnStart(void* /*cookie*/) { return 0; }
  virtual int OnStatus(void* /*cookie*/, int /*step*/, const char* /*server*/, const char* /*user*/) { return 0; }
  virtual int OnLastStep(void* /*cookie*/) { return 0; }  // all steps have passed

 private:
  void* cookie_ = nullptr;
  std::u16string product_folder_;
  std::string last_error_;
  sys::Event cancel_{true};
};
