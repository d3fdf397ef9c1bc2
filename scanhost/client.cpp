// What a program needs that calls the scan host.
#include "scanhost/scanhost.h"

const CLSID CLSID_ScanEngine = sys::Guid("{9E2F5A38-F45C-48FE-A62E-238D69CE6637}");
const CLSID CLSID_ListRouteWrapper = sys::Guid("{9DE1008F-1451-4E2E-8767-A1DAF9BE3560}");
