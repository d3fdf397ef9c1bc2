// The organisation's own servers through which mail comes from outside before it reaches this one.
#pragma once

#include "common/ipaddress/ip_list.h"
#include "platform/ado/ado.h"
#include "platform/text/convert.h"

constexpr char16_t kPerimeterServersQuery[] = u"SELECT ip FROM perimetersmtpservers";

// An entry that is no address is left out. A failure is a _com_error.
inline IPList ReadPerimeterServers(const com::Ptr<_Connection>& database) {
  IPList servers;
  const auto records = ado::NewRecordset();
  for (records->Open(kPerimeterServersQuery, database); !records->Eof(); records->MoveNext()) {
    AddIPEntry(text::ToAnsi(records->Field(u"ip").Text()), &servers);
  }
  return servers;
}
