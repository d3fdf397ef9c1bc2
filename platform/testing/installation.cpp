#include "platform/testing/installation.h"
