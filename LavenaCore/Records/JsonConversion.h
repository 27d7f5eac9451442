#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "LavenaCore/Records/Segment.h"

namespace platform {
class Json;
}

/// Converts the records to and from JSON objects. Reading throws platform::JsonError; unknown keys are
/// ignored.
namespace lavena {

/// Dates in JSON files are seconds since 2001-01-01 00:00:00 UTC.
double jsonSeconds(platform::Date date);
platform::Date dateFromJsonSeconds(double seconds);

platform::Json toJson(const Meeting& meeting);
Meeting meetingFromJson(const platform::Json& json);
platform::Json toJson(const Segment& segment);
Segment segmentFromJson(const platform::Json& json);
platform::Json toJson(const TimedWord& word); ///< {"w": text, "s": start, "e": end}
TimedWord timedWordFromJson(const platform::Json& json);

} // namespace lavena
