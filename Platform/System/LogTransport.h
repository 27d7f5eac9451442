#pragma once

#include "Platform/System/Log.h"

/// The destinations of a log entry. The functions return false if nobody listens there.
namespace platform::logTransport {

/// Uses the journal's own protocol, with SUBSYSTEM and CATEGORY as searchable fields.
bool sendToJournal(const char* socketPath, const LogCapture::Entry& entry);
bool sendToSyslog(const char* socketPath, const LogCapture::Entry& entry);

} // namespace platform::logTransport
