// A running engine with one database, as its tests use it.
#pragma once

#include <gtest/gtest.h>

#include "platform/ese/ese.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"

namespace ese_testing {

// The ids follow from the order in which MakeTable adds the columns; id 0 belongs to the table's
// own rowid.
constexpr JET_COLUMNID kIP = 1, kSender = 2, kNote = 3;

class EngineTest : public testing::Test {
 protected:
  // Each step needs what the one before it set up. The checks are EXPECT because gtest's ASSERT
  // returns from the function, which a constructor doesn't allow.
  EngineTest() {
    EXPECT_EQ(JetInit(), JET_errSuccess);
    EXPECT_EQ(JetBeginSession(&session_), JET_errSuccess);
    EXPECT_EQ(JetCreateDatabase(session_, path_, &database_), JET_errSuccess);
  }
  // The body runs before the members are destroyed, so the engine has ended when installation_
  // goes.
  ~EngineTest() override { JetTerm(); }

  // With the columns above; only the last one may be null.
  JET_TABLEID MakeTable(std::string_view name = "Triplets") {
    JET_TABLEID table = 0;
    JET_COLUMNID column = 0;
    EXPECT_EQ(JetCreateTable(database_, name, &table), JET_errSuccess);
    for (const char* text : {"IP", "Sender"})
      EXPECT_EQ(JetAddColumn(table, text, {.max_bytes = 320, .not_null = true}, &column), JET_errSuccess);
    EXPECT_EQ(JetAddColumn(table, "Note", {}, &column), JET_errSuccess);
    EXPECT_EQ(column, kNote);
    return table;
  }

  // The same table through another session, as another thread has it.
  JET_TABLEID OpenTableElsewhere(JET_SESID* session, std::string_view name = "Triplets") {
    JET_DBID database = 0;
    JET_TABLEID table = 0;
    EXPECT_EQ(JetBeginSession(session), JET_errSuccess);
    EXPECT_EQ(JetOpenDatabase(*session, path_, &database), JET_errSuccess);
    EXPECT_EQ(JetOpenTable(database, name, &table), JET_errSuccess);
    return table;
  }

  // Stops at the first negative result, which is an error; a positive one is a warning and lets
  // the row go on to JetUpdate.
  static JET_ERR Write(JET_TABLEID table, JET_PREP kind, std::vector<JET_SETCOLUMN> columns) {
    JET_ERR result = JetPrepareUpdate(table, kind);
    if (result >= 0) result = JetSetColumns(table, columns);
    return result < 0 ? result : JetUpdate(table);
  }
  static JET_ERR Insert(JET_TABLEID table, std::string_view ip, std::string_view sender) {
    return Write(table, JET_prepInsert, {{kIP, ip}, {kSender, sender}});
  }
  // Any result but success comes back as its number in text, so a failed comparison shows the
  // code.
  static std::string Read(JET_TABLEID table, JET_COLUMNID column = kSender) {
    std::string value;
    const JET_ERR result = JetRetrieveColumn(table, column, &value);
    return result == JET_errSuccess ? value : std::to_string(result);
  }

  const testing_support::TestInstallation installation_;
  // Built from installation_, so it must stay declared after it.
  const std::string path_ = sys::JoinPath(installation_.folder(), "lists.db");
  JET_SESID session_ = 0;
  JET_DBID database_ = 0;
};

}  // namespace ese_testing
