// Look-ups in a real LDAP server, and in servers that are dead, silent or not to be trusted.
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <ldap.h>

#include <thread>

#include "common/passwords/passwords.h"
#include "outside/userlocator/ldap_settings.h"
#include "outside/userlocator/userlocator.h"
#include "platform/ado/open_file.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/testing/clock.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/distant_server.h"
#include "platform/testing/installation.h"
#include "platform/testing/line_socket.h"
#include "platform/testing/loopback.h"
#include "platform/testing/scripted_directory.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using testing::AllOf;
using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;
using testing::UnorderedElementsAre;
using testing_support::ScriptedDirectory;
using Server = testing_support::DirectoryServer;
namespace ldap = testing_support::ldap;

const std::string kAnn = Server::User("ann", "mail: Ann@example.org\n");
const std::string kPeople =
    Server::User("ann",
                 "mail: Ann@example.org\nmailLocalAddress: a@example.org\nmailLocalAddress: both@example.org\n"
                 "o: Example\ndepartmentNumber: 7\nlabeledURI: http://ann\nstreet: Weg 1\ntitle: Chefköchin\n"
                 "memberOf: cn=Windows,dc=example,dc=org\nmemberOf: CN=staff, dc=example,dc=org\n"
                 "memberOf: cn=gone,dc=example,dc=org\n") +
    Server::User("bob",
                 "mail: bob@example.org\nmailLocalAddress: both@example.org\nmailLocalAddress: ann@example.org\n"
                 "proxyAddresses: SMTP:robert@example.org\nproxyAddresses: sip:phone@example.org\n"
                 "legacyExchangeDN: /o=Org/cn=bob\ncompany: Windows\no: Usual\n"
                 "objectGUID:: ABEiM0RVZneImaq7zN3u/w==\nobjectSid:: AQI=\n") +
    Server::User("twin1", "mail: twin@example.org\n") + Server::User("twin2", "mail: twin@example.org\n") +
    Server::User("o(neil)*", "mail: (o)*\\@example.org\n") +
    Server::Group("staff", {"ann", "o(neil)*"}, "mail: staff@example.org\n") +
    "dn: cn=Windows,dc=example,dc=org\nobjectClass: group\ncn: Windows\nobjectSid:: AQUAKg==\n"
    "objectGUID:: /xEiM0RVZneImaq7zN3u/w==\n\n"
    "dn: cn=unique,dc=example,dc=org\nobjectClass: groupOfUniqueNames\ncn: unique\n"
    "uniqueMember: uid=ann,dc=example,dc=org\n\n"
    "dn: cn=Posix,dc=example,dc=org\nobjectClass: posixGroup\ncn: Posix\ngidNumber: 7\nmemberUid: ann\n\n";

// A step's result, or "failed: " and the description.
template <class Step>
std::string Outcome(Step step) {
  try {
    return step();
  } catch (const _com_error& error) {
    return "failed: " + text::ToUtf8(error.Description());
  }
}

std::string Property(const com::Ptr<IUserEntry>& entry, const char16_t* name) {
  com::Variant value;
  com::CheckDescribed(entry->Open());
  return entry->GetProperty(name, &value) == kUserPropertyMissing ? "missing" : text::ToUtf8(value.Text());
}

std::string Id(const com::Ptr<IUserEntry>& entry) {
  com::Bstr id;
  com::CheckDescribed(entry->GetId(id.Out()));
  return text::ToUtf8(id.view());
}

std::vector<std::string> Names(const com::Ptr<IUserEntryEnum>& entries) {
  std::vector<std::string> names;
  for (com::Ptr<IUserEntry> entry; entries->Next(1, entry.Out(), nullptr) == S_OK;) {
    names.push_back(Property(entry, u"cn"));
  }
  return names;
}

class DirectoryTest : public testing::Test {
 protected:
  // A new object, which is asked from then on.
  std::string Open(const Server& server, const std::string& more = "") { return Open(server.port(), more); }
  std::string Open(int port, const std::string& more) {
    lookups_ = com::Create<IUserLookups>(CLSID_LDAPUL);
    const std::u16string connection = text::Format(u"server=127.0.0.1;port=%d%S", port, more);
    return Outcome([&] { return com::CheckDescribed(lookups_.As<IORVELDB>()->Open(0, connection.c_str())), "open"; });
  }

