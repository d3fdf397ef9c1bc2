// What a disclaimer costs, from file to file, against loading and saving alone. Each figure is the median of its runs.
#include <cstdio>

#include "mime/mimeobj/mail_editing.h"
#include "mime/mimeobj/mimeobj.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/bag_testing.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/testing/repeat.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using testing_support::RepeatUpTo;

// Measure counts on the word "confidential" standing in it just once. It has no apostrophe, since
// SetRules puts it between SQL quotes as it is.
constexpr char kDisclaimer[] =
    "This mail is confidential and meant for its addressee alone.\r\nIf it has reached you by mistake, please tell us "
    "and delete it.";

// `bodies` is the rough size of the text and the HTML together, half for each; `attachment` is the
// size of the file before base64, and 0 leaves it out.
std::string MakeMail(size_t bodies, size_t attachment) {
  const auto part = [](const char* boundary, const char* type, const char* encoding) {
    return text::Format("--%s\r\nContent-Type: %s\r\nContent-Transfer-Encoding: %s\r\n\r\n", boundary, type, encoding);
  };
  // ASCII without an equals sign and shorter than 76 characters even after a paragraph tag, so it
  // is valid quoted-printable as it stands.
  const std::string line = "The figures for the third quarter look better than we had expected.\r\n";
  std::string mail =
      "From: Ann <ann@example.org>\r\nTo: Bob <bob@example.com>\r\nSubject: Figures\r\nMessage-ID: <1@example.org>\r\n"
      "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=\"outer\"\r\n\r\n"
      "--outer\r\nContent-Type: multipart/alternative; boundary=\"inner\"\r\n\r\n" +
      part("inner", "text/plain; charset=utf-8", "quoted-printable") + RepeatUpTo(line, bodies / 2) +
      part("inner", "text/html; charset=utf-8", "quoted-printable") + "<html><body>\r\n" +
      RepeatUpTo("<p>" + line, bodies / 2) + "</body></html>\r\n--inner--\r\n";
  if (attachment) {
    // A base64 line of 76 characters carries 57 bytes and takes 78 with its line break. For
    // 10,000,000 bytes that makes 175,438 lines, or 13,684,164 characters.
    mail += part("outer", "application/pdf; name=\"a.pdf\"", "base64") +
            RepeatUpTo(RepeatUpTo("UXVp", 76) + "\r\n", attachment / 57 * 78);
  }
  return mail + "--outer--\r\n";
}

// Runs the disclaimer module in a test installation, in the place of the engine. The constructor
// opens the databases but makes no context, so SetRules must come before the first Measure with
// stamps.
class Bench {
 public:
  Bench() {
    configuration_->Open(u"Data Source=" + text::FromUtf8(Path("config.mdb")));
    com::Check(ORVELULGetObject(u"ADO", IORVELDB::kId, users_.OutVoid()));
    com::Check(users_->Open(0, (u"DBPATH=" + text::FromUtf8(Path("userlist.mdb"))).c_str()));
    channels_[QLCHAN_CONFIGDB_CONN] = com::Variant(configuration_.get());
    channels_[QLCHAN_USERS_UL] = com::Variant(users_.get());
    com::Check(InitA(installation_.folder().c_str(), &mime_));
    sys::ReplaceFile(Path("note.txt"), kDisclaimer);
  }
  ~Bench() {
    // The context goes first, while the library, the channels and the module it was made with are
    // still there.
    EndContext();
    Uninit(mime_);
  }

