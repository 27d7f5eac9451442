#include "Lavena/Controls/Symbols.h"

#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QSvgRenderer>

#include <cmath>

namespace lavena {

namespace {

/// A symbol as SVG shapes on a canvas of 16 by 16 units. They are drawn as thin black lines unless they say
/// otherwise, and get their colour later.
struct Drawing {
    const char* shapes;
    const char* cutOut = nullptr; ///< shapes that are cut out of the others; null if there are none
};

#define RING "<circle cx='8' cy='8' r='6.2'/>"
#define DISC "<circle cx='8' cy='8' r='7' fill='#000' stroke='none'/>"
#define DOT(x, y, r) "<circle cx='" x "' cy='" y "' r='" r "' fill='#000' stroke='none'/>"
#define ARROW_DOWN "<path d='M8 4.8v6.2M5.4 8.6 8 11.2l2.6-2.6'/>"
#define CHECK "<path d='M5.2 8.3l2 2 3.6-4.2'/>"
#define CROSS "<path d='M5.7 5.7l4.6 4.6M10.3 5.7l-4.6 4.6'/>"

/// Shapes side by side, such as `RING CHECK`, are string literals, which the compiler joins.
Drawing drawing(Symbol symbol) {
    switch (symbol) {
    case Symbol::arrowDownCircle:
        return {RING ARROW_DOWN};
    case Symbol::arrowDownCircleFilled:
        return {.shapes = DISC, .cutOut = ARROW_DOWN};
    case Symbol::checkmark:
        return {"<path d='M3 8.6l3.3 3.3L13 4.4'/>"};
    case Symbol::checkmarkCircle:
        return {RING CHECK};
    case Symbol::checkmarkCircleFilled:
        return {.shapes = DISC, .cutOut = CHECK};
    case Symbol::chevronDown:
        return {"<path d='M4.2 6.2 8 10l3.8-3.8'/>"};
    case Symbol::chevronRight:
        return {"<path d='M6.2 4.2 10 8l-3.8 3.8'/>"};
    case Symbol::circle:
        return {RING};
    case Symbol::circleDashed:
        return {"<circle cx='8' cy='8' r='6.2' stroke-linecap='butt' stroke-dasharray='2.3 1.6'/>"};
    case Symbol::clock:
        return {RING "<path d='M8 4.7V8l2.3 1.5'/>"};
    case Symbol::copy:
        return {
            "<rect x='5.6' y='5.6' width='8.2' height='8.2' rx='1.8'/>"
            "<path d='M3.6 10.4A1.6 1.6 0 0 1 2.2 8.8V3.8a1.6 1.6 0 0 1 1.6-1.6h5a1.6 1.6 0 0 1 1.6 1.4'/>"};
    case Symbol::ellipsisCircle:
        return {RING DOT("5.1", "8", ".95") DOT("8", "8", ".95") DOT("10.9", "8", ".95")};
    case Symbol::exclamationCircle:
        return {RING "<path d='M8 4.8v3.6'/>" DOT("8", "11", "1")};
    case Symbol::exclamationTriangle:
        return {"<path d='M8 2.4 14.2 13.2H1.8Z'/><path d='M8 6.4v2.8'/>" DOT("8", "11.2", ".95")};
    case Symbol::exclamationTriangleFilled:
        return {.shapes = "<path d='M8 2.4 14.2 13.2H1.8Z' fill='#000'/>",
                .cutOut = "<path d='M8 6.2v2.8'/>" DOT("8", "11.3", "1")};
    case Symbol::folder:
        return {
            "<path d='M1.8 4.4A1.4 1.4 0 0 1 3.2 3h2.9l1.7 1.9h5a1.4 1.4 0 0 1 1.4 1.4v5.3a1.4 1.4 0 0 1-1.4 "
            "1.4H3.2a1.4 1.4 0 0 1-1.4-1.4Z'/>"};
    case Symbol::gear:
        return {"<circle cx='8' cy='8' r='4.7'/>"
                "<path stroke-width='2.3' stroke-linecap='butt' d='M8.0 2.9L8.0 0.9M11.6 4.4L13.0 3.0M13.1 "
                "8.0L15.1 8.0M11.6 11.6L13.0 13.0M8.0 13.1L8.0 15.1M4.4 11.6L3.0 13.0M2.9 8.0L0.9 8.0M4.4 "
                "4.4L3.0 3.0'/>" DOT("8", "8", "1.5")};
    case Symbol::infoCircleFilled:
        return {.shapes = DISC, .cutOut = "<path d='M8 7.6v3.6'/>" DOT("8", "4.9", "1")};
    case Symbol::recordCircle:
        return {RING DOT("8", "8", "3")};
    case Symbol::recordCircleFilled:
        return {
            DOT("8", "8", "5") "<circle cx='8' cy='8' r='7' fill='#000' fill-opacity='.15' stroke='none'/>"};
    case Symbol::share:
        return {"<path d='M8 9.8V2.2M5.2 4.8 8 2l2.8 2.8'/>"
                "<path d='M4.6 7.4H3.4v5.2a1.4 1.4 0 0 0 1.4 1.4h6.4a1.4 1.4 0 0 0 1.4-1.4V7.4h-1.2'/>"};
    case Symbol::stopCircleFilled:
        return {.shapes = DISC,
                .cutOut =
                    "<rect x='5.4' y='5.4' width='5.2' height='5.2' rx='1' fill='#000' stroke='none'/>"};
    case Symbol::xmark:
        return {"<path d='M4 4l8 8M12 4l-8 8'/>"};
    case Symbol::xmarkCircleFilled:
        return {.shapes = DISC, .cutOut = CROSS};
    case Symbol::xmarkOctagonFilled:
        return {.shapes = "<path d='M5.3 1.8h5.4l3.5 3.5v5.4l-3.5 3.5H5.3l-3.5-3.5V5.3Z' fill='#000'/>",
                .cutOut = CROSS};
    }
    return {""};
}

/// Draws SVG shapes in black, scaled to the box.
void render(QPainter& painter, const QRectF& box, const char* shapes) {
    QSvgRenderer(
        QByteArray("<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 16 16'><g fill='none' "
                   "stroke='#000' stroke-width='1.6' stroke-linecap='round' stroke-linejoin='round'>") +
        shapes + "</g></svg>")
        .render(&painter, box);
}

/// Returns the symbol as a picture of this size, in device pixels. Pictures are kept, because drawing one
/// takes a while.
QPixmap pixmap(Symbol symbol, QSize size, const QColor& colour) {
    const QString key = QString("lavena-symbol-%1-%2x%3-%4")
                            .arg(int(symbol))
                            .arg(size.width())
                            .arg(size.height())
                            .arg(colour.rgba());
    QPixmap pixmap;
    if (QPixmapCache::find(key, &pixmap)) return pixmap;
    pixmap = QPixmap(size);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    const double side = std::min(size.width(), size.height());
    const QRectF box((size.width() - side) / 2, (size.height() - side) / 2, side, side);
    const Drawing drawn = drawing(symbol);
    render(painter, box, drawn.shapes);
    if (drawn.cutOut) {
        QPixmap cutOut(size);
        cutOut.fill(Qt::transparent);
        QPainter cutOutPainter(&cutOut);
        render(cutOutPainter, box, drawn.cutOut);
        cutOutPainter.end();
        painter.setCompositionMode(QPainter::CompositionMode_DestinationOut);
        painter.drawPixmap(0, 0, cutOut);
    }
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(pixmap.rect(), colour);
    painter.end();
    QPixmapCache::insert(key, pixmap);
    return pixmap;
}

/// Draws a symbol for a QIcon. Its colour follows a change from light to dark windows.
class SymbolEngine : public QIconEngine {
public:
    SymbolEngine(Symbol symbol, Style::Colour colour) : symbol_(symbol), colour_(colour) {}

    QIconEngine* clone() const override { return new SymbolEngine(*this); }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State) override {
        return lavena::pixmap(symbol_, size, Style::colour(colour_, mode == QIcon::Disabled ? 0.4 : 1));
    }
    void paint(QPainter* painter, const QRect& box, QIcon::Mode mode, QIcon::State state) override {
        painter->drawPixmap(
            box, pixmap((QSizeF(box.size()) * painter->device()->devicePixelRatioF()).toSize(), mode, state));
    }

private:
    Symbol symbol_;
    Style::Colour colour_;
};

} // namespace

QIcon symbol(Symbol symbol, Style::Colour colour) { return QIcon(new SymbolEngine(symbol, colour)); }

void drawSymbol(QPainter& painter, const QRectF& box, Symbol symbol, const QColor& colour) {
    const int side = Style::symbolSize();
    const QRectF target(std::round(box.center().x() - side / 2.0), std::round(box.center().y() - side / 2.0),
                        side, side);
    const double scale = painter.device()->devicePixelRatioF();
    painter.drawPixmap(target, pixmap(symbol, (target.size() * scale).toSize(), colour), {});
}

} // namespace lavena
