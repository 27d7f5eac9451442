#pragma once

#include "Platform/System/Log.h"

/// The ways an entry can leave the process. Each gives false when nobody listens there.
namespace platform::logTransport {

/// The journal's own datagrams, with SUBSYSTEM and CATEGORY as fields to search by.
bool sendToJournal(const char* socketPath, const LogCapture::Entry& entry);
bool sendToSyslog(const char* socketPath, const LogCapture::Entry& entry);

} // namespace platform::logTransport
