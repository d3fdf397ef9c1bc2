// What the first entry in the suite's own list of users changes for everybody else.
#pragma once

namespace console {

// The recipient check lets all mail pass while that list is empty. Once there is a user, it refuses mail for whoever is
// not listed: the person is asked before. False when nobody is to be stored.
bool AgreesToFirstUser();

}  // namespace console
