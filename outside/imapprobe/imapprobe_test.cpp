// Tests of the probe of an IMAP server: which step it blames, and how it is cancelled.
#include "outside/imapprobe/imapprobe.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/testing/dovecot.h"
#include "platform/testing/installation.h"
#include "platform/testing/scripted_imap_server.h"

namespace {

using namespace testing_support;
using testing::MatchesRegex;

// The fixture is itself the probe: it overrides the callbacks that tell of the steps and gathers
// them in one string, which a test compares as a whole.
class ImapProbe : public testing::Test, protected CImapProbe, TestInstallation {
 protected:
  // The steps of which it has told, and its error.
  std::string Try(WORD port, bool use_ssl, const char* password = Dovecot::kPassword, const char* host = "127.0.0.1") {
    const int result = StartTest(host, "ann", password, port, use_ssl);
    // A negative result and an error text have to come together; either one alone fails the test.
    EXPECT_EQ(result < 0, !GetLastError().empty());
    return steps_ + GetLastError();
  }

 private:
  // Starts the string anew, so that several tries in one test do not add up.
  int OnStart(void*) override { return steps_ = "<", 0; }
  // Numbers are appended without a gap: "<123" is the start and then steps 1, 2 and 3.
  int OnStatus(void*, int step, const char*, const char*) override { return steps_ += std::to_string(step), 0; }
  int OnLastStep(void*) override { return steps_ += ">", 0; }

  std::string steps_;
};

TEST_F(ImapProbe, FailsInTheStepThatIsToBlame) {
  const Dovecot server({.protocol = DovecotOptions::kImap});
  EXPECT_EQ(Try(993, true, "", ""), "<1no server is named");
  EXPECT_EQ(Try(ReservedPort().number(), true), "<12Connection refused");
  EXPECT_THAT(Try(server.tls_port(), true), MatchesRegex("<123the certificate is refused.*"));
  // Until now the certificate itself was refused. Only from here on can a wrong host name be what
  // fails in step 3.
  server.Trust();
  EXPECT_THAT(Try(server.tls_port(), true, Dovecot::kPassword, "localhost"), MatchesRegex("<123.*mismatch"));
  EXPECT_EQ(Try(server.tls_port(), true), "<123456789>");
  // Without SSL step 3 is left out, and the others keep their numbers.
  EXPECT_EQ(Try(server.port(), false), "<12456789>");
  EXPECT_THAT(Try(server.tls_port(), true, "wrong"), MatchesRegex("<12345NO .*Authentication failed."));
}

TEST_F(ImapProbe, WantsASharedNamespace) {
  EXPECT_EQ(Try(Dovecot({.protocol = DovecotOptions::kImap, .has_shared_namespace = false}).port(), false),
            "<124567the server has no shared namespace");
  EXPECT_THAT(Try(ScriptedImapServer({{"CAPABILITY", "TAG OK\r\n"}}).port(), false, "secret"),
              MatchesRegex("<12456the .*NAMESPACE.*"));
}

TEST_F(ImapProbe, IsCancelledWhileTheServerIsSilent) {
  const ScriptedImapServer server({{"LOGIN", ""}});
  // Waits for the server's first command, so that the cancellation meets a probe that is already
  // connected. Declared after the server, the thread is joined before the server goes.
  const std::jthread canceller([&] {
    while (server.Commands().empty()) usleep(1000);
    CancelTest();
  });
  EXPECT_EQ(Try(server.port(), false, "secret"), "<1245stopped");
}

}  // namespace
