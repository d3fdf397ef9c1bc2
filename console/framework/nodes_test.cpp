// The tree as a whole, what the root finds at the start, and the nodes that lead to pages.
#include <regex>
#include <set>

#include "console/common/services.h"
#include "console/framework/page_conditions.h"
#include "console/framework/quarantine_node.h"
#include "console/testing/console_test.h"
#include "platform/net/url.h"
#include "platform/system/file.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Kind = ui::Pane::Kind;

// The fixture has a console that can be closed and opened again within one test, so a test changes
// the registry, the database or the services first and then looks at what a new console makes of
// them.
class NodesTest : public ConsoleTest {
 protected:
  // Creates the key where it is missing, so a test can write a value without preparing the path to
  // it.
  static sys::RegKey Key(const std::u16string& below_product) {
    sys::RegKey key;
    key.Create(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\" + below_product);
    return key;
  }

  // The service counts as running as long as its host stays in running_; clearing that list ends
  // it.
  void Run(const char16_t* service) {
    running_.push_back(std::make_unique<sys::ServiceHost>(service, [](DWORD) {}));
    running_.back()->Report({.state = SERVICE_RUNNING});
  }

  // Those of a console that opens now.
  std::vector<int> Notices() {
    // The order matters: the old console has to be gone before its notices are cleared, and only
    // then does frame() open the new one, whose notices are counted.
    CloseConsole();
    host_.notices.clear();
    frame();
    std::vector<int> ids;
    for (const ui::Box& notice : host_.notices) ids.push_back(notice.id);
    return ids;
  }

  // What a console that opens now shows for the node; empty for a message.
  std::string AddressOf(const std::string& path) {
    CloseConsole();
    Select(path);
    return text::ToUtf8(frame().pane().address);
  }

  // Goes depth first, selecting each item before its children. The nested traces give the path to
  // the node that a failed check belongs to.
  void Visit(const ui::TreeItem& item, const std::function<void(const ui::Pane&)>& check) {
    SCOPED_TRACE(text::ToUtf8(item.name));
    frame().Select(item);
    check(frame().pane());
    for (const auto& child : item.children) Visit(*child, check);
  }

  std::vector<std::unique_ptr<sys::ServiceHost>> running_;
};

TEST_F(NodesTest, AHealthyInstallationOpensOnTheStartPageAndStaysSilent) {
  // With one of the three missing there would be a notice, and the check for silence at the end
  // would fail.
  for (const char16_t* service : {kMailService, kAttendantService, kTaskService}) Run(service);
  // Nobody has selected this node: the root passes its first showing on to it.
  EXPECT_EQ(frame().selected().name, u"Start page");
  std::set<std::u16string> explanations;
  Visit(frame().root(), [&](const ui::Pane& pane) {
    EXPECT_NE(frame().status(), u"");
    // Pages have no text of their own to compare; the checks below are for messages and lists of
    // children.
    if (pane.kind == Kind::kPage) return;
    EXPECT_TRUE(explanations.insert(pane.body).second) << "another node has this text";
    // Both directions count: a message has the information icon, and a list must not have it.
    EXPECT_EQ(pane.icon == Icon_Information, pane.kind == Kind::kMessage);
  });
  EXPECT_THAT(host_.notices, IsEmpty());
  EXPECT_THAT(ErrorLines(), IsEmpty());
}

TEST_F(NodesTest, EveryLocalPageIsThereAndItsLinksLeadToNodes) {
  // Takes what follows "console:" up to a fragment, the end of the tag or the closing quote. It is
  // an escaped path in the tree, hence UnescapeUrl below.
  const std::regex link("console:([^#>\"]*)");
  size_t links = 0;
  Visit(frame().root(), [&](const ui::Pane& pane) {
    if (pane.kind != Kind::kPage) return;
    const std::string page(ui::DefaultResources().File(sys::FileNameOf(text::ToUtf8(pane.address))));
    for (std::sregex_iterator found(page.begin(), page.end(), link), end; found != end; ++found, ++links)
      EXPECT_TRUE(frame().Find(text::FromUtf8(net::UnescapeUrl(found->str(1))))) << found->str();
  });
  // Without a lower bound the test would also pass if the pattern matched nothing at all.
  EXPECT_GE(links, 4u);
}

TEST_F(NodesTest, AStoppedMailServerIsTheOnlyNotice) {
  // The other two services are not running either, but while the mail service is stopped only its
  // own notice appears.
  EXPECT_THAT(Notices(), ElementsAre(521));
  Run(kMailService);
  // A notice that changes is appended to the list under the same id, so the loop waits for the
  // length and not for a new id.
  ui::Loop::RunUntil([this] { return host_.notices.size() == 2; });
  EXPECT_EQ(host_.notices[1].id, 521);
  EXPECT_EQ(host_.notices[1].text, u"") << "it has gone";
  // Ends the mail service, which has to bring the notice back without a new console.
  running_.clear();
  ui::Loop::RunUntil([this] { return host_.notices.size() == 3; });
  EXPECT_EQ(host_.notices[2].text, ui::Text(521)) << "it is back";
  Run(kMailService);
  Run(kTaskService);
  EXPECT_THAT(Notices(), ElementsAre(610));

  // The configuration is read first and written back whole, so that only the start type differs.
  sys::ServiceConfig attendant;
  sys::QueryServiceConfig(kAttendantService, &attendant);
  attendant.start_type = SERVICE_DISABLED;
  sys::ChangeServiceConfig(kAttendantService, attendant);
  EXPECT_THAT(Notices(), ElementsAre(609, 610));
}

// 3 and 4 run in transport: they have no bindings, and their global actions depend on the mailbox
// role, so {3, 0} has none and {4, -1} has them. For the others any mode but 0 is enough, even the
// unknown 9.
TEST_F(NodesTest, TheKindOfMailServerDecidesAboutPagesAndServices) {
  const struct {
    int modexch, mailbox_server;
    bool global_actions, bindings;
  } kCases[] = {
      {0, -1, false, true}, {2, 0, true, true}, {3, 0, false, false}, {4, -1, true, false}, {9, 0, true, true}};
  const CSnapinNode node({});
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.modexch);
    // The number is kept in two places, the registry and tb_exchenv, and both have to agree for a
    // row to make sense.
    Key(u"Config").SetNumber(u"modexch", row.modexch);
    config_->Execute(
        text::Format(u"UPDATE tb_exchenv SET modexch = %d, ismailboxserver = %d", row.modexch, row.mailbox_server));
    // The notice about the mail service is expected once where there are bindings and not at all
    // in transport.
    EXPECT_EQ(std::ranges::count(Notices(), 521), row.bindings);
    EXPECT_EQ(HasGlobalActions(node), row.global_actions);
    EXPECT_EQ(HasBindings(node), row.bindings);
  }
  // Of the five values only 9 lies outside the list of platforms, so one line is logged in all.
  EXPECT_THAT(ErrorLines(), ElementsAre(HasSubstr("No valid F_EXCHENV_MODEXCH value")));
}

