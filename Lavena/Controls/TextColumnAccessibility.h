#pragma once

namespace lavena {

/// Presents every TextColumn to screen readers as a list with an item for each row, and buttons of which one
/// is chosen as a group with its name.
void installTextColumnAccessibility();

} // namespace lavena
