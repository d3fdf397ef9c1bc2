// Connection texts as a log may show them.
#pragma once

#include <string>

// "DBPATH=x;Password=secret" becomes "DBPATH=x;Password=*****".
std::u16string HidePassword(std::u16string connection);
