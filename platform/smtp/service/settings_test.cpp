// What the service reads from the registry.
#include <gmock/gmock.h>

#include "platform/com/activation.h"
#include "platform/smtp/service.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace {

using testing::ElementsAre;

TEST(SettingsTest, ComeFromTheRegistry) {
  const testing_support::TestInstallation installation;
  sys::RegKey key;
  ASSERT_EQ(key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Test"), 0u);
  EXPECT_EQ(smtp::ReadServiceSettings(u"SOFTWARE\\Test").listen, "127.0.0.1:2525");
  EXPECT_EQ(smtp::ReadServiceSettings(u"SOFTWARE\\Missing").largest_message, 52'428'800u);
  key.SetText(u"listen", u"[::]:25");
  key.SetText(u"RelayNetworks", u" 10.0.0.0/8,::1 ,  192.0.2.7");
  key.SetNumber(u"QueueWorkers", 3);
  const smtp::ServiceSettings settings = smtp::ReadServiceSettings(u"SOFTWARE\\Test");
  EXPECT_EQ(settings.listen, "[::]:25");
  EXPECT_THAT(settings.relay_networks, ElementsAre("10.0.0.0/8", "::1", "192.0.2.7"));
  EXPECT_EQ(settings.queue_workers, 3u);
}

TEST(SettingsTest, ShowNoPassword) {
  const struct {
    const char* next_hop;
    const char* shown;
  } cases[] = {
      {"", ""},
      {"smtp://mail.example.org:25", "smtp://mail.example.org:25"},
      {"smtps://ann:p@ss@mail.example.org:465/x", "smtps://mail.example.org:465/x"},
      {"smtp://:pass@[::1]:25", "smtp://[::1]:25"},
  };
  for (const auto& c : cases) EXPECT_EQ(smtp::WithoutAccount(c.next_hop), c.shown);
}

TEST(SettingsTest, AHandlerThatCannotBeCreatedIsTold) {
  const testing_support::TestInstallation installation;
  const com::ClassEntry class_without_events = {sys::Guid("{11111111-0000-4000-8000-000000000001}"), u"Named Class",
                                                u"testing.Named.1", nullptr, nullptr};
  ASSERT_EQ(com::RegisterClasses({&class_without_events, 1}, u"activation_test_classes.dll"), S_OK);
  sys::RegKey key;
  key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Test\\Events");
  key.SetText(u"smtpinbounddata", u"{11111111-0000-4000-8000-000000000001}");
  key.SetText(u"outsink", u"no class");
  std::vector<std::string> lines;
  const smtp::EventHandlers handlers =
      smtp::LoadEventHandlers(u"SOFTWARE\\Test\\Events", [&](std::string_view line) { lines.emplace_back(line); });
  EXPECT_FALSE(handlers.data || handlers.submission || handlers.outbound);
  EXPECT_THAT(lines, ElementsAre(testing::HasSubstr("smtpinbounddata has no handler"),
                                 testing::HasSubstr("outsink has no handler")));
}

}  // namespace
