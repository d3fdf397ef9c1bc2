// A data log for tests: it keeps the records that it gets.
//
//   mta_testing::RegisterDatalog();  // before the engine starts
//   ...
//   EXPECT_EQ(mta_testing::DatalogRecords().size(), 1u);
#pragma once

#include <vector>

#include "datalog/datalog.h"

namespace mta_testing {

// The library has to lie in the installation. It begins without records.
PLATFORM_API HRESULT RegisterDatalog();
PLATFORM_API std::vector<com::Ptr<IDatalogPropertyBag>>& DatalogRecords();

}  // namespace mta_testing