  com::Ptr<IUserEntry> Entry(LONG kind, const std::string& name) {
    com::Ptr<IUserEntry> entry;
    com::CheckDescribed(lookups_->FindUser(kind, text::FromUtf8(name).c_str(), entry.Out()));
    return entry;
  }
  std::string Find(LONG kind = kUserByRecipient, const std::string& name = "ann@example.org") {
    return Outcome([&] {
      const auto entry = Entry(kind, name);
      return entry ? Property(entry, u"cn") : "nobody";
    });
  }
  std::vector<std::string> FindAll(LONG options, const char16_t* pattern, HRESULT expected = S_OK) {
    com::Ptr<IUserEntryEnum> entries;
    EXPECT_EQ(lookups_->FindUsers(options, pattern, entries.Out()), expected);
    return Names(entries);
  }

  const testing_support::TestInstallation installation_;
  testing_support::TestClock clock_;
  com::Ptr<IUserLookups> lookups_;
};

TEST_F(DirectoryTest, FindsEntriesByEachKindOfName) {
  const Server server({.entries = kPeople});
  ASSERT_EQ(Open(server), "open");
  const struct {
    LONG kind;
    std::string name;
    const char* found;
  } cases[] = {
      {kUserByRecipient, "BOB@Example.org", "bob"},
      {kUserByRecipient, "a@example.org", "ann"},
      {kUserByRecipient, "Robert@example.org", "bob"},
      {kUserByRecipient, "phone@example.org", "nobody"},
      {kUserByRecipient, "staff@example.org", "staff"},
      {kUserByRecipient, "twin@example.org", "twin1"},
      {kUserByRecipient, "(o)*\\@example.org", "o(neil)*"},
      {kUserByRecipient, "*@example.org", "nobody"},
      {kUserByRecipient, "x)(mail=*", "nobody"},
      {kUserByRecipient, "jürgen@example.org", "nobody"},
      {kUserByRecipient, std::string(1'000'000, 'x'), "nobody"},
      {kUserByAddress, "ANN@example.org", "ann"},
      {kUserByAddress, "robert@example.org", "bob"},
      {kUserByAddress, "both@example.org", "nobody"},
      {kUserByAddress, "twin@example.org", "nobody"},
      {kUserByDistinguishedName, Server::NameOf("bob"), "bob"},
      {kUserByDistinguishedName, Server::NameOf("eve"), "nobody"},
      {kUserByDistinguishedName, "no name", "nobody"},
      {kUserByDistinguishedName, "", "nobody"},
      {kUserByExchangeAddress, "/O=ORG/CN=BOB", "bob"},
      {kUserById, "00112233445566778899aabbccddeeff", "bob"},
      {kUserById, "SID=0105002a", "Windows"},
      {kUserById, Id(Entry(kUserByAddress, "staff@example.org")), "staff"},
      {kUserById, "*", "nobody"},
  };
  for (const auto& c : cases) EXPECT_EQ(Find(c.kind, c.name), c.found) << c.name.substr(0, 80);

  server.Change(Server::User("new", "mail: new@example.org\n"));
  const std::string id = Id(Entry(kUserByRecipient, "new@example.org"));
  EXPECT_THAT(id, MatchesRegex("[0-9a-f]{32}"));
  server.Change("dn: " + Server::NameOf("new") + "\nchangetype: modrdn\nnewrdn: uid=old\ndeleteoldrdn: 1\n");
  EXPECT_EQ(Property(Entry(kUserById, id), u"distinguishedName"), Server::NameOf("old"));
}

