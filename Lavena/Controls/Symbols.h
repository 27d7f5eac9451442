#pragma once

#include "Lavena/Controls/Style.h"

#include <QIcon>

class QPainter;

namespace lavena {

/// The window's symbols, drawn for Lavena in one style.
enum class Symbol {
    arrowDownCircle,
    arrowDownCircleFilled,
    checkmark,
    checkmarkCircle,
    checkmarkCircleFilled,
    chevronDown,
    chevronRight,
    circle,
    circleDashed,
    clock,
    copy,
    ellipsisCircle,
    exclamationCircle,
    exclamationTriangle,
    exclamationTriangleFilled,
    folder,
    gear,
    infoCircleFilled,
    recordCircle,
    recordCircleFilled,
    share,
    stopCircleFilled,
    xmark,
    xmarkCircleFilled,
    xmarkOctagonFilled,
};

/// Returns the symbol as an icon for buttons and menus. The icon is sharp at every scale, follows changes of
/// the colours, and is greyed out while its button is disabled.
QIcon symbol(Symbol symbol, Style::Colour colour = Style::Colour::text);
/// Draws the symbol in its usual size, centred in the box.
void drawSymbol(QPainter& painter, const QRectF& box, Symbol symbol, const QColor& colour);

} // namespace lavena
