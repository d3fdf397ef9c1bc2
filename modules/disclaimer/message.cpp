/*
 * Takes one mail from the engine and adds the disclaimers that its sender's rules demand. IM reads
 * the mail and its recipients from the bag; PM relies on them and must come after it. PM collects
 * the body parts, finds the sender and lets the rules fill two accumulators, one for plain text
 * and one for HTML. Only then are the tags replaced and the blocks put into bodies held in memory,
 * which are stored in the mail as the last step.
 */
#include "modules/disclaimer/message.h"

#include "mime/mimeobj/mail_doubts.h"
#include "modules/disclaimer/tags.h"
#include "mta/deeds.h"
#include "mta/envelope.h"
#include "mta/mail_parts.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "platform/text/compare.h"

namespace disclaimer {

void CMTAMMessage::DisclaimerAccumulator::Add(Position position, const std::u16string& disclaimer,
                                              EncodingSetting encoding) {
  // Set ahead of the return below, so the last rule's encoding counts even when its disclaimer is
  // empty.
  setting = encoding;
  if (disclaimer.empty() || (position != kTop && position != kBottom)) return;
  // The block is padded until it ends in the separator: after "Hello" two line breaks are added,
  // after "Hello\r\n" one. An empty separator, as for HTML, adds none. The separator must consist
  // of whole "\r\n" pairs, or the loop would not end.
  std::u16string& block = position == kTop ? top : bottom;
  while (!block.empty() && !block.ends_with(separator)) block += u"\r\n";
  block += disclaimer;
}

CMTAMMessage::CMTAMMessage() {
  log_.Info(u"CMTAMMessage::CMTAMMessage");
}

CMTAMMessage::~CMTAMMessage() {
  log_.Info(u"CMTAMMessage::~CMTAMMessage");
}

HRESULT CMTAMMessage::IM(CMTAMContext* context, DWORD flags, IPropertyBag* bag) {
  Log().Info(Ruler(u'-'));
  log_.Info(u"CMTAMMessage::IM");
  if (!context) return log_.Fail(u" CMTAMMessage::IM,dwContextID[NULL],return[E_FAIL]");
  m_pCx = context;
  log_.Note(u"CMTAMMessage::IM,m_pCx[0%X]", m_pCx);
  Refresh(flags & kModuleRefresh);  // first, for the engine asks only once
  if (FAILED(TakeMail(bag))) return E_FAIL;

  // Local mail leaves before the rules are looked at, so it passes even while they could not be
  // read.
  is_local_ = AreAllRecipientsLocal(bag);
  if (is_local_) {
    log_.Info(u"CMTAMMessage::IM,All recipients are on a local domain,return[S_OK]");
    return S_OK;
  }
  // Null means that the rules were not read, which fails the call. An empty set is no failure; it
  // merely spares reading the recipients, who matter for exclusions alone.
  if (!m_pCx->rules()) return log_.Fail(u"CMTAMMessage::IM,The rules could not be read yet,return[E_FAIL]");
  if (!m_pCx->rules()->empty() && FAILED(ReadRecipients(bag))) return E_FAIL;
  log_.Info(u"CMTAMMessage::IM,return[S_OK]");
  return S_OK;
}

void CMTAMMessage::Refresh(bool is_asked_for) const {
  // When a refresh is asked for, the timer is not consulted and its period does not start anew.
  if (is_asked_for || IsDebugLevelDue()) log_.FollowDebugLevel();
  log_.Detail(u"Calling parent context RefreshContext Method.");
  if (is_asked_for || m_pCx->is_out_of_date()) m_pCx->RefreshContext();
}

HRESULT CMTAMMessage::TakeMail(IPropertyBag* bag) {
  com::Variant value;
  if (const HRESULT read = bag->Read(ORVEL_MTA_IMimeMessage, &value, nullptr); FAILED(read)) {
    return log_.Fail(u"CMTAEngine::PM,Failed to Read IMimeMessage from pBag,HRESULT[0x%X],return[E_FAIL]", read);
  }
  if (!value.Object<IUnknown>()) {
    return log_.Fail(u"CMTAEngine::PM,NULL IUnknown pointer recovered from pBag,return[E_FAIL]");
  }
  mail_ = value.Object<IMimeMessage>();
  root_ = mail_.As<IMimeEntity>();
  if (!root_) {
    return log_.Fail(u"CMTAEngine::PM,QueryInterface for IMimeMessage FAILED, HRESULT[0x%X], return[E_FAIL]",
                     E_NOINTERFACE);
  }
  if (const auto id = FirstHeader(root_.get(), "Message-ID"); id && !id->empty()) {
    id_ = *id;
  } else {
    log_.Warning(u"Could not obtain MIME Message-ID");
  }
  log_.Info(u"CMTAMMessage::IM,Message-ID[%s]----->", id_);
  return S_OK;
}

bool CMTAMMessage::AreAllRecipientsLocal(IPropertyBag* bag) const {
  com::Variant kinds;
  const HRESULT read = bag->Read(ORVEL_MTASMTP_MC_Recipients, &kinds, nullptr);
  // A failed read counts as outbound, so a mail of unknown kind still gets its disclaimer.
  if (SUCCEEDED(read)) return kinds.Number() == kOnlyLocalRecipients;
  log_.Error(u"CMTAMMessage::IM,Failed to Read Message Categorization from pBag,HRESULT[0x%X]", read);
  log_.Warning(u"CMTAMMessage::IM,Message will be treated as outbound.");
  return false;
}

HRESULT CMTAMMessage::ReadRecipients(IPropertyBag* bag) {
  com::Variant list;
  if (FAILED(bag->Read(ORVEL_MTASMTP_RecipientList, &list, nullptr))) {
    return log_.Fail(u"CMTAMMessage::IM,Cannot get ORVEL_MTASMTP_RecipientList property.");
  }
  log_.Info(u"CMTAMMessage::IM, Obtained ORVEL_MTASMTP_RecipientList property.");
  // The leading colons are needed, for the member of the same name hides the global function.
  if (FAILED(::ReadRecipients(list, &recipients_))) {
    return log_.Fail(u"CMTAMMessage::IM,Cannot get UBound for recipients safearray.");
  }
  log_.Info(u"CMTAMMessage::IM,[%li] recipients in safearray.", recipients_.size());
  return S_OK;
}

// The first call finds no lookup in the bag and makes one. If the users are in a directory, the
// questions are left in the bag and S_FALSE goes back; the later call picks up the findings.
// Otherwise Ask gets the answers at once.
HRESULT CMTAMMessage::FindSender(VARIANT* channels, IPropertyBag* bag) {
  com::Ptr<SenderLookup> lookup(framework::FindingsIn<SenderLookup>(bag));
  if (!lookup) {
    lookup = com::Make<SenderLookup>(bag, channels, m_pCx->rules()->name_managers());
    const auto users = com::Variant(channels[QLCHAN_USERS_UL]).Object<IUserLookups>();
    if (users && users->IsDirectory()) return framework::LeaveQuestions(bag, lookup), S_FALSE;
    lookup->Ask();
  }
  if (!lookup->sender) return E_FAIL;
  sender_ = std::move(lookup->sender);
  return S_OK;
}

HRESULT CMTAMMessage::PM(VARIANT* channels, IPropertyBag* bag, DWORD* result) {
  const auto leave = [&](std::u16string_view reason) {
    log_.Info(u"CMTAMMessage::PM,%s,return[S_OK]", reason);
    return S_OK;
  };
  log_.Info(u"CMTAMMessage::PM,Message-ID[%s]", id_);
  if (!m_pCx->rules() || m_pCx->rules()->empty()) return leave(u"No disclaimer rules configured");
  if (is_local_) return leave(u"All recipients are local");
  CollectBodyParts(root_);
  // Changing a signed body would break its signature, and encrypted content cannot be extended
  // from here.
  if (is_sealed_) return leave(u"Message is signed or encrypted");
  if (!text_part_ && html_parts_.empty()) return leave(u"No text/plain or text/html parts retrieved");

  // Compared with S_OK and not tested with FAILED, since S_FALSE must go back to the engine too;
  // sender_ is still empty then.
  if (const HRESULT found = FindSender(channels, bag); found != S_OK) return found;
  ApplyRules();
  if (text_.empty() && html_.empty()) return leave(u"No disclaimer is due");
  // Asked only once a disclaimer is due. The mail then stays as it is, and a deed in the bag tells
  // why.
  if (mail_.As<IMailDoubts>()->Doubts() != 0) {
    AddDeed(bag, {.actions = kLeftUnchanged, .filter = u"Disclaimer", .reason = u"programs may not read it alike"});
    return leave(u"Programs may not read this message alike");
  }
  if (FAILED(InsertDisclaimers())) return log_.Fail(u"CMTAMMessage::PM,return[E_FAIL]");
  // Reached only after the bodies have been stored; the earlier exits do not touch the result.
  log_.Info(u"CMTAMMessage::PM,Setting MTI_MODIFY flag for MTA.");
  *result = kModuleModified;
  log_.Info(u"CMTAMMessage::PM,return[S_OK]");
  return S_OK;
}

// Visits a part before its children and keeps the first plain text body but all HTML ones. A
// signed or encrypted multipart at any depth that is reached seals the whole mail.
void CMTAMMessage::CollectBodyParts(const com::Ptr<IMimeEntity>& entity) {
  const std::u16string type = text::ToLowerAscii(ContentTypeOf(entity.get()));
  if (type.starts_with(u"multipart/signed") || type.starts_with(u"multipart/encrypted")) is_sealed_ = true;
  if (type == u"text/plain" && !text_part_ && IsBody(*entity)) text_part_ = entity;
  if (type == u"text/html" && IsBody(*entity)) html_parts_.push_back(entity);
  for (const com::Ptr<IMimeEntity>& child : Children(entity.get())) {
    // In a digest, MIME takes a child without a type for message/rfc822, so it is a mail of its
    // own and not a text to stamp.
    const bool is_enclosed_mail = type == u"multipart/digest" && !FirstHeader(child.get(), "Content-Type");
    if (!is_enclosed_mail) CollectBodyParts(child);
  }
}

bool CMTAMMessage::IsBody(IMimeEntity& part) const {
  if (IsAttachment(part)) return false;
  if (HasKnownEncoding(part)) return true;
  log_.Warning(u"CMTAMMessage::PM,Body part has an unknown transfer encoding,will not add disclaimer");
  return false;
}

// This order is also the order of the disclaimers within a block, at the top as at the bottom.
void CMTAMMessage::ApplyRules() {
  if (sender_->user) {
    log_.Info(u"CMTAMMessage::PM,Resolving user disclaimers.");
    ApplyDisclaimerRule(sender_->user_id);
  }
  for (const std::u16string& group : sender_->group_ids) {
    log_.Info(u"CMTAMMessage::PM,Enumerating groups...");
    log_.Info(u"CMTAMMessage::PM,Resolving group disclaimers.");
    ApplyDisclaimerRule(group);
  }
  if (!sender_->domain.empty()) {
    log_.Info(u"CMTAMMessage::PM,Resolving domain disclaimers.");
    ApplyDisclaimerRule(sender_->domain);
  }
}

void CMTAMMessage::ApplyDisclaimerRule(const std::u16string& entity) {
  log_.Info(u"CMTAMMessage::PM,Calling Find(),_bsFindCriteria[object_id='%s']", entity);
  const Rule* const rule = m_pCx->rules()->Find(entity);
  if (!rule) return log_.Info(u"CMTAMMessage::PM,No disclaimer is configured for this entity.");
  try {
    if (!rule->exclusions.empty() && IsExcluded(*rule, entity)) return;
  } catch (const _com_error& error) {
    // Drops this rule only; ApplyRules goes on with the next one.
    return log_.ComError(u"CMTAMMessage::PM,_com_error exception raised while performing find operation", error);
  }
  if (!html_parts_.empty()) {
    log_.Info(u"CMTAMMessage::PM,HTML tag detect");
    // Looks at the first HTML part only. A hit ends the rule for the plain text as well. The body
    // is still as it arrived, since nothing is inserted before all rules are through.
    if (DetectHtmlMarker(*rule, HtmlBody(0))) return log_.Info(u"HTML Body part already stamped.");
    log_.Info(u"CMTAMMessage::PM,detect...ok");
    log_.Info(u"CMTAMMessage::PM,disclaimer_pos[%li]", rule->position);
    // A rule with only a text disclaimer still puts its marker into the HTML, so that a reply is
    // known by it. A rule with neither adds nothing and gives no cause to change the mail.
    const bool says_nothing = rule->html.disclaimer.empty() && rule->text.disclaimer.empty();
    html_.Add(rule->position, says_nothing ? u"" : rule->html.disclaimer + MarkerAnchor(*rule), rule->html.encoding);
  }
  if (text_part_) text_.Add(rule->position, rule->text.disclaimer, rule->text.encoding);
}

// One match is enough, even a single recipient among many, because they all share the same bodies.
// The label serves as a format, and only the recipients' has a place for the object.
bool CMTAMMessage::IsExcluded(const Rule& rule, const std::u16string& entity) const {
  const auto lists = [&](const std::u16string& object, std::u16string_view what) {
    if (!rule.Excludes(object)) return false;
    log_.Info(u"CMTAMMessage::PM,%s found in exclusion List, do not add disclaimer.", text::Format(what, object));
    return true;
  };
  log_.Info(u"CMTAMMessage::PM,Calling Find(),_bsExcFindCriteria[disclaimerid=%li]", rule.id);
  if (lists(entity, u"Group ID") || lists(sender_->user_id, u"User ID") ||
      (sender_->user && lists(AttributeOf(*sender_->user, u"mail"), u"Sender email address")) ||
      std::ranges::any_of(recipients_,
                          [&](const auto& recipient) { return lists(recipient.text(), u"Recipient [%s]"); })) {
    return true;
  }
  log_.Info(u"CMTAMMessage::PM,ObjectID not found in exclusion List, add disclaimer if not already stamped.");
  return false;
}

// Loads bodies in order, so that html_bodies_[i] belongs to html_parts_[i]: with one loaded, index
// 2 adds the second and third. The index must be below the number of parts. Adding may move the
// bodies, so keep no reference across a call with a higher index.
Body& CMTAMMessage::HtmlBody(size_t index) {
  while (html_bodies_.size() <= index) html_bodies_.emplace_back(html_parts_[html_bodies_.size()]);
  return html_bodies_[index];
}

// Turns a thrown error into a log entry and E_FAIL, so that steps can be chained by their results.
template <class Put>
HRESULT CMTAMMessage::Attempt(std::u16string_view name, Put put) const {
  try {
    put();
    log_.Detail(u"CMTAMMessage::PM,%s[0x%X]", name, S_OK);
    return S_OK;
  } catch (const _com_error& error) {
    log_.ComError(text::Format(u"CMTAMMessage::PM,%s[0x%X](FAILED),return[E_FAIL]", name, E_FAIL), error);
    return E_FAIL;
  } catch (const std::exception&) {
    return log_.Fail(u"CMTAMMessage::PM,Unexpected exception calling %s.", name);
  }
}

HRESULT CMTAMMessage::InsertDisclaimers() {
  Tags tags(*sender_, FieldForTags("FROM"), FieldForTags("TO"), log_);
  // Loaded by the first insertion that needs it and kept for the second, so the bottom disclaimer
  // goes into the text that already has the top one.
  std::optional<Body> text_body;
  const auto put_text = [&](std::u16string_view name, const std::u16string& disclaimer, Position position) {
    // An empty block counts as success; otherwise a rule for one position only would end the chain
    // below.
    return disclaimer.empty() || SUCCEEDED(Attempt(name, [&] {
             if (!text_body) text_body.emplace(text_part_);
             PutTextD(*text_body, tags.parse_disclaimer(disclaimer, Markup::kText), position, text_.setting, log_);
           }));
  };
  const auto put_html = [&](std::u16string_view name, const std::u16string& disclaimer, Position position) {
    return disclaimer.empty() || SUCCEEDED(Attempt(name, [&] {
             const std::u16string filled = tags.parse_disclaimer(disclaimer, Markup::kHtml);
             for (size_t i = 0; i < html_parts_.size(); ++i)
               PutHtmlD(HtmlBody(i), filled, position, html_.setting, log_);
           }));
  };
  // The first failure ends the chain before anything is stored.
  if (!put_text(u"PutTextDisclaimer1", text_.top, kTop) || !put_html(u"PutHtmlDisclaimer1", html_.top, kTop) ||
      !put_text(u"PutTextDisclaimer2", text_.bottom, kBottom) ||
      !put_html(u"PutHtmlDisclaimer2", html_.bottom, kBottom)) {
    return E_FAIL;
  }
  return Attempt(u"StoreBodies", [&] {
    if (text_body) text_body->Store(*mail_);
    for (const Body& body : html_bodies_) body.Store(*mail_);
  });
}

// A missing field gives an empty text and a warning; it does not stop the disclaimer.
std::u16string CMTAMMessage::FieldForTags(const char* name) const {
  std::optional<std::u16string> value = FirstHeader(root_.get(), name);
  if (!value) log_.Warning(u"CMTAMMessage::IM,Could not extract MIME %S header.", name);
  return std::move(value).value_or(u"");
}

void CMTAMMessage::UM() const {
  log_.Info(u"CMTAMMessage::UM,Message-ID[%s]<-----", id_);
}

}  // namespace disclaimer
