// The page that tells whether the mail server's events reach the filters, and binds them anew.
#include "console/common/run_program.h"
#include "console/common/services.h"
#include "console/framework/config_page.h"
#include "console/framework/page_conditions.h"
#include "platform/system/error.h"
#include "platform/system/ini_file.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/list.h"
#include "platform/ui/loop.h"
#include "setup/sink_bindings.h"

namespace console {
namespace {

constexpr LogTexts kLogTexts = {.load_failed = u"Error LoadVServerSettings (0x%X)",
                                .save_failed = u"Error SaveVServerSettings (0x%X)"};
enum { kRestartQuestion = 317, kMailServer = 23210, kNotBound = 23211, kExitCode = 23212 };

// The reason of a failure; else empty.
std::u16string RunSinkBinder(const std::string& option) {
  const std::string program = sys::JoinPath(sys::ProgramFolder(), setup::kBinderProgram);
  const std::u16string command = text::FromUtf8(program + " " + option);
  ProgramEnd end = {};
  // This catches a failure to start the program. One that started and went wrong is told by its
  // exit code below, so both kinds end as a reason for the caller.
  if (const auto failure = FailureOf([&] { ui::Loop::Await([&] { end = RunProgram({program, option}); }); })) {
    g_consoleSettings.Log(kError, u"Failed to launch %s", command);
    return failure->reason;
  }
  g_consoleSettings.Log(end.exit_code == 0 ? kInfo : kError, u"Exit code from %s = %ld", command, end.exit_code);
  if (end.exit_code == 0) return {};
  const std::string_view output = text::Trim(end.output);
  // What the program printed says more than a number, so the exit code is shown only if there was
  // no output besides blanks.
  return output.empty() ? ui::Text(kExitCode, end.exit_code) : text::FromUtf8(output);
}

// Every step runs, whatever became of the others. The result has a line for each reason of a failure, after the steps
// that had it.
std::u16string ApplyBinding(int instance) {
  // Steps are gathered by reason, so that one cause is told once. If Ra and Rb both fail with
  // "denied", the entry is " Ra Rb", and the line becomes "Ra Rb: denied". Being a map, it sorts
  // the lines by reason and not by the order of the steps.
  std::map<std::u16string, std::u16string> failed_steps;
  const auto run_all = [&](const std::string& letter) {
    for (const char* name : setup::kSinkNames) {
      const std::u16string reason = RunSinkBinder(letter + name);
      if (!reason.empty()) failed_steps[reason] += u' ' + text::FromUtf8(letter + name);
    }
  };
  // All R steps run while the file still has the former instance, and the A steps below run only
  // after the new one has been written. Changing this order would let the A steps run with the old
  // number in the file.
  run_all("R");
  for (const char* name : setup::kSinkNames) {
    if (!sys::WriteIniValue(setup::BinderFile(), name, setup::kInstanceKey, std::to_string(instance)))
      failed_steps[sys::ErrorText(sys::LastError())] = u' ' + text::FromUtf8(setup::BinderFile());
  }
  run_all("A");

  std::u16string failures;
  // substr(1) drops the blank in front of the first step. Each line starts with a line break
  // because the text is appended to a message. An empty result means that every step succeeded.
  for (const auto& [reason, steps] : failed_steps) failures += u'\n' + steps.substr(1) + u": " + reason;
  return failures;
}

class CPageVServers final : public ConfigPage {
 public:
  CPageVServers() : ConfigPage(10042, kLogTexts) {
    // The tick is bound to no column. BeforeSave carries it out through the binder program, and
    // the handler below reports the change itself.
    NotStored({kList});
    // A tick cannot be taken away.
    On(ui::Event::kTickClicked, {kList}, [this] { servers_.ticked(0) ? Changed() : servers_.SetTicked(0, true); });
  }

 private:
  enum { kList = 1070, kUnscanned = 1071 };
  static constexpr int kNoInstance = -1;

  void Load() override {
    // The inbound sink's instance stands for both. A different one for the outbound sink is logged
    // but does not stop the page from loading.
    const int instance = setup::InstanceOf("inboundsink");
    if (instance != setup::InstanceOf("outsink")) g_consoleSettings.Log(kError, u"JDB file, in,out instance mismatch!");
    // The list has exactly this one row, which is why index 0 is used throughout. If the registry
    // has no value, the name is built with an empty text.
    servers_.AddAll({ui::Text(kMailServer, g_consoleSettings.ReadRegString(u"Smtp", u"Listen").value_or(u""))});
    // ShowWhetherBound must stay on the left of &&: it also shows or hides kUnscanned, which would
    // be skipped if the instance were compared first and differed.
    servers_.SetTicked(0, ShowWhetherBound() && instance == setup::kOnlyInstance);
  }

  bool ShowWhetherBound() {
    const bool is_bound = setup::AreSinksBound(g_consoleSettings.m_productKey);
    Item(kUnscanned).Show(!is_bound);
    return is_bound;
  }

  bool BeforeSave() override {
    const std::u16string failures = ApplyBinding(servers_.ticked(0) ? setup::kOnlyInstance : kNoInstance);
    // The state is looked up again even after a failure, since some steps may have worked and the
    // label should match what is there now.
    ShowWhetherBound();
    if (failures.empty()) return true;
    g_consoleSettings.Log(kError, kLogTexts.save_failed, E_FAIL);
    ui::ShowError(kNotBound, failures);
    // The save ends here, so AfterSave does not offer a restart for a binding that failed.
    return false;
  }

  void AfterSave() override { OfferRestart(kRestartQuestion); }

  ui::List<std::u16string> servers_{
      *this,
      kList,
      {.text = [](const std::u16string& name, int) { return name; }, .rules = {.sorting = ui::Sorting::kNoColumn}}};
};

const PagePlace kPlace(SheetId::kGeneralSettings, 5, MakePageIf<CPageVServers, HasBindings>);

}  // namespace
}  // namespace console
