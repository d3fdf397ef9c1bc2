// Actions on a message: what an administrator can choose for a module, and the properties in which the choice and the
// message's data reach the middle layer.
#pragma once

#include "platform/com/interfaces.h"

enum QLS_ACTION : DWORD {
  QLS_ACTION_DELETE = 0x1,
  QLS_ACTION_SAVE_TO_FOLDER = 0x2,
  QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER = 0x4,  // a folder of the recipients' mailboxes; brings the global actions along
  QLS_ACTION_FORWARD_EMAIL = 0x8,
  QLS_ACTION_MOVE_TO_JUNK = 0x10,
  QLS_ACTION_TAG_SUBJECT = 0x20,  // or add the spam header fields
  QLS_ACTION_WRITE_CSV_RECORD = 0x40,
  QLS_ACTION_SEND_FAKE_NDR = 0x80,
  QLS_ACTION_WHITELISTED = 0x100,
  QLS_ACTION_MOVE_TO_INBOX = 0x200,
  QLS_ACTION_ADD_BLOCK_REPORT = 0x400,
  QLS_ACTION_MOVE_TO_QUARANTINE = 0x800,
  QLS_ACTION_DELAY_TRANSMISSION = 0x1000,
};

// Those that store the mail elsewhere.
constexpr DWORD kCopyingActions = QLS_ACTION_MOVE_TO_QUARANTINE | QLS_ACTION_SAVE_TO_FOLDER |
                                  QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER | QLS_ACTION_FORWARD_EMAIL;

// All names below: some end with a slash and some don't. Values are VT_BSTR where nothing else is said.

// The verdict, which a module writes into the message's property holder when it acts: its key in the table `actions`,
// a text for people, and numbers for the data log.
constexpr PropertyName QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME = u"/contentsecurity/actions/config/moduleid/";
constexpr PropertyName QLS_ACTIONS_PROP_BLOCK_REPORT = u"/contentsecurity/actions/mailprops/blockreport/";
constexpr PropertyName QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID = u"/contentsecurity/actions/datalog/pluginid";
constexpr PropertyName QLS_ACTIONS_PROP_DATALOG_REASON_ID = u"/contentsecurity/actions/datalog/reasonid";
constexpr PropertyName QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS = u"/contentsecurity/actions/datalog/reasondetails";
constexpr PropertyName QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST = u"/contentsecurity/actions/datalog/neutrallist";
constexpr PropertyName QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE = u"/contentsecurity/actions/datalog/neutrallisttype";

// The action bag, all of it below.
constexpr PropertyName QLS_ACTIONS_PROP_CURRENT_ACTION =
    u"/contentsecurity/actions/config/currentaction/";  // a number, QLS_ACTION
// The answer to a submission that failed: a number, those of the actions that were not carried out.
constexpr PropertyName QLS_ACTIONS_PROP_FAILED_ACTIONS = u"/contentsecurity/actions/config/failedactions/";
constexpr PropertyName QLS_ACTIONS_PROP_MODULE_DISPLAY_NAME = u"/contentsecurity/actions/config/modulename/";
constexpr PropertyName QLS_ACTIONS_PROP_ALK = u"/contentsecurity/actions/props/alk/";

// The message. Sender and recipients come as in its envelope, in arrays with a flags text for each address; the sender
// may be a mere text.
constexpr PropertyName QLS_ACTIONS_MAIL_ISTREAM = u"/contentsecurity/actions/mail/istream/";      // VT_UNKNOWN
constexpr PropertyName QLS_ACTIONS_MAIL_ORVELMIME = u"/contentsecurity/actions/mail/orvelmime/";  // VT_UNKNOWN
constexpr PropertyName QLS_ACTIONS_PROP_MAIL_SENDER = u"/contentsecurity/actions/mailprops/sender/";
constexpr PropertyName QLS_ACTIONS_PROP_MAIL_RECIPIENTS = u"/contentsecurity/actions/mailprops/recipients/";
constexpr PropertyName QLS_ACTIONS_PROP_MAIL_RECIPIENTS_MC = u"/contentsecurity/actions/mailprops/recipients/mc/";
constexpr PropertyName QLS_ACTIONS_PROP_MAIL_ALTERNATE_RECIPIENT = u"/contentsecurity/actions/mailprops/recipient";
constexpr PropertyName QLS_ACTIONS_PROP_MAIL_MESSAGE_ID = u"/contentsecurity/actions/mailprops/messageid/";
constexpr PropertyName QLS_ACTIONS_PROP_MAIL_SUBJECT = u"/contentsecurity/actions/mailprops/subject/";

