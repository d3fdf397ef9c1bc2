/*
 * Judges one message by its connecting IP, sender and local recipients, and answers true when the
 * sending server is to try again later. Recipients come first, then exempt IPs and the allow and
 * exclusion lists, then bounces, and last the triplet store. A bypass at an earlier step ends the
 * matter before the store is touched. IP and sender are set once in the shared CGreyListing,
 * whereas the recipient changes with each lookup, so the order of the calls on it matters.
 */
#include "modules/greylisting/decision.h"

#include <set>

#include "mta/mail_parts.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "platform/text/convert.h"

namespace greylisting {
namespace {

constexpr char16_t kLine[] = u"---------------------------------------------------------------------------------------";

}  // namespace

// False lets the message pass, so each early return is an acceptance. ip_ and sender_ have to be
// filled before IsNotYetKnown runs, as the lookups and their log lines use them.
bool Decision::AsksForRetry(IPropertyBag* bag, const VARIANT* channels) {
  const Addresses recipients = LocalRecipients(bag, channels);
  if (recipients.empty()) return false;
  com::Variant ip;
  const HRESULT result = bag->Read(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &ip, nullptr);
  if (FAILED(result)) {
    LogError(context_, u"Failed to get ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS [%#X].", result);
    return false;
  }
  ip_ = ip.Text();
  if (IsBypassed(text::ToAnsi(ip_))) return false;

  const text::Address sender = lists::SenderOf(context_.message());
  if (ip_.empty() || (sender.empty() && IsBounce(channels))) return false;
  // An empty sender that is no bounce is stored as <>, so that such mail from one IP to one
  // recipient shares a triplet. Lower case keeps two spellings of a sender from becoming two
  // triplets.
  sender_ = sender.empty() ? u"<>" : sender.Lower();
  triplets_.SetSender(sender_);
  LogInfo(context_, u"Triplet Sender e-mail address - [%s].", sender_);
  triplets_.SetIP(ip_);
  LogInfo(context_, u"Triplet Remote Server IP - [%s].", ip_);
  LogInfo(context_, u"Number of Local Recipients - [%d].", recipients.size());
  return IsNotYetKnown(recipients);
}

// Servers report by mail without a sender, and so do some programs that answer. Spammers leave out theirs, too.
bool Decision::IsBounce(const VARIANT* channels) {
  if (context_.message().IsDeliveryStatusReport()) return true;
  if (!ReadOwnDomains(channels[QLCHAN_DOMAINS_LOCALDOMAINS])) return false;
  const auto mail = context_.message().MimeMessage();
  // Goes through the message IDs of a field and compares what stands behind each @ with the own
  // domains. For the host mx1.example.org, above is example.org, and either may match. In a host
  // without a dot find gives npos, and npos + 1 is 0, so above is then the host itself.
  const auto names_our_mail = [&](const char* field) {
    const std::u16string ids = FirstHeader(mail.get(), field).value_or(u"");
    for (size_t at = ids.find(u'@'); at != ids.npos;) {
      const size_t end = std::min(ids.find_first_of(u"@>", at + 1), ids.size());
      const std::u16string_view host = std::u16string_view(ids).substr(at + 1, end - at - 1);
      const std::u16string_view above = host.substr(host.find(u'.') + 1);  // mail servers put their own names there
      if (own_domains_.Has(text::Domain(host)) || own_domains_.Has(text::Domain(above))) return true;
      at = ids.find(u'@', end);
    }
    return false;
  };
  return names_our_mail("In-Reply-To") || names_our_mail("References");
}

Decision::Addresses Decision::LocalRecipients(IPropertyBag* bag, const VARIANT* channels) {
  com::Variant kinds;
  const HRESULT result = bag->Read(ORVEL_MTASMTP_MC_Recipients, &kinds, nullptr);
  if (FAILED(result)) {
    LogError(context_, u"Failed to extract ORVEL_MTASMTP_MC_Recipients [%#X].", result);
    return {};
  }
  const LONG value = kinds.Number();
  if (value == kNoLocalRecipients) {
    LogInfo(context_, u"Message recipients are remote - skipping processing; ORVEL_MTASMTP_MC_Recipients - [%d].",
            value);
    return {};
  }
  if (value != kLocalAndRemoteRecipients) {
    LogInfo(context_, u"Message recipients are local - process; ORVEL_MTASMTP_MC_Recipients - [%d].", value);
    return context_.message().SmtpRecipients();
  }
  LogInfo(context_, u"Message recipients are mixed - get local rcpts; ORVEL_MTASMTP_MC_Recipients - [%d].", value);
  Addresses local;
  // If the own domains cannot be read, the list stays empty and the message passes, because a
  // remote recipient could not be told from a local one.
  if (ReadOwnDomains(channels[QLCHAN_DOMAINS_LOCALDOMAINS])) {
    local = context_.message().SmtpRecipients();
    std::erase_if(local, [this](const text::Address& recipient) { return !own_domains_.Has(recipient); });
  }
  if (local.empty()) LogError(context_, u"Message recipients are mixed - No Local recipients extracted.");
  return local;
}

bool Decision::ReadOwnDomains(const VARIANT& channel) {
  // The domains outlive the message: Context::RefreshConfig calls Forget, and the first message
  // that needs them afterwards reads them again from its channel.
  if (own_domains_.are_current()) return true;
  const auto records = com::Variant(channel).Object<_Recordset>();
  if (records) {
    own_domains_.Read(records);
  } else {
    LogError(context_, channel.vt == VT_EMPTY ? u"QLCHAN_DOMAINS_LOCALDOMAINS channel is empty."
                                              : u"QLCHAN_DOMAINS_LOCALDOMAINS channel is of wrong type.");
  }
  return own_domains_.are_current();
}

// Takes the IP by value because the check against the allow list cuts it. The checks are joined by
// ||, so the first hit decides and the later ones are not run.
bool Decision::IsBypassed(std::string ip) {
  const auto says = [&](bool is_hit, const char16_t* line) {
    if (is_hit) LogInfo(context_, line);
    return is_hit;
  };
  const auto finds = [&](const char16_t* what, const auto& check, const char16_t* line) {
    LogInfo(context_, u"Checking %s...", what);
    if (says(check(), line)) return true;
    LogInfo(context_, u"Checking %s...ready", what);
    return false;
  };

  const Perimeters& perimeters = settings_.perimeters;
  if (says(MatchIPList(ip, settings_.own_networks), u"Connecting IP is in an own network, Bypass greylist.") ||
      says(!perimeters.is_only_one && MatchIPList(ip, perimeters.servers),
           u"Conecting IP is a perimeter SMTP Server forwarding emails to this server , Bypass greylist.") ||
      says(perimeters.uses_hosted && hosted_.IsPerimeter(ip),
           u"Conecting IP is a OrvelSkyward Perimeter Server, Bypass greylist.")) {
    return true;
  }
  const auto is_allowed = [&] {
    ip.erase(std::min(ip.find('%'), ip.size()));  // a zone, which no list has
    LogInfo(context_, u"Connecting IP: [%S].", ip);
    return settings_.ip_allow.Execute(ip);
  };
  // Until the name servers have answered everybody may: then the message comes once more.
  const auto may_write_as = [&](const text::Address& sender) {
    const bool is_stranger = vouching_.IsVouchedFor(context_.message(), sender) == false;
    return !says(is_stranger, u"SPF does not vouch for the sending server, no exception for a learnt address.");
  };
  return (settings_.row.uses_ip_allow && finds(u"connecting IP against whitelist exclusion", is_allowed,
                                               u"IP found in whitelist exclusion list, Bypass greylist.")) ||
         (settings_.row.uses_email_whitelist &&
          finds(
              u"email addresses against whitelist exclusion",
              [&] { return settings_.whitelist.IsWhitelisted(start_.excludes_only_smtp, may_write_as); },
              u"Email found in whitelist exclusion list, Bypass greylist.")) ||
         finds(
             u"connecting IP against greylist exclusion", [&] { return settings_.exclusions.IsIPExcluded(ip); },
             u"IP found in greylist exclusion list, Bypass greylist.") ||
         finds(
             u"email addresses against greylist exclusion", [&] { return settings_.exclusions.IsEmailExcluded(); },
             u"Email found in greylist exclusion list, Bypass greylist.");
}

// New triplets are registered only when the message is refused: otherwise nobody sends it again.
bool Decision::IsNotYetKnown(const Addresses& recipients) {
  // Collected here and registered after the loop, since a later recipient can still let the
  // message pass, and then no newcomer may be registered. The set keeps an address that is listed
  // twice from being registered twice.
  std::set<text::Address> newcomers;
  bool are_all_authorized = true;
  for (size_t i = 0; i < recipients.size(); ++i) {
    if (recipients[i].empty()) continue;  // no address, and no pass for the others
    LogInfo(context_, kLine);
    LogInfo(context_, u"Triplet Recipient [%d] e-mail address - [%s]", i, recipients[i].text());
    const TripletState state = LookUp(recipients[i]);
    if (state == TripletState::kFailed) return false;
    // One known recipient is enough unless the settings ask for all. With A authorised and B
    // unknown, needs_all_authorized refuses the message and registers B; without it, the message
    // passes at once and B stays unknown.
    if (state == TripletState::kAuthorized && !start_.needs_all_authorized) return false;
    if (state == TripletState::kUnknown) newcomers.insert(recipients[i]);
    are_all_authorized &= state == TripletState::kAuthorized;
  }
  LogInfo(context_, kLine);
  // all_of stops at the first triplet that cannot be stored, and the message passes: a sender
  // without a record would be asked to retry again and again. An empty set gives true, so if the
  // other recipients are merely blocked, the refusal stands.
  return !are_all_authorized && std::all_of(newcomers.begin(), newcomers.end(),
                                            [&](const text::Address& recipient) { return Register(recipient); });
}

// The state afterwards: a pending triplet is blocked or has become authorised.
TripletState Decision::LookUp(const text::Address& recipient) {
  // The search also places the store on the row it found. Authorize and UpdateTriplet below work
  // on that row, so no other search may come between.
  triplets_.SetRecipient(recipient.Lower());
  TripletState state = triplets_.SearchTriplet();
  if (state == TripletState::kUnknown && recipient.text() != recipient.Lower()) {
    // If this search succeeds, the spelling stays set, so that authorising writes the permanent
    // row with the recipient under which the pending one was found.
    triplets_.SetRecipient(recipient.text());  // older versions kept the capitals
    state = triplets_.SearchTriplet();
  }
  if (state == TripletState::kPending) return Authorize(recipient);
  if (state == TripletState::kAuthorized) {
    status_ = u"ENTRY IN DB AND AUTHORIZED";
    triplets_.UpdateTriplet();
    LogTriplet(u"Authorized triplet in db - [%s, %s, %s]", recipient);
  } else if (state == TripletState::kFailed) {
    LogError(context_, u"SearchTriplet() failed");
  }
  return state;
}

TripletState Decision::Authorize(const text::Address& recipient) {
  status_ = u"ENTRY IN DB AND NOT AUTHORIZED";
  LogTriplet(u"Authorize triplet - [%s, %s, %s]", recipient);
  const TripletState state = triplets_.AuthorizeTriplet();
  if (state == TripletState::kBlocked) {
    status_ = u"ENTRY BLOCKED";
    LogTriplet(u"Triplet blocked (BLOCK_PERIOD) -  [%s, %s, %s]", recipient);
  } else if (state == TripletState::kFailed) {
    LogError(context_, u"AuthorizedTriplet() failed, hr = [0x%X]", E_FAIL);
  }
  return state;
}

bool Decision::Register(const text::Address& recipient) {
  status_ = u"NEW ENTRY";
  // Set anew because the loop in IsNotYetKnown has gone on to other recipients since, and because
  // LookUp may have left the spelling with capitals behind.
  triplets_.SetRecipient(recipient.Lower());
  LogTriplet(u"Register triplet - [%s, %s, %s]", recipient);
  const HRESULT result = triplets_.RegisterTriplet();
  if (FAILED(result)) LogError(context_, u"RegisterTriplet() failed, hr = [0x%X]", result);
  return SUCCEEDED(result);
}

void Decision::LogTriplet(const char16_t* line, const text::Address& recipient) const {
  LogInfo(context_, line, ip_, sender_, recipient.text());
}

}  // namespace greylisting
