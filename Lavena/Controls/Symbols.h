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

/// Sharp at every scale, in the colour that the role has when it is drawn; greyed where disabled.
QIcon symbol(Symbol symbol, Style::Colour colour = Style::Colour::text);
/// In the middle of the box, as large as everywhere.
void drawSymbol(QPainter& painter, const QRectF& box, Symbol symbol, const QColor& colour);

} // namespace lavena
