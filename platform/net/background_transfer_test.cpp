// Tests of downloads and uploads that run in the background.
#include "platform/net/background_transfer.h"

#include <gmock/gmock.h>

#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/web_server.h"
#include "platform/text/convert.h"

namespace net {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::FilesIn;
using testing_support::LineSocket;
using testing_support::ScriptedWebServer;
using testing_support::WebServer;

// Its methods run on the job's thread while the test waits, so `ended` is set last: after the wait
// the test can read `context` and `description` without a lock. One listener serves several jobs
// in a row, and a later error overwrites what an earlier one left.
struct Listener final : com::Object<IBackgroundCopyCallback> {
  HRESULT JobTransferred(IBackgroundCopyJob*) override {
    ended.Set();
    return S_OK;
  }
  // Keeps what the tests compare, then ends the wait just as a success does; the job's state tells
  // the two apart. The code itself is dropped.
  HRESULT JobError(IBackgroundCopyJob* job, IBackgroundCopyError* error) override {
    HRESULT code;
    error->GetError(&context, &code);
    error->GetErrorDescription(1033, &description);
    return JobTransferred(job);
  }
  HRESULT JobModification(IBackgroundCopyJob*, DWORD) override { return E_UNEXPECTED; }

  sys::Event ended{false};
  BG_ERROR_CONTEXT context = {};
  std::u16string description;
};

class BackgroundTransferTest : public testing::Test {
 protected:
  // Puts a new, suspended job in place of the last one. No notify flags are set, so the tests lean
  // on a new job reporting both success and error. A failed ASSERT leaves this function, not the
  // test that called it.
  void Prepare(const std::string& url, BG_JOB_TYPE type = BG_JOB_TYPE_DOWNLOAD) {
    ASSERT_EQ(manager_->CreateJob(u"a.zip", type, &id_, job_.Out()), S_OK);
    ASSERT_EQ(job_->AddFile(text::FromUtf8(url), text::FromUtf8(local_)), S_OK);
    ASSERT_EQ(job_->SetNotifyInterface(listener_.get()), S_OK);
    const BG_AUTH_CREDENTIALS credentials = {BG_AUTH_TARGET_SERVER, BG_AUTH_SCHEME_BASIC,
                                             text::FromUtf8(WebServer::kUser), text::FromUtf8(WebServer::kPassword)};
    // Credentials are given even where the server asks for none or for another scheme, so that a
    // test can see them held back.
    ASSERT_EQ(job_.As<IBackgroundCopyJob2>()->SetCredentials(&credentials), S_OK);
  }
  BG_JOB_STATE State() {
    BG_JOB_STATE state;
    job_->GetState(&state);
    return state;
  }
  // Waits for either call-back and then asks for the state, which is set before the call. EXPECT
  // stands here because ASSERT cannot be used in a function that returns a value.
  BG_JOB_STATE RunToItsEnd() {
    EXPECT_EQ(job_->Resume(), S_OK);
    sys::WaitFor(listener_->ended);
    return State();
  }