TEST_F(NodesTest, AMissingDatabaseIsOneMessage) {
  // A user directory of this mode would be opened next; that no second box comes shows that the
  // root stops at the database.
  Key(u"Config").SetText(u"UserMode", u"AD");
  sys::DeleteFile(folder() + "/config.mdb");
  host_.ExpectBox(107);
  EXPECT_THAT(frame().root().children, IsEmpty());
  EXPECT_EQ(frame().pane().icon, Icon_Error);
  // Opening must not leave a new, empty database behind in place of the missing one.
  EXPECT_FALSE(sys::FileExists(folder() + "/config.mdb"));
}

TEST_F(NodesTest, ALockedDatabaseIsTriedAgainOnRequest) {
  // The test's own connection holds the lock. The first answer makes the console try again, the
  // second makes it give up, and no box 107 follows.
  config_->ExecuteNative("BEGIN EXCLUSIVE");
  host_.ExpectBox(20290, ui::kYes);
  host_.ExpectBox(20290, ui::kNo);
  EXPECT_EQ(frame().pane().icon, Icon_Error);
  CloseConsole();
  config_->ExecuteNative("ROLLBACK");
  EXPECT_TRUE(frame().Find(u"General/General settings"));
}

TEST_F(NodesTest, WithoutItsUsersTheConsoleStillOpens) {
  sys::DeleteFile(folder() + "/userlist.mdb");
  host_.ExpectBox(325);
  EXPECT_TRUE(frame().Find(u"General/General settings"));
}

TEST_F(NodesTest, MailArchivingCanBeHidden) {
  Key(u"Config").SetNumber(u"HideMailArchiving", 1);
  EXPECT_FALSE(frame().Find(u"Mail management/Mail archiving"));
  EXPECT_TRUE(frame().Find(u"Mail management/Disclaimers"));
}

TEST_F(NodesTest, AddressesOnTheWebTakeThePlaceOfLocalPages) {
  Key(u"Config").SetText(u"FeedbackHost", u"feedback.example.com");
  EXPECT_THAT(
      AddressOf("Feedback"),
      testing::MatchesRegex(R"(https://feedback.example.com/app/productfeedback/\?pid=QL15&vid=1&build=[1-9][0-9]*)"));
  Key(u"StandardSchema\\QL\\NodeWebsites").SetText(u"Orvel Ledgerbox", u"https://example.com/archive");
  EXPECT_EQ(AddressOf("Mail management/Mail archiving/About the archive"), "https://example.com/archive");

  constexpr char kSearch[] = "Mail management/Mail archiving/Archive search";
  config_->Execute(u"UPDATE awi SET url = 'http://example.com/search'");
  EXPECT_EQ(AddressOf(kSearch), "http://example.com/search");
  // A path is no web address, so the pane falls back to its message and the address is empty.
  config_->Execute(u"UPDATE awi SET url = '/etc/passwd'");
  EXPECT_EQ(AddressOf(kSearch), "");
}

TEST_F(NodesTest, TheQuarantineLeadsToItsSiteOnlyWhenThatIsKnown) {
  constexpr char kQuarantine[] = "Anti-spam/Quarantine";
  EXPECT_EQ(AddressOf(kQuarantine), "");
  // With no site stored the node still holds the path of a local page, but does not lead there.
  EXPECT_EQ(text::ToUtf8(static_cast<CQuarantineNode*>(g_consoleSettings.m_quarantineWebNode)->m_url),
            folder() + "/Quarantine/wwwroot/NoQuarantine.html");

  // Site 7 is stored but has no address yet, so the pane stays a message.
  config_->Execute(u"UPDATE Quarantine SET SiteId = 7, VirtualDirName = 'our spam'");
  EXPECT_EQ(AddressOf(kQuarantine), "");
  EXPECT_EQ(frame().pane().kind, Kind::kMessage);

  Key(u"WebSites\\7").SetText(u"Url", u"https://example.com/");
  Key(u"WebSites\\7").SetText(u"Folder", u"/var/www");
  // The slash that ends the site's address is not doubled, and the space in the name is escaped.
  EXPECT_EQ(AddressOf(kQuarantine), "https://example.com/our%20spam/");
  CloseConsole();
  EXPECT_EQ(g_consoleSettings.m_quarantineWebNode, nullptr);
}

}  // namespace
}  // namespace console
