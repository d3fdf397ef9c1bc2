// The Bayesian filter as a content module: it has a mail's token text judged by what spamcore was taught.
#include "modules/bayesmod/spam_filter_set.h"
#include "modules/framework/exception.h"
#include "modules/framework/findings.h"
#include "modules/tokengen/tokengen.h"
#include "outside/spamcore/mail_text.h"
#include "platform/text/convert.h"

namespace bayesmod {
namespace {

// ProcessMessage puts this into the verdict on spam, and the module test reads it back from the
// mail as QLS_ACTIONS_PROP_DATALOG_REASON_ID.
constexpr DWORD kReasonId = 40001;

// What a set makes of a token text.
struct EarlyVerdict final : framework::Findings {
  // Holding a share keeps the set alive as long as the findings. IsSpam compares addresses, and a
  // newer set can't take the address of one that still lives.
  std::shared_ptr<const Spamcore::CSpamFilter> set;
  // The very text that was judged, so that IsSpam can tell whether it is asked about the same
  // mail.
  std::string text;
  LONG verdict = 0;
};

// In millionths; see Spamcore::Judge. A good mail can bring along price lists, statistics and documentation.
constexpr LONG kSurerIfApart = 160'000;

// The texts that stand apart are judged each by itself, so that none excuse another.
HRESULT Filter(const Spamcore::CSpamFilter& set, std::string_view text, LONG* verdict) {
  // Without a separator, find gives npos, which min turns into the length, so that the whole text
  // is one part.
  size_t end = std::min(text.find(Spamcore::kApart), text.size());
  HRESULT result = set.Filter(text.data(), ULONG(end), verdict);
  while (SUCCEEDED(result) && end < text.size()) {
    // Drops the part just judged together with its separator. With | for kApart, "a|b" is judged
    // as "a" and then, from what is left, as "b"; there end equals the size and the loop stops.
    text.remove_prefix(end + 1);
    end = std::min(text.find(Spamcore::kApart), text.size());
    LONG apart = 0;
    // A part that stands apart makes the mail spam only below -160,000: -200,000 becomes -40,000,
    // which is spam, but -100,000 becomes 60,000. As the lowest verdict is kept, a good part can't
    // outweigh a bad one.
    result = set.Filter(text.data(), ULONG(end), &apart);
    *verdict = std::min(*verdict, apart + kSurerIfApart);
  }
  // The first failure ends the loop and is returned, and the verdict then covers only some of the
  // parts. Callers must look at the result first.
  return result;
}

// LoadConfig hands the settings to the set of filters. JudgeEarly may then judge a mail ahead of
// time and leave its verdict in the bag, and Scan uses that if it still fits or else judges
// afresh.
class CBayesianFilter {
 public:
  explicit CBayesianFilter(framework::CModuleContext& context);
  ~CBayesianFilter();

  HRESULT LoadConfig();
  bool is_on() const { return is_on_; }
  void JudgeEarly(IPropertyBag* bag);  // on any thread
  HRESULT Scan(IPropertyBag* bag, bool* is_spam);

 private:
  Settings ReadSettings() const;
  HRESULT Judge(const com::Variant& mail, IPropertyBag* bag, bool* is_spam);
  HRESULT Generate(const com::Variant& mail, IPropertyBag* bag, std::string* text);
  bool IsSpam(const std::string& text, const EarlyVerdict* early) const;

