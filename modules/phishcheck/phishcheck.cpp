// Anti-phishing: a content module that takes mail for spam when one of its links is a known or likely phishing address.
#include "modules/framework/findings.h"
#include "modules/links/link_text.h"
#include "modules/links/links.h"
#include "modules/phishcheck/blocklist_loader.h"
#include "modules/phishcheck/link_check.h"
#include "mta/mail_parts.h"

namespace phishcheck {
namespace {

constexpr DWORD kReasonPhishing = 100001;

using Urls = std::vector<std::u16string>;

struct EarlyLinks final : framework::Findings {
  std::vector<Urls> in_texts, in_pages;  // of each body
};

class Context final : public framework::CModuleContext, public framework::LooksAhead {
 public:
  using CModuleContext::CModuleContext;

  bool RefreshConfig() override {
    settings_.Load(*this);
    is_on_ = settings_.is_enabled && (settings_.checks_keywords || settings_.checks_blocklist);
    loader_.QueueLoad(settings_.blocklist_path);
    return true;
  }

  void LookAhead(IPropertyBag* bag) override {
    if (!is_on_) return;
    framework::CMessageWrapper bodies = framework::MessageIn(bag);
    const auto early = com::Make<EarlyLinks>();
    for (const std::u16string& text : links::TextsOf(bodies.texts(), bag))
      early->in_texts.push_back(links::ExtractUrls(text));
    for (const std::u16string& text : links::TextsOf(bodies.pages(), bag))
      early->in_pages.push_back(links::ExtractUrls(text));
    framework::KeepFindings(bag, early);
  }

  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override {
    if (!is_on_) {
      LogInfo(*this, u"Phishcheck is not enabled ...");
      return false;
    }
    const com::Ptr<IMimeEntity> mail = message().MimeMessage();
    const std::u16string from = mail ? FirstHeader(mail.get(), "From").value_or(u"") : u"";
    LogInfo(*this, u"MIME Sender: %s", from);
    LinkCheck check(*this, settings_, from, CurrentStore());
    const auto* early = framework::FindingsIn<EarlyLinks>(bag);
    // The log has lines about each text, so it is read once more for them.
    if (module().logger().is_enabled()) early = nullptr;
    Hit hit = early ? CheckEach(early->in_texts, check) : ScanParts(message().texts(), u"TEXT", check);
    if (hit == Hit::kNone)
      hit = early ? CheckEach(early->in_pages, check) : ScanParts(message().pages(), u"HTML", check);
    if (hit == Hit::kNone) return false;

    const auto detected = [&](Hit kind) { return hit == kind ? u"detected" : u"not detected"; };
    LogInfo(*this, u"Spam detection result: [AP Keywords: %s] [AP Blocklist: %s]", detected(Hit::kKeyword),
            detected(Hit::kBlocklist));
    module().LoadReportString(&verdict->block_report, u"m_phishcheck", u"ids_checkphishcheck");
    verdict->reason_id = kReasonPhishing;
    return true;
  }

 private:
  const orvelBerkelyDB::orvelBDB* CurrentStore() {
    const orvelBerkelyDB::orvelBDB* const store = loader_.TakeStore().get();
    if (store) {
      LogInfo(*this, u"[0x%x] _revision [%.510S]\n", static_cast<const void*>(store),
              store->Get(orvelBerkelyDB::kRevisionKey));
    } else {
      LogWarning(*this, u"Blocklist database was not loaded yet ");
    }
    return store;
  }

  static Hit CheckEach(const std::vector<Urls>& bodies, LinkCheck& check) {
    Hit hit = Hit::kNone;
    for (size_t i = 0; i < bodies.size() && hit == Hit::kNone; ++i) hit = check.CheckUrls(bodies[i]);
    return hit;
  }

  Hit ScanParts(const framework::CMessageWrapper::Parts& parts, const char16_t* kind, LinkCheck& check) const {
    if (!parts.empty()) LogInfo(*this, u"Scanning %s body part", kind);
    Hit hit = Hit::kNone;
    links::ScanTexts(*this, parts, message().bag(), [&](std::u16string_view text) {
      hit = check.CheckUrls(links::ExtractUrls(text));
      return hit == Hit::kNone;
    });
    return hit;
  }

  Settings settings_;
  std::atomic<bool> is_on_ = false;
  BlocklistLoader loader_{*this};
};

}  // namespace
}  // namespace phishcheck

const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "ase_phishcheck",
    .display_name = u"Anti-Phishing Module",
    .module_id = u"phishcheck",
    .plugin_id = 10,
    .takes_trials = true,
    .record = {.reason_id = VT_INT, .reason_details = VT_EMPTY},
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<phishcheck::Context>(module);
}
