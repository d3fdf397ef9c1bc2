// URL block lists: a content module that takes mail for spam when a list names a domain that one of its links leads to.
#include "modules/dnsfailsafe/dns_fail_safe.h"
#include "modules/framework/findings.h"
#include "modules/links/link_text.h"
#include "modules/links/links.h"
#include "modules/surbl/lookup_engine.h"

namespace surbl {
namespace {

constexpr DWORD kReasonListed = 80001;

// The search of one mail, most of whose time is spent on waiting.
class Scan final : public framework::Questions {
 public:
  // The message takes a copy of the settings, so a refresh during the scan changes neither the
  // lists it asks nor its server.
  Scan(const framework::CModuleContext& context, lookup_engine& engine, const Settings& settings)
      : context_(context), engine_(engine), mail_(context.message()), message_{settings} {}

  // The returned mail in a delivery report comes first. A listing there, or a failure, is final;
  // the mail's own texts are scanned only after kNotListed. finding_ is set at the very end, so
  // until then finding() is empty.
  void Ask() override {
    Finding finding = ScanReturnedMessage();
    if (finding.status == Status::kNotListed) finding = ScanBodies(mail_, u"message body");
    finding_ = finding;
  }
  void Hurry() override { engine_.Hurry(&message_); }
  const std::optional<Finding>& finding() const { return finding_; }
  // Load makes a new cache exactly when the lists or the server change, so the same pointer means
  // that the same ones were asked.
  bool HasAskedFor(const Settings& settings) const { return message_.settings.known == settings.known; }

 private:
  Finding ScanReturnedMessage() {
    if (!mail_.MimeMessage() || !mail_.IsDeliveryStatusReport()) return {};
    LogInfo(context_, u"Non-Delivery Receipt detected");
    const com::Ptr<IMimeEntity> mail = mail_.EmbeddedMessage();
    if (!mail) {
      LogWarning(context_, u"No Embedded message was detected");
      return {};
    }
    framework::CMessageWrapper returned;
    returned.SetMimeMessage(mail.get());
    return ScanBodies(returned, u"NDR's embedded message");
  }

  Finding ScanBodies(framework::CMessageWrapper& mail, const char16_t* name) {
    Finding finding;
    const auto scan = [&](const framework::CMessageWrapper::Parts& parts, links::TextKind kind) {
      // The HTML is skipped when the plain text has led to a listing or to a failure.
      if (parts.empty() || finding.status != Status::kNotListed) return;
      LogInfo(context_, u"Working on %s (%s) ...", name, kind == links::TextKind::kHtml ? u"HTML" : u"TEXT");
      std::set<std::u16string> hosts;
      links::ScanTexts(context_, parts, mail_.bag(), [&](std::u16string_view text) {
        LogInfo(context_, u"Extracting URLs from text ...");
        links::ExtractUrlHosts(text, kind, &hosts);
        return true;
      });
      // Both texts, and those of a returned mail, share message_ and with it the time and the
      // names already asked: a.com in the plain text and in the HTML costs one question per list.
      finding = engine_.CheckHosts(hosts, &message_);
    };
    scan(mail.texts(), links::TextKind::kPlain);
    scan(mail.pages(), links::TextKind::kHtml);
    return finding;
  }

  const framework::CModuleContext& context_;
  lookup_engine& engine_;
  framework::CMessageWrapper mail_;
  lookup_engine::Message message_;
  std::optional<Finding> finding_;
};

class Context final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;

  bool RefreshConfig() override {
    LogInfo(*this, u">> Config loading");
    // Failures counted so far belong to other lists or another server and must not count against
    // the new ones.
    if (settings_.Load(*this)) fail_safe_.Forget();
    fail_safe_.LoadDNSFailSafeOptions();
    LogInfo(*this, u"<< Config loading");
    return true;
  }

  // Does its work in two calls. The first leaves a Scan in the bag and returns false; a later one
  // finds the scan with its finding and makes the verdict of it.
  bool ProcessMessage(IPropertyBag* bag, VARIANT* channels, framework::ModuleVerdict* verdict) override {
    if (!settings_.is_enabled) return false;
    const auto* const scan = framework::FindingsIn<Scan>(bag);
    // While the fail-safe allows no scan, none is left, and the mail passes without a verdict from
    // here.
    if (!scan && fail_safe_.AllowsScan()) {
      framework::LeaveQuestions(bag, com::Make<Scan>(*this, engine_, settings_));
    }
    // Covers the call that has just left its scan as well as a scan that has not finished.
    if (!scan || !scan->finding()) return false;

    const Finding& finding = *scan->finding();
    // A change may have been made because the lists, or the server, did not answer.
    if (scan->HasAskedFor(settings_)) fail_safe_.CountScan(finding.status == Status::kFailed, bag, channels);
    if (finding.status != Status::kListed) return false;
    std::u16string report;
    module().LoadReportString(&report, u"m_surbl", u"ids_checksurbl");
    *verdict = {report + u" \"" + finding.zone + u"\"", kReasonListed};
    return true;
  }

 private:
  Settings settings_;
  dnsfailsafe::ScanFailSafe fail_safe_{*this};
  // The last member, and so the first to be destroyed: it waits for its look-ups, which still log
  // through this context.
  lookup_engine engine_{*this};
};

}  // namespace
}  // namespace surbl

// The reason is written as a VT_INT, whose number is 22, so a listing is marked as
// reason=22:80001, next to the plugin_id in plugin=22:8.
const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "ase_surbl",
    .display_name = u"Spam URI Realtime Blocklist",
    .module_id = u"surbl",
    .plugin_id = 8,
    .takes_trials = true,
    .record = {.reason_id = VT_INT, .reason_details = VT_EMPTY},
    .informing = u"Informing ASE of spam [%d]...",
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<surbl::Context>(module);
}