TEST_F(DirectoryTest, TellsPropertiesAndGroups) {
  const Server server({.entries = kPeople});
  ASSERT_EQ(Open(server, ";basedn=dc=example,dc=org"), "open");
  const auto ann = Entry(kUserByAddress, "ann@example.org"), bob = Entry(kUserByAddress, "bob@example.org");
  const std::pair<const char16_t*, const char*> properties[] = {
      {u"MAIL", "Ann@example.org"}, {u"title", "Chefköchin"},       {u"company", "Example"},
      {u"department", "7"},         {u"wWWHomePage", "http://ann"}, {u"streetAddress", "Weg 1"},
      {u"displayName", "ann"},      {u"sAMAccountName", "ann"},     {u"legacyExchangeDN", "missing"},
  };
  for (const auto& [name, value] : properties) EXPECT_EQ(Property(ann, name), value);
  EXPECT_EQ(Property(bob, u"company"), "Windows");
  EXPECT_EQ(Id(bob), "00112233445566778899aabbccddeeff");
  EXPECT_EQ(Id(Entry(kUserByDistinguishedName, "cn=Windows,dc=example,dc=org")), "SID=0105002a");

  com::Ptr<IUserEntryEnum> groups;
  ASSERT_EQ(ann->GetAssociatedUOs(kGroupsOfUser, groups.Out()), S_OK);
  EXPECT_THAT(Names(groups), ElementsAre("Posix", "staff", "unique", "Windows"));
  groups->Reset();
  EXPECT_THAT(Names(groups), SizeIs(4));
  ASSERT_EQ(Entry(kUserByAddress, "(o)*\\@example.org")->GetAssociatedUOs(kGroupsOfUser, groups.Out()), S_OK);
  EXPECT_THAT(Names(groups), ElementsAre("staff"));

  EXPECT_THAT(FindAll(kFindUsers, u" "), SizeIs(5));
  EXPECT_THAT(FindAll(kFindGroups, u""), SizeIs(4));
  EXPECT_THAT(FindAll(kFindUsers | kFindGroups, u"WIN"), UnorderedElementsAre("twin1", "twin2", "Windows"));
  EXPECT_THAT(FindAll(kFindUsers, u"*"), ElementsAre("o(neil)*"));
}

TEST_F(DirectoryTest, ListsBeyondTheSizeLimitWhereThatIsAllowed) {
  std::string users;
  for (int i = 0; i < 700; ++i) users += Server::User("user" + std::to_string(i));
  const Server server({.entries = users, .settings = "limits users size=300 size.prtotal=unlimited"});
  Open(server);
  EXPECT_THAT(FindAll(kFindUsers, u"", S_FALSE), SizeIs(500));
  Open(server, text::Format(";bind=simple;user=%s;password=%s", Server::kReader, Server::kPassword));
  EXPECT_THAT(FindAll(kFindUsers, u""), SizeIs(700));
}

TEST_F(DirectoryTest, AsksForManyRecipientsAtOnce) {
  const Server server({.entries = kPeople,
                       .settings = "access to attrs=mailLocalAddress by * search\n"
                                   "access to * by * read"});
  const testing_support::DistantServer distant(server.port(), {});
  Open(distant.port(), ";basedn=dc=example,dc=org");
  const std::string many(1'000'000, 'x');
  const struct {
    std::vector<std::string> addresses;
    std::vector<bool> known;
    int searches;
  } cases[] = {
      {{"ANN@example.org", "robert@example.org", "ann@example.org", "(o)*\\@example.org"}, {1, 1, 1, 1}, 1},
      {{"eve@example.org", "*@example.org", "", many, "x)(mail=*"}, {0, 0, 0, 0, 0}, 2},
      // The server keeps to itself by which address it has found ann.
      {{"bob@example.org", "a@example.org", "eve@example.org"}, {1, 1, 0}, 4},
      {{"staff@example.org"}, {1}, 1},
  };
  for (const auto& c : cases) {
    std::vector<std::u16string> addresses;
    for (const std::string& address : c.addresses) addresses.push_back(text::FromUtf8(address));
    std::vector<bool> known;
    const int before = distant.requests();
    com::CheckDescribed(lookups_->AreRecipients(addresses, &known));
    EXPECT_EQ(known, c.known) << c.addresses[0];
    EXPECT_EQ(distant.requests() - before, c.searches) << c.addresses[0];
  }
}

TEST_F(DirectoryTest, AsksOverAFewConnectionsSideBySide) {
  const Server server({.entries = kAnn});
  const testing_support::DistantServer distant(server.port(), std::chrono::milliseconds(100));
  Open(distant.port(), "");
  std::vector<std::jthread> threads;
  for (int i = 0; i < 100; ++i) threads.emplace_back([this] { EXPECT_EQ(Find(), "ann"); });
  threads.clear();
  EXPECT_GT(distant.connections(), 4);
  EXPECT_LE(distant.connections(), 16);
}

