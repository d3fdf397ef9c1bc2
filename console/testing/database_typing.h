// Typing a test's PostgreSQL server into the fields of a database.
#pragma once

#include "platform/ado/ado.h"
#include "platform/testing/database_server.h"
#include "platform/text/convert.h"
#include "platform/ui/user.h"

namespace console {

// Its password has no blank, which the console would refuse, and all that has a meaning in a connection string.
class TypedServer : public testing_support::DatabaseServer {
 public:
  static constexpr char16_t kTypedPassword[] = u"a;Password=\"b\"";

  TypedServer() : connection_(ado::NewConnection()) {
    connection_->Open(ConnectionString());
    connection_->ExecuteNative("ALTER ROLE CURRENT_USER PASSWORD '" + text::ToUtf8(kTypedPassword) + "'");
  }

  void TypeInto(ui::Dialog& dialog) const {
    ui::user::Type(dialog.Combo(1030), text::FromUtf8(address()));
    ui::user::Type(dialog.Edit(1031), text::FromUtf8(kUser));
    ui::user::Type(dialog.Edit(1032), kTypedPassword);
    ui::user::Type(dialog.Combo(1033), text::FromUtf8(kDatabase));
  }

  const com::Ptr<_Connection>& connection() const { return connection_; }

 private:
  const com::Ptr<_Connection> connection_;
};

}  // namespace console
