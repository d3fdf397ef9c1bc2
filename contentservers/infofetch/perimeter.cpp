/*
 * Works out which address handed a message to the organisation's outermost servers. Refresh reads
 * the settings and starts or stops the hosted list, which lies in the shared state; the search
 * then holds the addresses from the Received lines against both. Database errors are caught
 * separately for the servers and for the hosted option, so that one failing does not keep the
 * other from being read. Until a first Refresh the lists are empty and both options are off.
 */
#include "contentservers/infofetch/perimeter.h"

#include "common/perimeters/own_networks.h"
#include "common/perimeters/perimeter_servers.h"
#include "platform/com/described.h"
#include "platform/text/convert.h"

namespace infofetch {
namespace {

com::Ptr<_Recordset> Query(std::u16string_view sql, const com::Ptr<_Connection>& connection) {
  com::Ptr<_Recordset> records = ado::NewRecordset();
  records->Open(sql, connection);
  return records;
}

bool IsLoopback(std::string_view address) {
  // The long form is how ::1 looks after the addresses in Received lines have been normalised.
  return address == "0000:0000:0000:0000:0000:0000:0000:0001" || address == "::1" || address == "127.0.0.1";
}

}  // namespace

HRESULT Perimeter::Refresh(const com::Ptr<_Connection>& connection) {
  const HRESULT result = ReadServers(connection);
  ReadHostedOption(connection);
  own_networks_ = ReadOwnNetworks();
  // This has to follow ReadHostedOption, which sets the option. The result of Refresh tells of the
  // servers only; trouble with the option shows in the log.
  use_hosted_ ? shared_.hosted.Start() : shared_.hosted.Stop();
  return result;
}

HRESULT Perimeter::ReadServers(const com::Ptr<_Connection>& connection) try {
  const com::Ptr<_Recordset> records = Query(u"SELECT notperimetersmtp FROM edt", connection);
  // The column says the opposite of the member: 0 means that this machine is a perimeter server.
  is_this_machine_ = records->Field(u"notperimetersmtp").Number() == 0;
  log_.Info("[RefreshContext] Local machine is perimeter: %s ", is_this_machine_ ? "yes" : "no");
  return LoadGateways(connection);
} catch (const _com_error& error) {
  log_.Error("COM Exception when loading Gateways: %S [0x%X]", com::ReasonOf(error), error.Error());
  // A failed read still counts as success for the caller, who goes on with the earlier settings.
  return S_OK;
}

HRESULT Perimeter::LoadGateways(const com::Ptr<_Connection>& connection) try {
  log_.Info(">> Load Gateways");
  if (is_this_machine_) {
    log_.Info("This is a perimeter machine");
    return S_FALSE;
  }
  const com::Ptr<_Recordset> records = Query(kPerimeterServersQuery, connection);
  IPList gateways;
  for (; !records->Eof(); records->MoveNext()) AddIPEntry(text::ToAnsi(records->Field(u"ip").Text()), &gateways);
  // The list is replaced only after all rows are read, so an error halfway keeps the old one. An
  // empty table does replace it, and gives S_FALSE.
  gateways_ = std::move(gateways);
  if (records->RecordCount() == 0) return S_FALSE;
  log_.Info("<< Load Gateways");
  return S_OK;
} catch (const _com_error& error) {
  log_.Error("Exception while loading perimeter servers: %S", com::ReasonOf(error));
  return S_OK;
}

void Perimeter::ReadHostedOption(const com::Ptr<_Connection>& connection) try {
  // The option is looked at on each call, so the same helper serves the log before and after the
  // change.
  const auto text = [&] { return use_hosted_ ? "enabled" : "disabled"; };
  log_.Info("Current Orvel Skyward Perimeters Check: %s", text());
  const com::Ptr<_Recordset> records = Query(u"SELECT UseSkywardPerimeters FROM edt", connection);
  if (records->RecordCount() == 0) {
    return log_.Warning("Could not retrieve UseSkywardPerimeters option, incorrect db?");
  }
  const bool use = records->Field(u"UseSkywardPerimeters").Number() != 0;
  if (use == use_hosted_) return;
  log_.Info("Orvel Skyward Perimeters option was altered ...");
  use_hosted_ = use;
  log_.Info("Updated Orvel Skyward Perimeters Check: %s", text());
} catch (const _com_error& error) {
  log_.Error("COM Exception when getting state for Orvel Skyward perimeters: %S [0x%X]", com::ReasonOf(error),
             error.Error());
}

std::string Perimeter::FindConnectingIP(const std::vector<std::string>& servers, const std::string& client) {
  // Only then is the newest line sure to name the peer. With the hosted servers in use, the
  // message may have come through one of them, and the lines have to be searched.
  const bool is_met_here = is_this_machine_ && !use_hosted_;
  if (!is_met_here && IsStranger(client)) {
    log_.Info("[%s] is no server of ours, and has connected itself", client);
    return client;
  }
  const std::string address = is_met_here ? servers.front() : FindPeerOfPerimeter(servers);
  if (address.empty()) log_.Info("No IP sending to a perimeter server found in received lines");
  // An empty address is no loopback and passes through here as "".
  if (!IsLoopback(address)) return address;
  log_.Info("Retrieved IP address is local, skipping");
  return {};
}

// He may have written all lines but the first. A server between the perimeter and this one has a private address, or
// stands in the settings.
bool Perimeter::IsStranger(const std::string& client) {
  static const IPList kPrivate = [] {
    IPList networks;
    for (const char* network : {"10.0.0.0/8", "127.0.0.0/8", "169.254.0.0/16", "172.16.0.0/12", "192.168.0.0/16",
                                "::1/128", "fc00::/7", "fe80::/10"})
      AddIPEntry(network, &networks);
    return networks;
  }();
  return !client.empty() && !MatchIPList(client, kPrivate) && !MatchIPList(client, own_networks_) &&
         !IsPerimeterServer(client);
}

// Lines further down were written outside. So the first perimeter server counts, with those that follow it directly.
std::string Perimeter::FindPeerOfPerimeter(const std::vector<std::string>& servers) {
  const auto is_perimeter = [this](const std::string& address) { return IsPerimeterServer(address); };
  auto server = std::find_if(servers.begin(), servers.end(), is_perimeter);
  if (server == servers.end()) return {};
  auto peer = server + 1;
  for (; peer != servers.end(); ++peer) {
    if (is_perimeter(*peer)) {
      server = peer;
    } else if (!IsLoopback(*peer)) {  // a filter on the perimeter server hands the message back to it
      break;
    }
  }
  // An unknown address ends the loop as well. It is not skipped, since the next known one would be
  // a hop further out and not the peer.
  if (peer == servers.end() || peer->empty()) {
    log_.Info("Perimeter server found [%s], could not determine connecting IP", *server);
    return {};
  }
  log_.Info("Perimeter server found [%s], connecting IP is [%s]", *server, *peer);
  return *peer;
}

bool Perimeter::IsPerimeterServer(const std::string& address) {
  if (address.empty()) return false;
  log_.Info("Checking server [%s] against local perimeter list ...", address);
  if (MatchIPList(address, gateways_)) return true;
  if (!use_hosted_) return false;
  log_.Info("Checking server [%s] against OrvelSkyward perimeter list ...", address);
  return shared_.hosted.Contains(address);
}

}  // namespace infofetch
