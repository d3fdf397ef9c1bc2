// The way of a message through the engine, seen from outside: what a caller gives and what it gets back.
#include <gmock/gmock.h>

#include "mta/module.h"
#include "mta/properties.h"
#include "mta/testing/engine.h"

namespace {

using namespace mta_testing;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr char kMail[] = "Message-ID: <1@example.com>\r\nSubject: hello\r\n\r\nbody\r\n";

class EngineTest : public testing::Test {
 protected:
  EngineInstallation installation_;
};

TEST_F(EngineTest, RunsAMessageThroughItsModules) {
  TestEngine engine({{.name = "first"}, {.name = "second", .result = kModuleDelete}});
  ASSERT_EQ(engine.started(), S_OK) << installation_.Log();
  TestMessage message(engine, {.text = kMail});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_EQ(message.flags(), kEngineDelete);
  EXPECT_THAT(engine.script().calls, ElementsAre("first InitContext", "second InitContext", "first InitMessage",
                                                 "first ProcessMessage", "first UnInitMessage", "second InitMessage",
                                                 "second ProcessMessage", "second UnInitMessage"));
}

}  // namespace
