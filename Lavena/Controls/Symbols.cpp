#include "Lavena/Controls/Symbols.h"

namespace lavena {

QIcon symbol(Symbol, Style::Colour) { return {}; }

} // namespace lavena
