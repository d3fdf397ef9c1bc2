#include "mta/actions/action_handler.h"

#include "mta/actions/debug_trace.h"
#include "mta/actions/mail_edits.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/working_copy.h"
#include "outside/scanfw/middleman.h"
#include "platform/com/error.h"

namespace ACTIONSLIB {
namespace {

// Of these the engine's flags tell everything.
constexpr DWORD kActionsOfTheEngine =
    QLS_ACTION_DELETE | QLS_ACTION_MOVE_TO_JUNK | QLS_ACTION_WHITELISTED | QLS_ACTION_MOVE_TO_INBOX;

constexpr DWORD kTags = QLS_ACTION_TAG_SUBJECT | QLS_ACTION_ADD_BLOCK_REPORT;

void TraceMessageId(IPropertyBag* bag, DWORD actions) {
  com::Variant id;
  if (const HRESULT read = bag->Read(QLS_ACTIONS_PROP_MAIL_MESSAGE_ID, &id, nullptr); FAILED(read)) {
    DebugTrace(
        u"[ACTIONSLIB::InvokeAction] Failed to to read Message-ID [QLS_ACTIONS_PROP_MAIL_MESSAGE_ID] from PropertyBag "
        u"[%#X]",
        read);
    id = com::Variant(u"N\\A");
  }
  DebugTrace(u"[ACTIONSLIB::InvokeAction] Performing action [%u] on message [%s]", actions, id.Text());
}

bool Tag(IPropertyBag* bag, const VARIANT* channels, DWORD actions) {
  const HRESULT result = Act_TagSubject(bag, channels, actions);
  if (SUCCEEDED(result)) {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Modified Stream Data - Added Tab/Subject/BlockReport");
  } else {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Error while tagging subject of email [%#X]", result);
  }
  return SUCCEEDED(result);
}

// Without them the forwarded mails keep their subjects.
void ComposeForwardSubjects(IPropertyBag* bag, DWORD actions) {
  if (actions & QLS_ACTION_FORWARD_EMAIL) com::Guard([&] { return Act_FrwdToEmail(bag, false); });
  if (!(actions & QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER)) return;
  const auto global = ReadProperty(bag, QLS_ACTIONS_PROP_GLOBAL_ACTION);
  if (global && global->ulVal & QLS_ACTION_FORWARD_EMAIL) com::Guard([&] { return Act_FrwdToEmail(bag, true); });
}

com::Ptr<IMiddleManTx> MiddleMan(const VARIANT* channels) {
  const com::Variant channel(channels[QLCHAN_MIDDLEMAN_TX]);
  if (channel.vt != VT_UNKNOWN) {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] MiddleMan could not be retreived from dwChannels = [%u]",
               DWORD(QLCHAN_MIDDLEMAN_TX));
    return {};
  }
  auto middleman = channel.Object<IMiddleManTx>();
  if (middleman) {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] MiddleMan retrieved from channels [%#X]", middleman.get());
  } else {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] MiddleMan pointer in dwChannels is invalid [%#X]", E_NOINTERFACE);
  }
  return middleman;
}

// An object that leaves the bag for a while.
class Absent {
 public:
  Absent(IPropertyBag* bag, const char16_t* property, std::u16string_view what) : bag_(bag), property_(property) {
    result_ = bag->Read(property, &value_, nullptr);
    DebugTrace(SUCCEEDED(result_) ? u"[ACTIONSLIB::InvokeAction] Successfully retrieved %s from propertybag [%#X]"
                                  : u"[ACTIONSLIB::InvokeAction] Failed to retrieve %s from propertybag [%#X]",
               what, result_);
    bag->Write(property, nullptr);
  }
  ~Absent() { bag_->Write(property_, &value_); }
  Absent(const Absent&) = delete;
  Absent& operator=(const Absent&) = delete;

  HRESULT result() const { return result_; }
  const com::Variant& value() const { return value_; }

