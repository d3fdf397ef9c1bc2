// One module's actions on one message: some are flags for the engine's caller, the others are prepared in an action bag
// and carried out by the handler.
#pragma once

#include "mta/actions/action_bag.h"
#include "mta/actions/action_config.h"
#include "mta/imta_context.h"
#include "outside/scanfw/actions.h"

// What an execution leaves to the engine.
struct ActionOutcome {
  DWORD* engine_flags;  // bits of EngineFlag
  bool* stop;           // whether the chain ends here
};

class ActionExecution {
 public:
  ActionExecution(CIMTAContext* context, VARIANT* channels, ActionBag* bag, DWORD actions, const ActionOutcome& outcome)
      : context_(context),
        log_(context, this, u"CMTAActions::ExecuteAction"),
        channels_(channels),
        bag_(*bag),
        actions_(actions),
        engine_flags_(*outcome.engine_flags),
        stop_(*outcome.stop) {}

  // `csv_action` is what the CSV record says; when it is empty, a list of the actions.
  void SetUp(const ActionConfig& config, const ActionConfig& global, std::u16string csv_action);
  // Calls the handler, unless there is nothing to do or something could not be prepared.
  HRESULT Invoke(bool marks_for_archives);

  DWORD actions() const { return actions_; }                  // those that SetUp left over
  const std::u16string& details() const { return details_; }  // where the mail goes to

 private:
  bool Begin(QLS_ACTION action);
  void SetUpDelay();
  void SetUpQuarantine();
  void SetUpDelivery(const ActionConfig& config, const ActionConfig& global);
  void SetUpMarks(const ActionConfig& config);
  void SetUpCsvRecord(const std::u16string& file, std::u16string action);
  void SetDeleteFlag();
  void SetSCLFlag(bool is_junk);
  void MoveTo(const std::u16string& place);

  CIMTAContext* const context_;
  const OperationLog log_;
  VARIANT* const channels_;
  ActionBag& bag_;
  DWORD actions_;  // bits of QLS_ACTION
  DWORD& engine_flags_;
  bool& stop_;
  std::u16string details_;
  std::u16string saved_file_;
  bool is_set_up_ = true;
  bool is_moved_ = false;  // the original goes when its copies are stored
};
