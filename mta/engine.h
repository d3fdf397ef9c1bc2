// The engine behind a context: a chain of content modules, what they share, and the way of a message through them.
#pragma once

#include "contentservers/infofetch/infofetch.h"
#include "mime/mimeobj/mimeobj.h"
#include "mta/actions/actions.h"
#include "mta/channels.h"
#include "mta/content_module.h"
#include "mta/context_strings.h"
#include "mta/local_domains.h"
#include "mta/module_list.h"
#include "mta/seen_messages.h"
#include "mta/settings_watch.h"
#include "mta/statistics.h"
#include "mta/worksheet.h"

class CMTAEngine {
 public:
  CMTAEngine(CIMTAContext* context, CContextStrings* strings)
      : context_(context),
        log_(context, this, u"CMTAEngine::PM"),
        start_log_(context, this, u"CMTAEngine::IE"),
        strings_(strings),
        channels_(context) {}
  ~CMTAEngine() { Release(); }
  CMTAEngine(const CMTAEngine&) = delete;
  CMTAEngine& operator=(const CMTAEngine&) = delete;

  // `engine_path` is the registry key with the modules. The list is read here only.
  HRESULT IE(const std::u16string& engine_path);
  HRESULT UE();

  // Finds what can be known before the message's turn, and has the modules do so. Any number of threads may call it.
  void LookAhead(IPropertyBag* bag) const;

  // A message on its way.
  struct Message {
    IPropertyBag* bag = nullptr;
    com::Ptr<Worksheet> worksheet = {};
    size_t next = 0;         // of the modules
    bool has_ended = false;  // for all modules but those that always run
    bool is_large = false;   // others may wait for its room in memory
    bool is_trial = false;   // nothing is stored, sent or learnt
    bool asks_on = false;    // in a trial: also when a filter has stopped the mail, for the others' verdicts

    const CIMessageInfo* info = nullptr;
    com::Ptr<IStream> stream = {};
    com::Ptr<IMimeMessage> mime_message = {};
    std::u16string id = {};
    DWORD flags = 0;  // bits of EngineFlag
    DWORD start = 0;
    std::vector<DWORD> times = {};  // of the modules, in milliseconds
  };

  // Runs a message through the chain, or up to a module that has questions. When those were asked, it goes on there.
  // At the end the flags are set to bits of EngineFlag, or to 0 when that fails.
  HRESULT PM(Message* message, DWORD* flags);
  ActionConfig FindTag();  // as CMTAActions has it, from the current settings
  // Outside the message's turn. Does nothing when there are none.
  void AskQuestions(Message* message) const;

  DWORD mime_context() const { return channels_.mime_context(); }

 private:
  // Steps of the start and the end.
  bool StartPolling(const std::string& product_folder);
  void LoadModules(const std::vector<CPlugIn>& list, const std::string& module_folder);
  void InitModuleContexts();
  bool StartRetriever();
  void OpenStatistics(std::u16string_view engine_path);
  HRESULT Release();
  void ReleaseModules();

  // What is done before a message's turn.
  void AttachReturnedMail(IPropertyBag* bag) const;
  static HRESULT ReadOrigin(IPropertyBag* bag);

  // Steps of a message, in their order.
  void NoticeSettingsChange(bool at_once);
  HRESULT TakeMail(Message* message);
  void SplitRecipients(const Message& message);
  void MarkRepeated(Message* message);
  HRESULT LoadRetriever(const Message& message);
  void NoteWhoIsJudged(const Message& message) const;
  void RefreshActions();
  HRESULT RunChain(Message* message);
  void UnloadRetriever();
  bool TurnsNoneAway() const;
  void WriteStatistics(const Message& message);

  // What one module does with a message, and what follows from it.
  VARIANT* ChannelsFor(const Message& message) {
    return message.is_trial ? channels_.data_for_trials() : channels_.data();
  }
  HRESULT RunModule(CMTAModule* module, const Message& message, DWORD* result);
  template <class Body>
  HRESULT Call(std::u16string_view name, const CMTAModule& module, const Message& message, Body body);
  bool CarryOutActions(const CMTAModule& module, Message* message);
  HRESULT ApplyResult(const CMTAModule& module, Message* message, DWORD result);
  void RecordFailure(const Message& message, const std::u16string& name);

  CIMTAContext* const context_;
  const OperationLog log_;
  const OperationLog start_log_;
  CContextStrings* const strings_;
  bool is_initialised_ = false;
  EngineChannels channels_;
  CMTAActions actions_;
  bool are_actions_current_ = false;
  LocalDomains local_domains_;
  std::vector<CMTAModule> modules_;
  com::Ptr<IInfoRetriever> retriever_;
  bool is_retriever_current_ = true;
  SettingsWatch poller_;
  DWORD last_refresh_ = 0;
  SeenMessages seen_messages_;
  StatisticsFile statistics_;
};
