// One module's actions on one message: some are flags for the engine's caller, the others are prepared in an action bag
// and carried out by the handler.
#pragma once

#include "mta/actions/action_bag.h"
#include "mta/actions/action_config.h"
#include "mta/imta_context.h"
#include "outside/scanfw/actions.h"

// What the administrator chose for the module, and for all modules together.
struct ActionPlan {
  DWORD actions;  // bits of QLS_ACTION
  const ActionConfig& config;
  const ActionConfig& global;
  std::u16string csv_action;  // what the CSV record says; when it is empty, a list of the actions
};

// What an execution leaves to the engine.
struct ActionOutcome {
  DWORD* engine_flags;  // bits of EngineFlag
  bool* stop;           // whether the chain ends here
};

class ActionExecution {
 public:
  ActionExecution(CIMTAContext* context, VARIANT* channels, ActionBag* bag, const ActionPlan& plan,
                  const ActionOutcome& outcome)
      : context_(context),
        log_(context, this, u"CMTAActions::ExecuteAction"),
        channels_(channels),
        bag_(*bag),
        plan_(plan),
        actions_(plan.actions),
        engine_flags_(*outcome.engine_flags),
        stop_(*outcome.stop) {}

  // Each action for itself. Returns the failure of one, if any.
  HRESULT CarryOut(bool marks_for_archives);

  DWORD done() const;
  DWORD failed() const { return failed_; }
  std::u16string details() const;  // where the mail went to

 private:
  bool Begin(QLS_ACTION action);
  void SetUp();
  void SetUpDelay();
  void SetUpQuarantine();
  void SetUpDelivery();
  void SetUpMarks();
  void SetUpCsvRecord();
  void SetDeleteFlag();
  void SetSCLFlag(bool is_junk);
  void MoveTo(QLS_ACTION action, const std::u16string& place);
  DWORD LeftAfterFailure();
  HRESULT Invoke(DWORD actions, bool marks_for_archives);

  CIMTAContext* const context_;
  const OperationLog log_;
  VARIANT* const channels_;
  ActionBag& bag_;
  const ActionPlan& plan_;
  DWORD actions_;     // bits of QLS_ACTION: of those chosen, the ones that make sense together
  DWORD failed_ = 0;  // of these
  DWORD& engine_flags_;
  bool& stop_;
  std::vector<std::pair<QLS_ACTION, std::u16string>> places_;
  std::u16string saved_file_;
  bool is_moved_ = false;  // the original goes when its copies are stored
};
