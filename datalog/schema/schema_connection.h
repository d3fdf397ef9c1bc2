// An open logging database, with the few steps of which all work on its schema is made. A look-up that cannot read
// raises a _com_error, so that it is never taken for an empty or old database; a change that fails is logged.
#pragma once

#include <memory>
#include <string_view>

#include "datalog/backend_settings.h"

namespace datalog {

class SchemaConnection {
 public:
  SchemaConnection(const CDatalogLogContext& log, const BackendSettings& backend, const ado::Options& options);

  const CDatalogLogContext& log() const { return log_; }
  BackendKind kind() const { return kind_; }
  bool is_server() const { return kind_ == BackendKind::kServer; }

  // Waits until nobody else changes the schema. Only what is looked up after that still holds at the commit.
  std::unique_ptr<ado::Transaction> BeginChange() const;

  bool TableFound(std::u16string_view name) const;      // or a view; with regard to case
  bool ProcedureFound(std::u16string_view name) const;  // in any case
  com::Ptr<_Recordset> OpenColumnsSchema(std::u16string_view table) const;
  bool ColumnFound(const com::Ptr<_Recordset>& columns, std::u16string_view table, std::u16string_view column,
                   LONG type_indicator) const;

  bool ExecuteSQLCommand(std::u16string_view statement) const;  // in the dialect that both kinds take
  bool ExecuteNative(std::string_view script) const;            // in the kind's own SQL

  LONG ReadVersion(const char16_t* identity) const;  // 0 when none is stored
  bool WriteVersion(const char16_t* identity, LONG version) const;

  // Passes the outcome of a step on, and logs this when it has failed.
  template <class... T>
  bool Expect(bool has_succeeded, const char16_t* failure, const T&... values) const {
    if (!has_succeeded) log_.Error(failure, values...);
    return has_succeeded;
  }

 private:
  bool Execute(const std::function<void()>& statement) const;

  const CDatalogLogContext& log_;
  const BackendKind kind_;
  const com::Ptr<_Connection> connection_;
};

constexpr char16_t kStatementFailed[] = u"ExecuteSQLCommand function failed.";

}  // namespace datalog
