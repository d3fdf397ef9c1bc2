// A content module that does everything in another way than header checking, as far as modules may. Its settings stand
// in a database of its own; mail whose subject begins with the word there is spam. Other subjects ask for trouble.
#include "modules/framework/exception.h"
#include "modules/framework/module_context.h"
#include "mta/module.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace other_module {
namespace {

using namespace framework;

// CustomInit has to come first, as it opens the database that RefreshConfig reads is_on_ and word_
// from. ProcessMessage judges subjects by these two, and sets is_torn_ for WriteVerdict, which
// then breaks off halfway.
class Context final : public CModuleContext {
 public:
  using CModuleContext::CModuleContext;

  void CustomInit(VARIANT*) override {
    LogInfo(*this, u"Initializing word ...");
    const auto connection = ado::NewConnection();
    const std::string file = sys::JoinPath(CModuleObject::GetModuleFolder(), "other_module.mdb");
    connection->Open(u"Data Source=" + text::FromUtf8(file));
    // SQLite then fails at once on a locked database instead of waiting.
    connection->Execute(u"PRAGMA busy_timeout = 0");
    own_config_.emplace(module().logger(), connection);
  }

  bool RefreshConfig() override {
    is_on_ = own_config_->IsModuleEnabled(u"is_on", u"settings");
    word_ = own_config_->Query(u"SELECT %s FROM %s", u"word", u"settings")->Field(u"word").Text();
    return true;
  }

  // The mail only, and never one without an id.
  void BindMessage(IPropertyBag* bag) override {
    com::Variant id, mail;
    const HRESULT read = bag->Read(ORVEL_MTAMSGPROPS_MESSAGE_ID, &id, nullptr);
    // The empty text decides, not the result of Read, so an id that is present but empty is
    // refused too. The result only goes along in the exception.
    if (id.Text().empty()) throw HResultException(u"Failed to retrieve MessageID", read, u"MTAM_InitMessage3");
    com::Check(bag->Read(ORVEL_MTA_IMimeMessage, &mail, nullptr));
    message().SetMimeMessage(mail.Object<IUnknown>().get());
  }

  bool ProcessMessage(IPropertyBag*, VARIANT*, ModuleVerdict*) override {
    const std::u16string* const subject = message().Subject();
    if (!subject) return false;
    // From here each of five subjects throws something else: two COM errors, a standard exception,
    // the framework's own and an int, which a handler for std::exception does not catch.
    if (*subject == u"com") throw _com_error(E_ACCESSDENIED);
    if (*subject == u"unreadable") throw _com_error(kUnreadableMail);
    if (*subject == u"standard") throw std::runtime_error("standard");
    if (*subject == u"own") throw Exception(u"own", u"Context::ProcessMessage", 7);
    if (*subject == u"unknown") throw 1;
    // Such a mail is a hit even with the module off, and it does not need the word.
    is_torn_ = *subject == u"torn";
    // With "cheap" as the word, "cheap watches" is a hit and "Cheap watches" is not, as the
    // comparison minds case. An empty word would fit every subject.
    return is_torn_ || (is_on_ && subject->starts_with(word_));
  }

  DWORD WriteVerdict(IPropertyBag* bag, const ModuleVerdict&) override {
    std::u16string report;
    module().LoadReportString(&report, u"m_other_module", u"ids_word", word_);
    Write(bag, QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(kModule.module_id));
    // Leaves the bag with the module's name but without the report and the numbers.
    if (is_torn_) throw std::runtime_error("torn");
    Write(bag, QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(report));
    Write(bag, QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, Number(VT_I4, kModule.plugin_id));
    Write(bag, QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE, Number(VT_I4, 8));
    return kModuleAct;
  }

  void ResetMessage() override { LogInfo(*this, u"Forgetting the message"); }

 private:
  // Empty until CustomInit has a connection for it.
  std::optional<OrvelQlDbConfig> own_config_;
  bool is_on_ = false;
  std::u16string word_;
  bool is_torn_ = false;
};

}  // namespace
}  // namespace other_module

namespace framework {

const ModuleForm kModule = WithDashes({
    .log_name = "other_module",
    .display_name = u"Other Module",
    .module_id = u"spf",
    .plugin_id = 8,
    .mark = {.for_hits_only = true},
    .database = u"Initializing config db configuration ...",
    .message_id = u">> Message Initialization",
    .refreshed = u"Refresh Context required",
    .not_refreshed = u"",
});

// Context lies in an unnamed namespace, so other files get it through this function, as a
// CModuleContext.
std::unique_ptr<CModuleContext> NewModuleContext(CModuleObject& module) {
  return std::make_unique<other_module::Context>(module);
}

}  // namespace framework