  // Members go in reverse order: the job is released, then the manager ends what still runs, and
  // after that the listener and the folder may go.
  const testing_support::ServerProcess place_;
  const std::string local_ = sys::JoinPath(place_.folder(), "a.zip");
  const com::Ptr<Listener> listener_ = com::Make<Listener>();
  com::Ptr<IBackgroundCopyManager> manager_ = MakeBackgroundCopyManager();
  com::Ptr<IBackgroundCopyJob> job_;
  GUID id_;
};

TEST_F(BackgroundTransferTest, ADownloadAppearsWhenItIsCompleted) {
  const WebServer server(WebServer::WithPassword());
  server.Publish("a.zip", "content");
  Prepare(server.Url("a.zip"));
  com::Ptr<IBackgroundCopyJob> found;
  EXPECT_EQ(manager_->GetJob(id_, found.Out()), S_OK);
  EXPECT_EQ(State(), BG_JOB_STATE_SUSPENDED);
  ASSERT_EQ(RunToItsEnd(), BG_JOB_STATE_TRANSFERRED);
  BG_JOB_PROGRESS progress;
  job_->GetProgress(&progress);
  // "content" has 7 bytes: 7 of 7 have come, and 1 file of 1, though Complete has yet to put it in
  // its place.
  EXPECT_THAT(progress, testing::FieldsAre(7, 7, 1, 1));
  EXPECT_FALSE(sys::FileExists(local_));
  EXPECT_EQ(job_->Complete(), S_OK);
  EXPECT_EQ(State(), BG_JOB_STATE_ACKNOWLEDGED);
  EXPECT_THAT(FilesIn(place_.folder()), testing::ElementsAre("content"));
  EXPECT_EQ(manager_->GetJob(id_, found.Out()), BG_E_NOT_FOUND);
}

TEST_F(BackgroundTransferTest, AnUploadIsAPutOfTheWholeFileAlsoAfterAChallenge) {
  std::string received;
  // The answer follows the 7 bytes of the body, so the first PUT is read whole before its 401, and
  // the second has to begin at the start of the file again. `received` keeps the last request, the
  // one with the Authorization.
  const ScriptedWebServer server([&](const std::string& request, LineSocket& client) {
    client.Write("HTTP/1.1 100 Continue\r\n\r\n");
    received = request + client.Read(7);
    client.Write(request.find("Authorization") == request.npos ? "HTTP/1.1 401 No\r\nWWW-Authenticate: Basic\r\n\r\n"
                                                               : "HTTP/1.1 201 Created\r\n\r\n");
  });
  // There is no a.zip in the folder yet, so this round must fail on the local file.
  Prepare(server.Url("a.zip"), BG_JOB_TYPE_UPLOAD);
  EXPECT_EQ(RunToItsEnd(), BG_JOB_STATE_ERROR);
  EXPECT_EQ(listener_->context, BG_ERROR_CONTEXT_LOCAL_FILE);
  place_.Write("a.zip", "content");
  Prepare(server.Url("a.zip"), BG_JOB_TYPE_UPLOAD);
  EXPECT_EQ(RunToItsEnd(), BG_JOB_STATE_TRANSFERRED);
  EXPECT_THAT(received, AllOf(testing::StartsWith("PUT /a.zip"), testing::EndsWith("content")));
}

TEST_F(BackgroundTransferTest, AnErrorSaysWhatHappenedAndLeavesNothing) {
  // The 401 offers NTLM alone while the job holds Basic credentials, so they stay unsent and the
  // refusal ends the job. The last answer promises 9 bytes and brings 3, which leaves the 6 of the
  // description.
  const struct {
    const char* answer;
    BG_JOB_STATE state;
    const char* description;
  } kCases[] = {
      {"HTTP/1.1 404 No\r\n\r\npage", BG_JOB_STATE_ERROR, "404"},
      {"HTTP/1.1 401 No\r\nWWW-Authenticate: NTLM\r\n\r\n", BG_JOB_STATE_ERROR, "401"},
      {"HTTP/1.1 503 Later\r\n\r\n", BG_JOB_STATE_TRANSIENT_ERROR, "503"},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\ncut", BG_JOB_STATE_TRANSIENT_ERROR, "6 bytes"},
  };
  for (const auto& each : kCases) {
    const ScriptedWebServer server([&](const std::string& request, LineSocket& client) {
      EXPECT_THAT(request, Not(HasSubstr("Authorization")));
      client.Write(each.answer);
    });
    Prepare(server.Url());
    EXPECT_EQ(RunToItsEnd(), each.state);
    EXPECT_EQ(listener_->context, BG_ERROR_CONTEXT_REMOTE_FILE);
    EXPECT_THAT(text::ToUtf8(listener_->description), HasSubstr(each.description));
    EXPECT_EQ(job_->Complete(), BG_E_INVALID_STATE);
  }
  Prepare("http://" + place_.address());
  EXPECT_EQ(RunToItsEnd(), BG_JOB_STATE_TRANSIENT_ERROR);

  const ScriptedWebServer silent(ScriptedWebServer::KeepSilent);
  // A silent server would otherwise be given the default of three minutes.
  manager_ = MakeBackgroundCopyManager(std::chrono::milliseconds(50));
  Prepare(silent.Url());
  EXPECT_EQ(RunToItsEnd(), BG_JOB_STATE_TRANSIENT_ERROR);
  // The last job is neither completed nor cancelled, so its failure alone must have cleared the
  // folder.
  EXPECT_THAT(FilesIn(place_.folder()), IsEmpty());
}

TEST_F(BackgroundTransferTest, AFullDiskIsAnErrorOfTheLocalFile) {
  const WebServer server;
  server.Publish("a.zip", std::string(100'000, 'a'));
  Prepare(server.Url("a.zip"));
  // Made after the 100,000 bytes are published, so that the limit of 50,000 strikes the download.
  const testing_support::FullDisk full(50'000);
  EXPECT_EQ(RunToItsEnd(), BG_JOB_STATE_ERROR);
  EXPECT_EQ(listener_->context, BG_ERROR_CONTEXT_LOCAL_FILE);
  EXPECT_THAT(FilesIn(place_.folder()), IsEmpty());
}

TEST_F(BackgroundTransferTest, ARunningJobEndsWhenItIsCancelledOrItsManagerGoes) {
  sys::Event has_begun(false);
  const ScriptedWebServer server([&](const std::string& request, LineSocket& client) {
    // Without a Content-Length the end of the connection would count as the end of the body.
    // Silence on an open one holds the job in its transfer.
    client.Write("HTTP/1.1 200 OK\r\n\r\nthe beginning");
    has_begun.Set();
    ScriptedWebServer::KeepSilent(request, client);
  });
  // Cancelling comes first, since the second round leaves no manager to make another job.
  for (const bool by_cancel : {true, false}) {
    Prepare(server.Url());
    job_->Resume();
    sys::WaitFor(has_begun);
    by_cancel ? void(job_->Cancel()) : manager_.Reset();
    // Nothing is waited for here, so both ways must have ended the transfer by the time they
    // return. `job_` still holds the job when the manager is gone.
    EXPECT_EQ(State(), BG_JOB_STATE_CANCELLED);
    EXPECT_THAT(FilesIn(place_.folder()), IsEmpty());
  }
}

}  // namespace
}  // namespace net
