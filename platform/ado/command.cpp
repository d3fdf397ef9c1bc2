#include "platform/ado/recordset.h"
#include "platform/ado/sql.h"

namespace ado {
namespace {

class CCommand final : public Object<_Command> {
 public:
  CCommand(com::Ptr<CConnection> connection, std::u16string_view statement)
      : connection_(std::move(connection)), sql_(ToSqlite(statement)) {}

  com::Ptr<_Recordset> Execute(const std::vector<com::Variant>& values, LONG* affected) override {
    return RunQuery({.connection = connection_, .sql = sql_, .values = values}, affected);
  }

 private:
  const com::Ptr<CConnection> connection_;
  const std::string sql_;
};

}  // namespace

com::Ptr<_Command> NewCommand(const com::Ptr<_Connection>& connection, std::u16string_view statement) {
  return com::Make<CCommand>(connection.As<CConnection>(), statement);
}

}  // namespace ado
