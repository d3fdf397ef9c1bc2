// A mutex, an event or another object of the platform that has several owners. It is closed with the last of them.
#pragma once

#include <memory>

template <class Object>
using CSharedHandle = std::shared_ptr<Object>;
