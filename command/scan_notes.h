// Tells in the service's journal what a scan has made of each mail.
#pragma once

#include "platform/smtp/events.h"

// The same handlers, with a line after each event in which there was something to scan.
smtp::EventHandlers WithScanNotes(const smtp::EventHandlers& handlers, const smtp::Journal& journal);
