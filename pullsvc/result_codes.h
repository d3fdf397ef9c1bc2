// How a step of a visit to a mailbox has ended. 0 is success.
#pragma once

namespace pullsvc {

enum : int {
  POP3_E_BAD_PARAMETER = 90123001,
  POP3_E_HOST_NOT_FOUND = 90123003,
  POP3_E_CONNECTION_REFUSED = 90123004,
  POP3_E_SERVER_ERROR = 90123005,  // an error reply to STAT or LIST, or one that makes no sense
  POP3_E_UNEXPECTED = 90123006,
  POP3_E_AUTHENTICATION = 90123007,
  POP3_E_SOCKET = 90123009,  // also when the server has closed the connection
  POP3_E_TIMEOUT = 90123010,
  POP3_E_INVALID_SOCKET = 90123011,
  POP3_E_BAD_RETR_REPLY = 90123012,
  POP3_E_ALREADY_LOGGED_IN = 90123013,
  POP3_E_NOT_LOGGED_IN = 90123014,
  POP3_E_STOPPED = 90123015,
  POP3_E_TLS = 90123016,  // a refused STLS, a failed handshake, or a certificate that cannot be trusted
};

}  // namespace pullsvc
