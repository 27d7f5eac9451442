#pragma once

namespace lavena {

/// Presents every TextColumn to screen readers as a list with an item for each row, and every widget with
/// mutually exclusive buttons as a named group.
void installAccessibility();

} // namespace lavena
