#pragma once

#include "Platform/System/Log.h"

/// Sends entries to the system's log. The functions return false if nobody receives the entry.
namespace platform::logTransport {

/// Uses the journal's own protocol, with SUBSYSTEM and CATEGORY as searchable fields.
bool sendToJournal(const char* socketPath, const LogCapture::Entry& entry);
bool sendToSyslog(const char* socketPath, const LogCapture::Entry& entry);

} // namespace platform::logTransport
