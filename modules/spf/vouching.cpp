/*
 * Tells other modules whether SPF lets the server that brought a mail send for its domain. The
 * first call of IsVouchedFor leaves a Question in the mail's bag and returns nothing; once that
 * has been asked, a later call finds the answer there. The name server is shared between refreshes
 * and questions, under a lock.
 */
#include "modules/spf/vouching.h"

#include "modules/framework/dns_server.h"
#include "modules/framework/exception.h"
#include "modules/framework/findings.h"
#include "mta/bag.h"
#include "mta/properties.h"
#include "platform/text/convert.h"

namespace spf {
namespace {

// Holds a reference to the Vouching, which must therefore outlive it; the query and the author are
// its own copies.
struct Question final : framework::Questions {
  Question(const Vouching& its_vouching, Query its_query, std::string its_author)
      : vouching(its_vouching), query(std::move(its_query)), author(std::move(its_author)) {}
  void Ask() override {
    Result result = vouching.Ask(query);
    // Only kNone leads on to the author; a kFail of the envelope's domain stands. An evaluation
    // without a result also arrives as kNone.
    if (result == Result::kNone) {
      query.sender = author;
      result = vouching.Ask(query);
    }
    is_vouched_for = result == Result::kPass;
  }

  const Vouching& vouching;
  Query query;
  const std::string author;
  bool is_vouched_for = false;
};

// Nothing for a mail that was written on this machine.
std::optional<std::u16string> ServerOf(framework::CMessageWrapper& message) try {
  return *message.ConnectingIP();
} catch (const framework::HResultException&) {
  return std::nullopt;
}

}  // namespace

void Vouching::Refresh(const com::Ptr<_Connection>& config) {
  // Read before the lock is taken, so an exception leaves the old server and a slow database holds
  // up no question.
  std::string server = framework::ReadDnsServer(config).value_or(framework::DnsServerSetting()).server();
  const std::lock_guard hold(lock_);
  dns_server_ = std::move(server);
}

Result Vouching::Ask(const Query& query) const {
  std::unique_lock hold(lock_);
  const LookupSettings settings = {.dns_server = dns_server_};
  // The evaluation waits for name servers and works on its own copy, so a refresh need not wait
  // for it.
  hold.unlock();
  return Evaluate(query, settings, log_).value_or(Result::kNone);
}

std::optional<bool> Vouching::IsVouchedFor(framework::CMessageWrapper& message, const text::Address& author) const {
  if (const auto* const asked = framework::FindingsIn<Question>(message.bag())) return asked->is_vouched_for;
  const std::optional<std::u16string> server = ServerOf(message);
  // Without a connecting server there is nobody to vouch for, and no question is left.
  if (!server) return false;
  Query query = {.ip = text::ToAnsi(*server), .sender = message.SmtpSender()->utf8()};
  // The HELO name is that of the connection, and so says nothing about another server that the Received lines name.
  if (text::ToAnsi(ReadText(message.bag(), ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS)) == query.ip)
    query.helo = text::ToAnsi(*message.HeloDomain());
  framework::LeaveQuestions(message.bag(), com::Make<Question>(*this, std::move(query), author.utf8()));
  return std::nullopt;
}

}  // namespace spf
