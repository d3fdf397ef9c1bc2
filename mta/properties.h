// The properties of a message on its way through the engine. Callers, the engine, its modules and the actions find them
// in the message's property holder.
#pragma once

#include "platform/com/interfaces.h"

// The envelope, in arrays of VT_BSTR. An address stands beside a flags word in decimal: the sender is the elements 0
// (flags) and 1 (address), recipient i the elements (i, 0) and (i, 1).
constexpr PropertyName ORVEL_MTASMTP_SenderEmailAddress = u"/cdo/mtasmtpenvelope/senderemailaddress";
constexpr PropertyName ORVEL_MTASMTP_RecipientList = u"/cdo/mtasmtpenvelope/recipientlist";
constexpr PropertyName ORVEL_MTASMTP_MC_Recipients = u"/cdo/mtasmtpenvelope/mc/recipients";  // VT_UI4, RecipientKinds

enum RecipientKinds : DWORD {
  kLocalAndRemoteRecipients = 0,
  kOnlyLocalRecipients = 1,
  kNoLocalRecipients = 2,
};

// The message itself, only while the modules run.
constexpr PropertyName ORVEL_MTA_IStream = u"/quillon/mta/msgprops/Istream";                // VT_UNKNOWN
constexpr PropertyName ORVEL_MTA_IMimeMessage = u"/quillon/mta/msgprops/orvelmimemessage";  // VT_UNKNOWN
constexpr PropertyName ORVEL_MTA_InfoRetriever = u"/quillon/mta/msgprops/inforetriever";    // VT_UNKNOWN
constexpr PropertyName ORVEL_MTA_Channels = u"/qls/actions/global/mtachannels";             // VT_UI4, a handle's id
constexpr char16_t ORVEL_MTA_MessageInfo[] = u"MessageInfo";                                // VT_UI4, a handle's id

// VT_UNKNOWN, the IMimeMessage that a delivery report encloses.
constexpr PropertyName ORVEL_MTA_EmbeddedMimeMessage = u"/quillon/ase/msgprops/embeddedmimemessage";

// VT_UNKNOWN, an IMessage that a caller brings for modules of the older interfaces.
constexpr PropertyName ORVEL_MTA_IMessage = u"/cdo/imessage";

constexpr PropertyName ORVEL_MTAMSGPROPS_MESSAGE_ID = u"/quillon/mta/msgprops/MessageID";  // VT_BSTR

// VT_UI4, 1 when the engine has seen this Message-ID before.
constexpr PropertyName ORVEL_MTAMSGPROPS_IS_REPEATED = u"/quillon/mta/msgprops/coreflds01";

// From the caller. VT_BSTR, except that the command is a number.
constexpr PropertyName ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID = u"/quillon/mta/msgprops/UniqueEmailID";
constexpr PropertyName ORVEL_MTAMSGPROPS_HELO_DOMAIN = u"/quillon/mta/msgprops/helo_domain";
constexpr PropertyName ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS = u"/quillon/mta/msgprops/connect_srv_ip";
constexpr PropertyName ORVEL_MTAMSGPROPS_SMTPCommand = u"/quillon/mta/msgprops/SMTPCommand";
constexpr PropertyName ORVEL_MTAMSGPROPS_ALK = u"/quillon/mta/msgprops/alk";
// VT_BSTR, an address a line: whom the mail was for too, but the server has turned them away by name.
constexpr PropertyName ORVEL_MTAMSGPROPS_REFUSED_RECIPIENTS = u"/quillon/mta/msgprops/refusedrecipients";
// A number, only for a mail that is tried and that nobody has sent.
constexpr PropertyName ORVEL_MTAMSGPROPS_IS_TRIAL = u"/quillon/mta/msgprops/is_trial";
// A number, only for a mail that is scanned apart: it may take much more processor time.
constexpr PropertyName ORVEL_MTAMSGPROPS_IS_ALONE = u"/quillon/mta/msgprops/is_alone";
// A number, only for a mail that cannot be scanned: no filter gets it, and it is marked as one that nobody can read.
constexpr PropertyName ORVEL_MTAMSGPROPS_IS_UNREADABLE = u"/quillon/mta/msgprops/is_unreadable";

// The modules' verdicts, -1 for true, as a number of 16 or 32 bits: compare the lower 16.
constexpr PropertyName ORVEL_ASEMSGPROPS_SPAM = u"/quillon/ase/msgprops/spam";
constexpr PropertyName ORVEL_ASEMSGPROPS_WHITELISTED = u"/quillon/ase/msgprops/whitelisted";

// From the engine, VT_BSTR.
constexpr PropertyName ORVEL_ASEMSGPROPS_MODULE_NAME = u"/quillon/ase/msgprops/modulename";  // the first that acted
constexpr PropertyName ORVEL_ASEMSGPROPS_FAILED_MODULE_NAME = u"/quillon/ase/msgprops/failedmodulename";
