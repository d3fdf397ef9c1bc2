/*
 * Opens a connection only to see whether it can be opened, and keeps the outcome: TestConnection()
 * turns success or a caught error into a code and a text through SetError().
 */
#include "console/common/database_helper.h"

#include "platform/ado/ado.h"
#include "platform/ado/native_error.h"

namespace console {

bool CDatabaseHelper::TestConnection(std::u16string_view connection_string) {
  try {
    ado::NewConnection()->Open(connection_string);
    SetError(0, {});
    return true;
  } catch (const ado::NativeError& error) {
    // Keeps the provider's own number, by which TestDatabase() recognizes a missing file.
    SetError(error.number(), error.Description());
  } catch (const _com_error& error) {
    SetError(error.Error(), error.Description());
  }
  return false;
}

void CDatabaseHelper::SetError(LONG code, std::u16string_view text) {
  m_errorCode = code;
  m_errorText = text;
}

}  // namespace console