  // The sender's rule is the last one.
  void SetRules(int count) {
    // The old context ends before the tables change and the new one is made after, so that it
    // starts from the new rules.
    EndContext();
    configuration_->ExecuteNative(text::Format(
        "DELETE FROM disclaimers; DELETE FROM Disclaimers_Exclusions;"
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d)"
        "  INSERT INTO disclaimers (id, object_id, text_disclaimer, html_disclaimer)"
        "  SELECT i, iif(i = %d, '', i) || 'example.org', '%s', '<p>%s</p>' FROM n;"
        "INSERT INTO Disclaimers_Exclusions (disclaimerid, object) SELECT %d, id || '@example.com' FROM disclaimers;",
        count, count, kDisclaimer, kDisclaimer, count));
    com::Check(module_.Find<decltype(MTAM_InitContext3)>("MTAM_InitContext3")(&context_, channels_, 0, 0));
  }

  // The median, after a look whether each body has got its disclaimer.
  double Measure(const std::string& mail, bool stamps) {
    // Both counts are odd, so the median is a single run: the one at index 150 of 301, or at 5 of
    // 11.
    std::vector<double> times(mail.size() < 100'000 ? 301 : 11);
    std::ofstream(Path("in.eml"), std::ios::binary) << mail;
    for (double& time : times) {
      // Outside the measured time. Opening with kOpenAlways does not cut an existing file short,
      // so the rest of a longer one would stay.
      sys::DeleteFile(Path("out.eml"));
      time = testing_support::Milliseconds([&] { LoadAndSave(stamps); });
    }
    const std::string result = sys::ReadWholeFile(Path("out.eml")).value();
    // The first and last find are the same place if the word occurs once, and both npos if it is
    // missing. Two bodies need two of them.
    if (stamps && result.find("confidential") == result.rfind("confidential"))
      throw std::runtime_error("a body lacks it");
    std::ranges::sort(times);
    return times[times.size() / 2];
  }

 private:
  std::string Path(const char* name) const { return sys::JoinPath(installation_.folder(), name); }

  void EndContext() {
    // There is no context yet when SetRules is called for the first time.
    if (context_) module_.Find<decltype(MTAM_UnInitContext3)>("MTAM_UnInitContext3")(context_, channels_, 0, 0);
  }

  void LoadAndSave(bool stamps) {
    sys::OpenOptions writing;
    writing.write = true;
    writing.disposition = sys::Disposition::kOpenAlways;
    com::Ptr<IStream> input, output;
    com::Check(com::OpenFileStream(Path("in.eml"), {}, &input));
    com::Check(com::OpenFileStream(Path("out.eml"), writing, &output));
    com::Ptr<IMimeMessage> mail;
    com::Check(CreateMimeMessage(mime_, mail.Out()));
    com::Check(mail->Load(input.get()));
    if (stamps) Stamp(mail.get());
    // Takes the input once more beside the output, so that stream has to stay open after Load.
    com::Check(mail.As<IMailEditing>()->SaveChanges(input.get(), output.get()));
  }

  // Makes the three calls for one message in their order, with the mail in the bag before the
  // first of them.
  void Stamp(IMimeMessage* mail) {
    WriteProperty(bag_.get(), ORVEL_MTA_IMimeMessage, com::Variant(mail));
    void* message = nullptr;
    DWORD result = 0;
    com::Check(
        module_.Find<decltype(MTAM_InitMessage3)>("MTAM_InitMessage3")(context_, &message, channels_, 0, bag_.get()));
    com::Check(module_.Find<decltype(MTAM_ProcessMessage3)>("MTAM_ProcessMessage3")(message, &result, channels_, 0,
                                                                                    bag_.get()));
    com::Check(module_.Find<decltype(MTAM_UnInitMessage3)>("MTAM_UnInitMessage3")(message, channels_, 0, bag_.get()));
    // The bag serves all runs, and must not keep the mail of this one.
    bag_->Write(ORVEL_MTA_IMimeMessage, nullptr);
  }

  // Members are destroyed from the last to the first, so the folder outlasts the databases opened
  // in it, and the module stays loaded until the bag and the channels are gone.
  const testing_support::TestInstallation installation_;
  const sys::Module module_ = sys::Module::Load("Disclaimer.dll");
  const com::Ptr<_Connection> configuration_ = ado::NewConnection();
  com::Ptr<IORVELDB> users_;
  com::Variant channels_[kEngineChannelCount];
  // The sender falls under the last rule of SetRules, and the recipient under none of its
  // exclusions.
  const com::Ptr<IPropertyBag> bag_ =
      scanfw_testing::Bag({{ORVEL_MTASMTP_SenderEmailAddress, scanfw_testing::Array({u"1", u"ann@example.org"})},
                           {ORVEL_MTASMTP_RecipientList, scanfw_testing::Receivers({u"bob@example.com"})},
                           {ORVEL_MTASMTP_MC_Recipients, com::Variant(ULONG(kNoLocalRecipients))}});
  DWORD mime_ = 0;
  void* context_ = nullptr;
};

}  // namespace

int main() {
  Bench bench;
  bench.SetRules(10);
  const std::string small = MakeMail(20'000, 0);
  for (const auto& [name, mail] : {std::pair("20 KB", small), {"with 10 MB attached", MakeMail(20'000, 10'000'000)}}) {
    // The same mail without any call to the module is the base for the ratio.
    const double alone = bench.Measure(mail, false), stamped = bench.Measure(mail, true);
    std::printf("%-20s %8.3f ms, %.2f times loading and saving alone (%.3f ms)\n", name, stamped, stamped / alone,
                alone);
  }

  // If the cost grows in step with the size, the ratio is about 10.
  const double one = bench.Measure(MakeMail(1'000'000, 0), true), ten = bench.Measure(MakeMail(10'000'000, 0), true);
  std::printf("%-20s %8.3f ms, %.2f times 1 MB (%.3f ms)\n", "10 MB of body", ten, ten / one, one);

  // Has to be measured before SetRules replaces the 10 rules. A ratio near 1 then means that the
  // number of rules hardly matters.
  const double few = bench.Measure(small, true);
  bench.SetRules(10'000);
  const double many = bench.Measure(small, true);
  std::printf("%-20s %8.3f ms, %.2f times 10 rules (%.3f ms)\n", "10,000 rules", many, many / few, few);
}