// QLS_ACTION_MOVE_TO_QUARANTINE
constexpr PropertyName QLS_ACTIONS_QUARANTINE_PROP_PROCESS_TIME =
    u"/contentsecurity/actions/quarantine/processtime";  // VT_DATE
constexpr PropertyName QLS_ACTIONS_QUARANTINE_PROP_PLUGIN_ID =
    u"/contentsecurity/actions/quarantine/pluginid";  // VT_I4
constexpr PropertyName QLS_ACTIONS_QUARANTINE_PROP_EMAIL_ID = u"/contentsecurity/actions/quarantine/emailid";

// QLS_ACTION_SAVE_TO_FOLDER and QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER: a file's path, a mailbox folder's name.
constexpr PropertyName QLS_ACTIONS_MOVETOFOLDER_PROP_FOLDER = u"/contentsecurity/actions/movetofolder/folder/";
constexpr PropertyName QLS_ACTIONS_MVEXCH_PROP_FOLDER = u"/contentsecurity/actions/mvexch/folder/";

// The global actions: VT_I4 with QLS_ACTION bits, and texts.
constexpr PropertyName QLS_ACTIONS_PROP_GLOBAL_ACTION = u"/contentsecurity/actions/config/globalaction/";
constexpr PropertyName QLS_ACTIONS_GLOBAL_PROP_MOVE_FOLDER =
    u"/contentsecurity/actions/config/globalaction/move/folder/";  // a file's path
constexpr PropertyName QLS_ACTIONS_GLOBAL_PROP_FORWARD_RECIPIENT =
    u"/contentsecurity/actions/config/globalaction/forward/recipient/";
constexpr PropertyName QLS_ACTIONS_GLOBAL_PROP_FORWARD_SUBJECT =
    u"/contentsecurity/actions/config/globalaction/forward/subject/";
constexpr PropertyName QLS_ACTIONS_GLOBAL_PROP_FORWARD_SENDER =
    u"/contentsecurity/actions/config/globalaction/forward/sender/";
constexpr PropertyName QLS_ACTIONS_GLOBAL_PROP_LOG_FILE = u"/contentsecurity/actions/config/globalaction/logfile/";

// QLS_ACTION_FORWARD_EMAIL
constexpr PropertyName QLS_ACTIONS_FORWARD_PROP_SUBJECT = u"/contentsecurity/actions/forward/subject/";
constexpr PropertyName QLS_ACTIONS_FORWARD_PROP_SMTP_FROM = u"/contentsecurity/actions/forward/smtpfrom/";
constexpr PropertyName QLS_ACTIONS_FORWARD_PROP_SMTP_TO = u"/contentsecurity/actions/forward/smtpto/";

// QLS_ACTION_TAG_SUBJECT: VT_I4 0 or 1, and a text.
constexpr PropertyName QLS_ACTIONS_TAGSUBJECT_PROP_TAG_POS = u"/contentsecurity/actions/tagsubject/tagpos/";
constexpr PropertyName QLS_ACTIONS_TAGSUBJECT_PROP_XHEADER = u"/contentsecurity/actions/tagsubject/xheader/";
constexpr PropertyName QLS_ACTIONS_TAGSUBJECT_PROP_TAG_TEXT = u"/contentsecurity/actions/tagsubject/tagtext/";

// QLS_ACTION_WRITE_CSV_RECORD. The quotes in the action's text are doubled.
constexpr PropertyName QLS_ACTIONS_LOGCSV_PROP_LOG_FILE = u"/contentsecurity/actions/logcsv/logfile";
constexpr PropertyName QLS_ACTIONS_LOGCSV_PROP_ACTION_STRING = u"/contentsecurity/actions/logcsv/actionstring";

// QLS_ACTION_SEND_FAKE_NDR. The last is an array.
constexpr PropertyName QLS_ACTIONS_FAKENDR_PROP_SENDER = u"/contentsecurity/actions/fakendr/sender";
constexpr PropertyName QLS_ACTIONS_FAKENDR_PROP_RECIPIENT = u"/contentsecurity/actions/fakendr/recipient";
constexpr PropertyName QLS_ACTIONS_FAKENDR_PROP_TEMPLATE_PATH = u"/contentsecurity/actions/fakendr/templatepath";
constexpr PropertyName QLS_ACTIONS_FAKENDR_PROP_LOCAL_RECIPIENTS = u"/contentsecurity/actions/fakendr/localrecipients";
