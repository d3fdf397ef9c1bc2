// What a recipient's look-up costs: beside libldap alone, with few users and many, and in mails with one recipient and
// a hundred. The two sides of each figure take turns, and the best round of each counts.
#include <ldap.h>

#include <cstdio>

#include "mta/testing/engine.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using testing_support::DirectoryServer;
using Step = std::function<void(int number)>;

constexpr int kFew = 1000, kMany = 100'000;
constexpr int kRounds = 30, kSteps = 100;

void Compare(const char* figure, const Step& step, const Step& base, double target, int parts_of_step = 1) {
  double best[] = {1e12, 1e12};
  for (int round = 0; round < kRounds; ++round) {
    for (const int side : {0, 1}) {
      const int steps = side ? kSteps : kSteps / parts_of_step;
      const double milliseconds = testing_support::Milliseconds([&] {
        for (int i = 0; i < steps; ++i) (side ? base : step)(round * kSteps + i);
      });
      best[side] = std::min(best[side], milliseconds * 1000 / kSteps);
    }
  }
  std::printf("%-56s %7.1f us / %7.1f us = %4.2f, target %.1f: %s\n", figure, best[0], best[1], best[0] / best[1],
              target, best[0] / best[1] <= target ? "met" : "MISSED");
}

// Spread over all users; with a name other than "user" it is nobody's.
std::string Address(int number, int users, const char* name = "user") {
  return text::Format("%s%d@localhost", name, number * 7919 % users);
}

std::string Entries(int users) {
  std::string entries;
  for (int i = 0; i < users; ++i)
    entries += DirectoryServer::User(std::to_string(i), "mail: " + Address(i, users) + "\n");
  return entries;
}

com::Ptr<_Connection> Connect(const std::string& file) {
  return ado::OpenFile(file);
}

com::Ptr<IUserLookups> UserList(const std::string& folder, int users) {
  const std::string file = folder + "/users" + std::to_string(users) + ".mdb";
  ado::NewJetEngine()->CopyDatabase(folder + "/userlist.mdb", file);
  const auto connection = Connect(file);
  ado::Transaction transaction(connection);
  const auto insert = ado::NewCommand(connection, u"INSERT INTO usertable VALUES (?, ?)");
  for (int i = 0; i < users; ++i) insert->Execute({com::Variant(i), com::Variant(text::FromUtf8(Address(i, users)))});
  transaction.Commit();
  com::Ptr<IORVELDB> list;
  com::Check(ORVELULGetObject(u"ADO", IORVELDB::kId, list.OutVoid()));
  com::CheckDescribed(list->Open(0, text::Format(u"DBPATH=%S", file).c_str()));
  return list.As<IUserLookups>();
}

com::Ptr<IUserLookups> Directory(const DirectoryServer& server) {
  const auto directory = com::Create<IORVELDB>(CLSID_LDAPUL);
  com::CheckDescribed(directory->Open(0, text::Format(u"server=127.0.0.1;port=%d", server.port()).c_str()));
  return directory.As<IUserLookups>();
}

Step LookUp(const com::Ptr<IUserLookups>& lookups, int users, const char* name = "user") {
  return [=](int number) {
    com::Ptr<IUserEntry> user;
    const std::u16string address = text::FromUtf8(Address(number, users, name));
    com::CheckDescribed(lookups->FindUser(kUserByRecipient, address.c_str(), user.Out()));
    if (bool(user) != address.starts_with(u"user")) throw std::runtime_error("a wrong answer");
  };
}

Step SearchDirectly(const DirectoryServer& server, int users, const char* name = "user") {
  LDAP* handle = nullptr;
  ldap_initialize(&handle, server.Url().c_str());
  const int version = LDAP_VERSION3;
  ldap_set_option(handle, LDAP_OPT_PROTOCOL_VERSION, &version);
  const std::shared_ptr<LDAP> connection(handle, [](LDAP* it) { ldap_unbind_ext(it, nullptr, nullptr); });
  return [=](int number) {
    const std::string address = Address(number, users, name);
    const std::string filter =
        "(|(mail=" + address + ")(mailLocalAddress=" + address + ")(proxyAddresses=smtp:" + address + "))";
    const char* attributes[] = {"objectClass", "objectGUID", "objectSid", "entryUUID", "cn", "mail", nullptr};
    LDAPMessage* answer = nullptr;
    const int code = ldap_search_ext_s(connection.get(), DirectoryServer::kBase, LDAP_SCOPE_SUBTREE, filter.c_str(),
                                       const_cast<char**>(attributes), false, nullptr, nullptr, nullptr, 1, &answer);
    ldap_msgfree(answer);
    if (code != LDAP_SUCCESS) throw std::runtime_error(ldap_err2string(code));
  };
}

Step Scan(const mta_testing::TestEngine& engine, int recipients) {
  return [&engine, recipients](int number) {
    mta_testing::Mail mail = {.text = "Message-ID: <x@y>\r\n\r\n", .recipients = {}};
    for (int i = 0; i < recipients; ++i) mail.recipients.push_back(Address(number + i, kFew));
    mta_testing::TestMessage message(engine, mail);
    if (message.Process() != S_OK || message.flags()) throw std::runtime_error("a good mail was stopped");
  };
}

}  // namespace

int main() {
  const mta_testing::EngineInstallation installation;
  const DirectoryServer few({.entries = Entries(kFew)}), many({.entries = Entries(kMany)});
  const auto small = Directory(few), large = Directory(many);
  Compare("a known recipient / libldap alone", LookUp(small, kFew), SearchDirectly(few, kFew), 1.5);
  Compare("an unknown one / libldap alone", LookUp(small, kFew, "x"), SearchDirectly(few, kFew, "x"), 1.5);
  Compare("directory, known: 100,000 users / 1,000", LookUp(large, kMany), LookUp(small, kFew), 2);
  Compare("directory, unknown: 100,000 users / 1,000", LookUp(large, kMany, "x"), LookUp(small, kFew, "x"), 2);

  const auto short_list = UserList(installation.folder(), kFew), long_list = UserList(installation.folder(), kMany);
  Compare("user list, known: 100,000 users / 1,000", LookUp(long_list, kMany), LookUp(short_list, kFew), 2);
  Compare("user list, unknown: 100,000 users / 1,000", LookUp(long_list, kMany, "x"), LookUp(short_list, kFew, "x"), 2);

  const auto configuration = Connect(installation.folder() + "/config.mdb");
  configuration->Execute(few.SettingsStatement() + u", enabled = 1");
  configuration->Execute(u"UPDATE recipcheck SET enabled = 1");
  const mta_testing::TestEngine engine({}, kSourceEndOfData, {"recipcheck"});
  Compare("a recipient among 100 / a mail with one", Scan(engine, 100), Scan(engine, 1), 1, 100);
}