TEST_F(DirectoryTest, WaitsForAConnectionInUseWhenTheServerAllowsNoMore) {
  const Server server({.entries = kAnn});
  const testing_support::DistantServer distant(server.port(), std::chrono::milliseconds(20), 3);
  Open(distant.port(), "");
  const auto first = lookups_;
  Open(distant.port(), "");
  std::vector<std::jthread> threads;
  for (int i = 0; i < 100; ++i) {
    threads.emplace_back([&, i] {
      com::Ptr<IUserEntry> ann;
      EXPECT_EQ((i % 2 ? first : lookups_)->FindUser(kUserByAddress, u"ann@example.org", ann.Out()), S_OK);
    });
  }
  threads.clear();
  EXPECT_EQ(Find(), "ann");
}

// A search that would go on for ever, in small steps or in large ones.
TEST_F(DirectoryTest, GivesUpASearchWithoutAnEnd) {
  for (const size_t size : {0, 1'000'000}) {
    const std::string value = ldap::Attribute("cn", {std::string(size, 'x')});
    const ScriptedDirectory server({ldap::Entry("cn=ann", value), ldap::End(0, "", "more")});
    ASSERT_EQ(Open(server.port(), ";basedn=dc=example,dc=org"), "open");
    const auto ann = Entry(kUserByAddress, "ann@example.org");
    const std::string outcome = Outcome([&] {
      com::Ptr<IUserEntryEnum> groups;
      return com::CheckDescribed(ann->GetAssociatedUOs(kGroupsOfUser, groups.Out())), "groups";
    });
    EXPECT_THAT(outcome, AnyOf(HasSubstr("has no end"), HasSubstr("Timed out")));  // whatever comes first
  }
}

TEST_F(DirectoryTest, NeverTakesAFailureForNobody) {
  const Server server({.entries = kAnn,
                       .settings = "access to attrs=mail by users read\n"
                                   "access to * by * read"});
  const std::string account = text::Format(";bind=simple;user=%s;password=", Server::kReader);
  const std::pair<std::string, const char*> cases[] = {
      {account + "wrong secret", "Invalid credentials"},
      {account, "needs a password"},
      {";bind=gss", "'gss' is not supported"},
      {";bind=", "is not supported"},
      {";basedn=ou=none,dc=example,dc=org", "No such object"},
      {";ssl=1", "TLS"},
      {"", "no address at all"},
  };
  for (const auto& [settings, cause] : cases) {
    Open(server, settings);
    EXPECT_THAT(Find(), AllOf(StartsWith("failed"), HasSubstr(cause), Not(HasSubstr("secret"))));
  }
  Open(server, account + Server::kPassword);
  EXPECT_EQ(Find(), "ann");
  EXPECT_EQ(Find(kUserByRecipient, "eve@example.org"), "nobody");
  lookups_.As<IORVELDB>()->Close();
  EXPECT_THAT(Find(), StartsWith("failed"));
}

