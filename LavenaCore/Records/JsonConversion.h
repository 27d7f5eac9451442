#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "LavenaCore/Records/Segment.h"

namespace platform {
class Json;
}

/// Converts meetings, segments and words to and from JSON. Reading ignores unknown keys, and throws
/// platform::JsonError.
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
