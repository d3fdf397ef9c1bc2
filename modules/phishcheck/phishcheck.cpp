// Anti-phishing: a content module that takes mail for spam when one of its links is a known or likely phishing address.
#include "modules/links/link_text.h"
#include "modules/phishcheck/blocklist_loader.h"
#include "modules/phishcheck/link_check.h"
#include "mta/mail_parts.h"

namespace phishcheck {
namespace {

constexpr DWORD kReasonPhishing = 100001;

class Context final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;

  bool RefreshConfig() override {
    settings_.Load(*this);
    loader_.QueueLoad(settings_.blocklist_path);
    return true;
  }

  bool ProcessMessage(IPropertyBag*, VARIANT*, framework::ModuleVerdict* verdict) override {
    if (!settings_.is_enabled || (!settings_.checks_keywords && !settings_.checks_blocklist)) {
      LogInfo(*this, u"Phishcheck is not enabled ...");
      return false;
    }
    const com::Ptr<IMimeEntity> mail = message().MimeMessage();
    const std::u16string from = mail ? FirstHeader(mail.get(), "From").value_or(u"") : u"";
    LogInfo(*this, u"MIME Sender: %s", from);
    LinkCheck check(*this, settings_, from, CurrentStore());
    Hit hit = ScanEntity(message().text_body(), u"TEXT", check);
    if (hit == Hit::kNone) hit = ScanEntity(message().html_body(), u"HTML", check);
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

  Hit ScanEntity(const com::Ptr<IMimeEntity>& part, const char16_t* kind, LinkCheck& check) const {
    if (!part) return Hit::kNone;
    LogInfo(*this, u"Scanning %s body part", kind);
    Hit hit = Hit::kNone;
    links::ScanText(*this, part.get(), [&](std::u16string_view text) { hit = check.CheckText(text); });
    return hit;
  }

  Settings settings_;
  BlocklistLoader loader_{*this};
};

}  // namespace
}  // namespace phishcheck

const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "ase_phishcheck",
    .display_name = u"Anti-Phishing Module",
    .module_id = u"phishcheck",
    .plugin_id = 10,
    .record = {.reason_id = VT_INT, .reason_details = VT_EMPTY},
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<phishcheck::Context>(module);
}