  framework::CModuleContext& context_;
  CSpamFilterSet sets_;
  CTokengen tokengen_;
  // Stays false until settings have been read. When reading them fails later, the former value
  // remains.
  bool is_on_ = false;
};

CBayesianFilter::CBayesianFilter(framework::CModuleContext& context) : context_(context), sets_(context) {
  if (FAILED(tokengen_.Init())) {
    LogError(context_, u"Failed to initialize token generator");
  } else {
    LogInfo(context_, u"Token generator initialized successfully");
  }
}

CBayesianFilter::~CBayesianFilter() {
  LogInfo(context_, u"Deleting token generator");
  tokengen_.UnInit();
}

// A COM error is logged and returned as its code, so that RefreshConfig can tell a failure of the
// database from others.
HRESULT CBayesianFilter::LoadConfig() {
  LogInfo(context_, u">> Load Config");
  try {
    // Everything is read before anything is changed, so a failed query leaves the running
    // configuration as it was.
    const Settings settings = ReadSettings();
    is_on_ = settings.is_on;
    // Also done when the filter is off, since the weights file is made even then.
    sets_.Configure(settings);
    if (is_on_) LogInfo(context_, u"Queued token reload");
  } catch (const _com_error& error) {
    LogError(context_, u"COM exception while retrieving bayesmod configuration: %s [%#X]", error.ErrorMessage(),
             error.Error());
    LogError(context_, u"<< Load Config [%#X]", error.Error());
    return error.Error();
  }
  LogInfo(context_, u"<< Load Config");
  return S_OK;
}

Settings CBayesianFilter::ReadSettings() const {
  const com::Ptr<_Recordset> row = context_.db_config().Query(u"SELECT * FROM %s", u"antispam2_spamfilter");
  // A null column counts as 0, so a null in "enable" means off.
  const auto number = [&](const char16_t* column) {
    const com::Variant value = row->Field(column).Value();
    return value.vt == VT_NULL ? 0 : value.As(VT_I4).lVal;
  };
  // Any number but 0 switches the filter on, so -1 does as well as 1.
  const LONG enable = number(u"enable"), interval = number(u"merge_interval");
  LogInfo(context_, u"bayesmod %s [%d]", enable != 0 ? u"Enabled" : u"Disabled", enable);
  if (enable != 0) LogInfo(context_, u"Merge Interval [%dms]", interval);
  // A negative interval is raised to 0 before the cast, as -1 would otherwise become 4,294,967,295
  // ms.
  return {.is_on = enable != 0,
          .makes_weights = number(u"autogen") == 1,
          .merge_interval = DWORD(std::max(interval, 0)),
          .weights_file = row->Field(u"weights_file").Text(),
          .ham_file = row->Field(u"ham_tok_file").Text(),
          .spam_file = row->Field(u"spam_tok_file").Text()};
}

// Judges the mail itself but not one embedded in it. A failure is thrown before anything is kept,
// and Scan then finds no early verdict.
void CBayesianFilter::JudgeEarly(IPropertyBag* bag) {
  // Its own share, because Scan may switch to another set while this thread is still judging.
  auto set = sets_.ShareWorking();
  if (set->Empty()) return;
  const auto early = com::Make<EarlyVerdict>();
  early->set = std::move(set);
  com::Variant mail;
  com::Check(bag->Read(ORVEL_MTA_IMimeMessage, &mail, nullptr));
  com::Check(Generate(mail, bag, &early->text));
  com::Check(Filter(*early->set, early->text, &early->verdict));
  // Comes last, so that findings in the bag hold a finished verdict.
  framework::KeepFindings(bag, early);
}

HRESULT CBayesianFilter::Scan(IPropertyBag* bag, bool* is_spam) {
  // Must come before the count, so that the count and the verdict are those of the same set.
  sets_.SwitchIfPending();
  const DWORD count = sets_.working().TokenCount(nullptr, nullptr);
  LogInfo(context_, u"Spamcore token count: %d", count);
  // With nothing learnt the mail passes: is_spam keeps the caller's false, and the result is a
  // success.
  if (count == 0) {
    LogWarning(context_, u"Token count is 0 - skipping processing");
    return S_OK;
  }
  LogInfo(context_, u"Calling tokengen to extract tokens");
  // A report can say more than the mail that it returns, so both are judged.
  com::Variant mail;
  // Most mail embeds no other, so a failed read is no error here, unlike that of the mail itself
  // below.
  if (SUCCEEDED(bag->Read(ORVEL_MTA_EmbeddedMimeMessage, &mail, nullptr))) {
    LogInfo(context_, u"Embedded message detected");
    const HRESULT result = Judge(mail, bag, is_spam);
    if (FAILED(result) || *is_spam) return result;
  }
  if (const HRESULT result = bag->Read(ORVEL_MTA_IMimeMessage, &mail, nullptr); FAILED(result)) {
    LogError(context_, u"Unable to extract a message source");
    return result;
  }
  return Judge(mail, bag, is_spam);
}

// An empty text leaves is_spam untouched. A text that came in spite of a failed result is still
// judged, and that result is returned as well.
HRESULT CBayesianFilter::Judge(const com::Variant& mail, IPropertyBag* bag, bool* is_spam) {
  std::string text;
  const HRESULT result = Generate(mail, bag, &text);
  if (text.empty())
    LogWarning(context_, FAILED(result) ? u"Token generation failed" : u"Invalid tokens returned");
  else
    *is_spam = IsSpam(text, framework::FindingsIn<EarlyVerdict>(bag));
  return result;
}

HRESULT CBayesianFilter::Generate(const com::Variant& mail, IPropertyBag* bag, std::string* text) {
  char* tokens = nullptr;
  ULONG length = 0;
  const HRESULT result = tokengen_.Generate(mail.Object<IUnknown>().get(), &tokens, &length, StreamOption::kMimeMessage,
                                            true, Worksheet::In(bag).get());
  *text = text::View(tokens);
  tokengen_.FreeBuffer(tokens, length);
  return result;
}

bool CBayesianFilter::IsSpam(const std::string& text, const EarlyVerdict* early) const {
  LONG verdict = E_FAIL;
  // The early verdict holds only for the same set and the same text. The set may have been
  // switched since, and an embedded mail has a text of its own.
  if (early && early->set.get() == &sets_.working() && early->text == text) {
    verdict = early->verdict;
  } else if (const HRESULT result = Filter(sets_.working(), text, &verdict); FAILED(result)) {
    LogError(context_, u"ERROR: Filtering message failed! Throwing Exception");
    throw framework::HResultException(u"Filtering message failed", result, u"CBayesianFilter::Scan");
  }
  LogInfo(context_, u"Bayesian Scan completed [%s]", verdict < 0 ? u"SPAM" : u"HAM");
  // A verdict of exactly 0 is good mail.
  return verdict < 0;
}

class Context final : public framework::CModuleContext, public framework::LooksAhead {
 public:
  using CModuleContext::CModuleContext;

