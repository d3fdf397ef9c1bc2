// A command: a statement or a procedure that is run with values, as often as wanted.
#include "platform/ado/look_up.h"
#include "platform/ado/recordset.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

// The command's own members don't change after construction, so one run leaves nothing in them for
// the next. Holding the connection keeps it alive as long as the command.
class CCommand final : public Object<_Command> {
 public:
  CCommand(const com::Ptr<_Connection>& connection, std::u16string_view text, Request::Kind kind)
      : connection_(connection.As<CConnection>()), text_(text::ToUtf8(text)), kind_(kind) {}

  com::Ptr<_Recordset> Execute(const std::vector<com::Variant>& values, LONG* affected) override {
    return RunQuery(connection_, {.text = text_, .values = values, .kind = kind_}, affected);
  }

 private:
  const com::Ptr<CConnection> connection_;
  const std::string text_;
  const Request::Kind kind_;
};

}  // namespace

com::Ptr<_Command> NewCommand(const com::Ptr<_Connection>& connection, std::u16string_view statement) {
  return com::Make<CCommand>(connection, statement, Request::kStatement);
}

// The same class serves both; only the kind tells RunQuery that the text is a procedure's name and
// not a statement.
com::Ptr<_Command> NewProcedureCall(const com::Ptr<_Connection>& connection, std::u16string_view name) {
  return com::Make<CCommand>(connection, name, Request::kProcedure);
}

// Runs once without a command object, marked as a look-up. The kind keeps its default, and no
// count of affected rows is asked for.
com::Ptr<_Recordset> LookUp(const com::Ptr<_Connection>& connection, std::u16string_view statement,
                            const std::vector<com::Variant>& values) {
  return RunQuery(connection.As<CConnection>(), {.text = text::ToUtf8(statement), .values = values, .is_look_up = true},
                  nullptr);
}

bool MayHave(const com::Ptr<_Connection>& connection, std::u16string_view table, std::u16string_view column,
             const std::vector<std::u16string>& texts) {
  // Use holds the connection's lock while the provider answers, so this waits for another thread's
  // transaction and throws if the connection is closed.
  return connection.As<CConnection>()->Use(
      [&](Provider& provider) { return provider.MayHave(text::ToUtf8(table), text::ToUtf8(column), texts); });
}

}  // namespace ado
