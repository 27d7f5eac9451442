#pragma once

namespace lavena {

/// Lets screen readers see every TextColumn as a list with an entry for each row, and buttons of which one is
/// chosen as a group with its name.
void readTextColumnsOut();

} // namespace lavena
