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

/// Returns an icon that is sharp at every scale and takes its colour when drawn; greyed out if disabled.
QIcon symbol(Symbol symbol, Style::Colour colour = Style::Colour::text);
/// Draws the symbol in its usual size, centred in the box.
void drawSymbol(QPainter& painter, const QRectF& box, Symbol symbol, const QColor& colour);

} // namespace lavena
