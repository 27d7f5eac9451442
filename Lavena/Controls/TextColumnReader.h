#pragma once

namespace lavena {

/// Lets screen readers see every TextColumn as a list with an entry for each row.
void readTextColumnsOut();

} // namespace lavena
