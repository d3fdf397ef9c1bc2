// The action layer of an engine: what the administrator chose for a module that acts on a message is carried out here.
#pragma once

#include "mta/actions/action_config.h"
#include "mta/actions/execution.h"
#include "mta/imta_context.h"
#include "platform/com/interfaces.h"

class CMTAActions {
 public:
  // `channels` are those of mta/module.h. Both outlive the object.
  HRESULT Init(VARIANT* channels, CIMTAContext* context);
  // Reads the table `actions` again. After a failure the old choices stay in force.
  HRESULT RefreshContext();

  // Carries out the actions of the module whose id stands in the message's property holder, and writes there which were
  // done and which failed. Changes `engine_flags`, which are bits of EngineFlag, and says in `stop` whether the chain
  // ends here.
  HRESULT ExecuteAction(IPropertyBag* message, DWORD* engine_flags, bool* stop);

  // Of a module that tags subjects; an empty one when none does.
  ActionConfig FindTag() const;

 private:
  void ReadSwitches();
  HRESULT ReadConfigs(const com::Ptr<_Connection>& connection);
  HRESULT CopyMessage(ActionBag* bag) const;
  HRESULT RunActions(IPropertyBag* message, const CIMessageInfo& info, const ActionOutcome& outcome);
  void RecordVerdict(VARIANT* channels, IPropertyBag* message, const CIMessageInfo& info,
                     const ActionExecution& execution);
  ActionConfig ConfigOf(const std::u16string& module_id) const;  // an empty one when there is no row

  VARIANT* channels_ = nullptr;
  CIMTAContext* context_ = nullptr;
  ActionConfigs configs_;
  bool is_datalog_on_ = true;
  bool marks_for_archives_ = false;  // spam gets a header field by which archives know it
};