  // The other overrides use filter_ without a check, so this has to run before them.
  void CustomInit(VARIANT*) override {
    LogInfo(*this, u"Initializing Bayesian Filter...");
    filter_.emplace(*this);
  }
  // Failures that don't come from the database have been logged by LoadConfig and count as a
  // finished refresh.
  bool RefreshConfig() override { return !framework::IsDatabaseFailure(filter_->LoadConfig()); }

  void LookAhead(IPropertyBag* bag) override { filter_->JudgeEarly(bag); }

  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override {
    if (!filter_->is_on()) {
      LogInfo(*this, u"Bayesian scanning disabled.  Returning");
      return false;
    }
    bool is_spam = false;
    const HRESULT result = filter_->Scan(bag, &is_spam);
    // A failure is logged but doesn't stop the mail: what counts is is_spam, which stays false
    // unless a text was judged as spam.
    if (FAILED(result)) LogError(*this, u"Bayesian scan failed [%#X]", result);
    if (is_spam) *verdict = {ReportString(u"m_bayesmod", u"ids_spamreport", u""), kReasonId};
    return is_spam;
  }

 private:
  std::optional<CBayesianFilter> filter_;
};

}  // namespace
}  // namespace bayesmod

// The module test finds the log by its log_name, and expects plugin_id on the mail as a VT_I4 of
// 4.
const framework::ModuleForm framework::kModule = {
    .log_name = "ase_bayesian",
    .display_name = u"Bayesian",
    .module_id = u"bayesmod",
    .plugin_id = 4,
    .takes_trials = true,
    .record = {.plugin_id = VT_I4, .reason_details = VT_EMPTY},
};

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<bayesmod::Context>(module);
}