TEST_F(DirectoryTest, LeavesADeadServerAloneAndComesBack) {
  Server server({.entries = kAnn});
  server.Stop();
  EXPECT_THAT(Open(server), HasSubstr("Connection refused"));
  server.Start();
  clock_.Sleep(29'000);
  EXPECT_THAT(Find(), AllOf(HasSubstr("Not tried again"), HasSubstr("Connection refused")));
  clock_.Sleep(1000);
  EXPECT_EQ(Find(), "ann");

  server.Stop();
  server.Start();
  EXPECT_EQ(Find(), "ann") << "the connection was closed while it was idle";

  const auto other = lookups_;
  Open(server);
  server.Freeze();
  EXPECT_THAT(Find(), AllOf(HasSubstr("Timed out"), Not(HasSubstr("Not tried again"))));
  lookups_ = other;
  EXPECT_THAT(Find(), HasSubstr("Not tried again"));
  server.Thaw();
  clock_.Sleep(30'000);
  EXPECT_EQ(Find(), "ann");
}

TEST_F(DirectoryTest, SpeaksTlsAndGivesUpASilentHandshake) {
  Server server({.entries = kAnn, .certificate_name = "IP:127.0.0.1"});
  EXPECT_EQ(Open(server, ";ssl=1"), "open");
  EXPECT_EQ(Find(), "ann");
  server.Stop();
  server.Start();
  EXPECT_EQ(Find(), "ann");
  server.Freeze();
  EXPECT_THAT(Open(server, ";ssl=1"), HasSubstr("handshake"));
}

TEST_F(DirectoryTest, GivesUpATlsRecordThatComesInPart) {
  const testing_support::LineSocket listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const WORD port = testing_support::ListenOnLoopback(listener.descriptor());
  const std::jthread server([&] {
    const testing_support::LineSocket client(accept4(listener.descriptor(), nullptr, nullptr, SOCK_CLOEXEC));
    // The head of a record, and then its bytes too slowly for all to come.
    std::string_view next = "\x16\x03\x03\x01\x01";
    for (; send(client.descriptor(), next.data(), next.size(), MSG_NOSIGNAL) > 0; next = "x") {
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
    }
  });
  EXPECT_THAT(Open(port, ";ssl=1"), AllOf(HasSubstr("handshake"), HasSubstr("Timed out")));
}

TEST_F(DirectoryTest, ChecksTheCertificateEvenWhereLibldapWouldNot) {
  constexpr int kNever = LDAP_OPT_X_TLS_NEVER;
  ldap_set_option(nullptr, LDAP_OPT_X_TLS_REQUIRE_CERT, &kNever);
  const Server untrusted({.entries = kAnn, .certificate_name = "IP:127.0.0.1"});
  const Server misnamed({.entries = kAnn, .certificate_name = "DNS:other.example"});  // the only one that is trusted
  EXPECT_THAT(Open(untrusted, ";ssl=1"), HasSubstr("certificate"));
  EXPECT_THAT(Open(misnamed, ";ssl=1"), HasSubstr("certificate"));
}

TEST_F(DirectoryTest, TheModesAskTheConfiguredServerOnAnyThread) {
  const Server server({.entries = kPeople, .settings = "access to * by users read by * auth"});
  ASSERT_EQ(ORVELULGetObject(u"AD", IUserLookups::kId, lookups_.OutVoid()), S_OK);
  ASSERT_EQ(lookups_.As<IORVELDB>()->Open(0, u"directoryserver=ad"), S_OK);
  EXPECT_THAT(Find(), HasSubstr("No directory server is set"));

  ado::OpenConfiguration()->Execute(server.SettingsStatement());
  EXPECT_THAT(Find(), StartsWith("failed"));
  const std::u16string stored =
      passwords::ScramblePassword(ScrambleKey(passwords::Kind::kLdap), text::FromUtf8(Server::kPassword));
  ado::NewCommand(ado::OpenConfiguration(), u"UPDATE ldap_settings SET bind_method = 1, [user] = ?, [password] = ?")
      ->Execute({com::Variant(text::FromUtf8(Server::kReader)), com::Variant(stored)});
  std::vector<std::jthread> threads;
  for (const std::string name : {"bob", "staff", "bob", "staff"}) {
    threads.emplace_back([this, name] {
      for (int i = 0; i < 20; ++i) EXPECT_EQ(Find(kUserByAddress, name + "@example.org"), name);
    });
  }
}

TEST_F(DirectoryTest, WritesAndReadsConnectionTexts) {
  using namespace userlocator;
  const auto text_after = [&](std::u16string_view change) {
    ado::OpenConfiguration()->Execute(change);
    return ConnectionTextOf(*QueryLdapSettings(ado::OpenConfiguration()), [](auto, auto&) { ADD_FAILURE(); });
  };
  const std::u16string path = u";productpath=" + text::FromUtf8(installation_.folder());
  EXPECT_EQ(text_after(u"UPDATE ldap_settings SET server = 's', port = NULL, [user] = NULL, bind_method = 7").text,
            u"server=s;version=3;ssl=0;bind=" + path);
  const ConnectionText full = text_after(
      u"UPDATE ldap_settings SET port = 1, basedn = 'o=a;c=b', bind_method = 1, [user] = 'cn=c;o=d', "
      u"[password] = '#)'");
  EXPECT_EQ(full.shown,
            u"server=s;port=1;version=3;basedn=o=a;c=b;ssl=0;bind=simple;user=cn=c;o=d" + path + u";password=*****");
  EXPECT_EQ(ReadConnectionText(full.text + u";port=2;"),
            (LdapSettings{"s", "1", "3", "o=a;c=b", "0", "simple", "cn=c;o=d", "A;port=2;"}));
}

}  // namespace
