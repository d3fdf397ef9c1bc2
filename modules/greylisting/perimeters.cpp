/*
 * Reads from the table edt which perimeter servers count, and gives the contexts of the process
 * one common list of the hosted service's servers. Perimeters does its whole work in its
 * constructor: two switches first, then the server list unless this machine is the only one.
 * HostedPerimeters objects hold the same Shared, whose count of wanting contexts decides when the
 * list stops.
 */
#include "modules/greylisting/perimeters.h"

#include "common/perimeters/hosted_perimeters.h"
#include "common/perimeters/perimeter_servers.h"
#include "modules/greylisting/settings_failure.h"

namespace greylisting {
namespace {

// A switch in the one row of the table edt.
bool ReadSwitch(const framework::CModuleContext& context, const com::Ptr<_Connection>& database, const char16_t* column,
                const char16_t* line) {
  const std::u16string query = text::Format(u"SELECT %s FROM edt", column);
  LogInfo(context, line, query);
  const auto records = ado::NewRecordset();
  records->Open(query, database);
  return records->Field(column).Number() != 0;
}

const char16_t* YesNo(bool value) {
  return value ? u"YES" : u"NO";
}

IPList LoadGateways(const framework::CModuleContext& context, const com::Ptr<_Connection>& database) {
  LogInfo(context, u">> Load Gateways.");
  LogInfo(context, u"IP Perimeter server list SQL Query: %s.", kPerimeterServersQuery);
  IPList servers;
  try {
    servers = ReadPerimeterServers(database);
    if (servers.empty()) LogInfo(context, u"No entries found as Perimeter servers.");
  } catch (const _com_error& error) {
    // The cause is in the log now, so a plain SettingsFailure is enough. Errors in ReadSwitch
    // occur outside this try and reach the caller as they are.
    LogError(context, u"Exception while loading perimeter servers: %s.", error.Description());
    throw SettingsFailure();
  }
  LogInfo(context, u"<< Load Gateways.");
  return servers;
}

}  // namespace

Perimeters::Perimeters(const framework::CModuleContext& context, const com::Ptr<_Connection>& database) {
  // The column means the opposite of the field: 0 makes this machine the only one, and then no
  // server list is read.
  is_only_one = !ReadSwitch(context, database, u"notperimetersmtp", u"Perimeter server SQL Query: %s.");
  LogInfo(context, u"Local machine is the only perimter SMTP server: %s.", YesNo(is_only_one));
  uses_hosted = ReadSwitch(context, database, u"UseSkywardPerimeters", u"OrvelSkyward Perimeter server SQL Query: %s.");
  LogInfo(context, u"Use OrvelSkyward Perimeters: %s.", YesNo(uses_hosted));
  if (is_only_one) {
    LogInfo(context, u"This is a perimeter machine.");
  } else {
    servers = LoadGateways(context, database);
  }
}

// It has a log of its own, in the module's file: any context may end before the others.
struct HostedPerimeters::Shared {
  // Declared before the list, whose callback writes to it, so it is built earlier and destroyed
  // later.
  const framework::CModuleLogger log = framework::CreateLogger(framework::kModule.log_name);
  COrvelSkywardPerimeters list{{[this](bool is_failure, const std::string& line) {
                                  is_failure ? log.WriteWarningF(u"%S", line) : log.WriteInfoF(u"%S", line);
                                },
                                "."}};
  std::mutex lock;  // for the number of contexts that want the list
  int wanting = 0;
};

HostedPerimeters::HostedPerimeters()
    : shared_([] {
        static std::mutex lock;
        // Weak, so the list ends with its last HostedPerimeters and the next one makes a new
        // Shared. The static lock keeps two contexts that start together from making one each.
        static std::weak_ptr<Shared> known;
        const std::lock_guard hold(lock);
        std::shared_ptr<Shared> shared = known.lock();
        if (!shared) known = shared = std::make_shared<Shared>();
        return shared;
      }()) {}

void HostedPerimeters::Want(bool wanted) {
  const std::lock_guard hold(shared_->lock);
  // Counts a context once however often it asks: false to true adds 1, true to true adds 0, true
  // to false takes 1 away.
  shared_->wanting += wanted - std::exchange(is_wanted_, wanted);
  if (wanted) {
    shared_->list.Start();  // again, too: it may have had no domain before
  } else if (shared_->wanting == 0) {
    // The destructor comes here too, even if no context ever wanted the list, so Stop must bear a
    // call without a Start.
    shared_->list.Stop();
  }
}

bool HostedPerimeters::IsPerimeter(const std::string& ip) const {
  return shared_->list.Contains(ip);
}

}  // namespace greylisting