 private:
  IPropertyBag* const bag_;
  const char16_t* const property_;
  com::Variant value_;
  HRESULT result_;
};

// The middle layer gets the mail as a stream beside the bag, which holds neither stream nor MIME object meanwhile.
HRESULT Submit(DWORD actions, IPropertyBag* bag, const VARIANT* channels) {
  bag->Write(QLS_ACTIONS_PROP_FAILED_ACTIONS, nullptr);
  const com::Ptr<IMiddleManTx> middleman = MiddleMan(channels);
  if (!middleman) return E_FAIL;
  const Absent stream(bag, QLS_ACTIONS_MAIL_ISTREAM, u"IStream [QLS_ACTIONS_MAIL_ISTREAM]");
  if (FAILED(stream.result())) return stream.result();
  const Absent mime_message(bag, QLS_ACTIONS_MAIL_ORVELMIME, u"IMimeMessage [QLS_ACTIONS_MAIL_ORVELMIME]");

  const HRESULT written = WriteProperty(bag, QLS_ACTIONS_PROP_CURRENT_ACTION, com::Variant(LONG(actions)));
  if (FAILED(written)) {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Failed to write [QLS_ACTIONS_PROP_CURRENT_ACTION] to propertybag [%#X]",
               written);
  }
  try {
    const auto mail = stream.value().Object<IStream>();
    com::Check(WriteBack(mail.get()));  // no copy is made of a mail whose scan would still fail
    const HRESULT result = com::Check(middleman->Submit(bag, &*mail));
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Successfully submitted item to MiddleMan [%#X]", result);
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Message successfully submitted to MiddleLayer [%#x]", result);
    return kSubmitted;
  } catch (const _com_error& error) {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Exception when submitting item to MiddleMan [%#X]", error.Error());
    DebugTrace(u"[ACTIONSLIB::InvokeAction] [%s]", error.ErrorMessage());
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Failed to submit item to MiddleMan [%#X]", error.Error());
    return error.Error();
  }
}

}  // namespace

HRESULT InvokeAction(DWORD actions, bool marks_for_archives, IPropertyBag* bag, const VARIANT* channels,
                     Handled* handled) {
  if (actions == QLS_ACTION_DELETE || actions == QLS_ACTION_DELAY_TRANSMISSION) {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] Action is set to DELETE/DELAY [%u]. Actions library is not required",
               actions);
    return S_OK;
  }
  const bool is_spam = !(actions & (QLS_ACTION_DELETE | QLS_ACTION_WHITELISTED | QLS_ACTION_DELAY_TRANSMISSION));
  DebugTrace(u"[ACTIONSLIB::InvokeAction] Checking for LBR X-Header [%d]", is_spam);
  const bool is_marked = is_spam && marks_for_archives && add_lb_x_header(bag);
  TraceMessageId(bag, actions);

  const DWORD tags = actions & kTags;
  const bool is_tagged = tags && Tag(bag, channels, actions);
  if (is_tagged || is_marked) {
    DebugTrace(u"[ACTIONSLIB::InvokeAction] IMessage flushed back to IStream [Tag:%d][LBR:%d]", is_tagged, is_marked);
    handled->is_mail_changed = SUCCEEDED(SaveIMessageToStream(bag));
  }
  if (!is_tagged || !handled->is_mail_changed) handled->failed |= tags;

  const DWORD remaining = actions & ~(kTags | kActionsOfTheEngine);
  ComposeForwardSubjects(bag, remaining);
  HRESULT result = handled->failed ? E_FAIL : S_OK;
  if (remaining && !handled->failed) {  // else the mail is scanned again, and nobody is to get a copy each time
    result = Submit(remaining, bag, channels);
    if (FAILED(result)) {
      const auto failed = ReadProperty(bag, QLS_ACTIONS_PROP_FAILED_ACTIONS);
      handled->failed |= failed ? failed->ulVal : remaining;
    }
  }
  return result;
}

}  // namespace ACTIONSLIB
