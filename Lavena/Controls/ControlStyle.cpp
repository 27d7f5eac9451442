#include "Lavena/Controls/ControlStyle.h"

#include "Lavena/Controls/Style.h"
#include "Lavena/Controls/Symbols.h"

#include <QComboBox>
#include <QPainter>
#include <QStyleOption>
#include <QStyledItemDelegate>

#include <algorithm>

namespace lavena {

namespace {

using Style::Colour;
using Style::colour;
using Style::layoutUnits;

bool isEnabled(const QStyleOption& option) { return option.state & QStyle::State_Enabled; }

/// Returns whether to show that the control has the focus. Only people who use the keyboard need to see that.
bool showsFocus(const QStyleOption& option) {
    return option.state & QStyle::State_HasFocus && option.state & QStyle::State_KeyboardFocusChange;
}

/// Draws the highlight of a control that is pressed, switched on or under the pointer.
void drawHighlight(const QStyleOption& option, QPainter& painter, const QRectF& box) {
    if (!isEnabled(option)) return;
    if (option.state & (QStyle::State_Sunken | QStyle::State_On))
        Style::drawBox(painter, box, colour(Colour::text, 0.12));
    else if (option.state & QStyle::State_MouseOver)
        Style::drawBox(painter, box, colour(Colour::text, 0.05));
}

void drawButton(const QStyleOption& option, QPainter& painter) {
    const QRectF box = option.rect;
    const auto* button = qstyleoption_cast<const QStyleOptionButton*>(&option);
    const bool isFlat = button && button->features & QStyleOptionButton::Flat;
    const bool isMain = button && button->features & QStyleOptionButton::DefaultButton;
    if (isMain)
        Style::drawBox(painter, box, colour(Colour::accent, isEnabled(option) ? 1 : 0.25));
    else if (!isFlat)
        Style::drawBox(painter, box, colour(Colour::raised), colour(Colour::hairline));
    drawHighlight(option, painter, box);
    if (showsFocus(option))
        Style::drawBox(painter, isMain ? box.adjusted(2, 2, -2, -2) : box, Qt::transparent,
                       colour(isMain ? Colour::onAccent : Colour::accent), Style::cornerRadius(), 2);
}

/// Draws a button's icon and text, centred together.
void drawButtonLabel(const QStyleOptionButton& button, QPainter& painter) {
    const int gap = button.icon.isNull() || button.text.isEmpty() ? 0 : layoutUnits(1.5);
    const QSize icon = button.icon.isNull() ? QSize(0, 0) : button.iconSize;
    const QSize text = button.fontMetrics.size(Qt::TextShowMnemonic, button.text);
    const int width = icon.width() + gap + text.width();
    QRect box(0, 0, std::min(width, button.rect.width()), button.rect.height());
    box.moveCenter(button.rect.center());
    if (!button.icon.isNull()) {
        const QRect place(QPoint(box.left(), box.center().y() - (icon.height() - 1) / 2), icon);
        button.icon.paint(&painter, QStyle::visualRect(button.direction, box, place), Qt::AlignCenter,
                          isEnabled(button) ? QIcon::Normal : QIcon::Disabled);
        box.setLeft(place.right() + 1 + gap);
    }
    const bool isMain = button.features & QStyleOptionButton::DefaultButton;
    const bool isFlat = button.features & QStyleOptionButton::Flat;
    QColor pen = isMain && isEnabled(button) ? colour(Colour::onAccent)
                 : isFlat                    ? colour(Colour::secondaryText)
                                             : button.palette.color(QPalette::Active, QPalette::ButtonText);
    if (!isEnabled(button)) pen.setAlphaF(0.4f);
    painter.setPen(pen);
    painter.drawText(box, Qt::AlignCenter | Qt::TextShowMnemonic, button.text);
}

/// Draws the box of a field in which the user can type.
void drawField(const QStyleOption& option, QPainter& painter) {
    const bool hasFocus = option.state & QStyle::State_HasFocus;
    Style::drawBox(painter, option.rect, colour(Colour::raised, isEnabled(option) ? 1 : 0.5),
                   colour(hasFocus ? Colour::accent : Colour::hairline), Style::cornerRadius(),
                   hasFocus ? 2 : 1);
}

/// Draws the box of a check box or, if `isRound`, the circle of a radio button.
void drawIndicator(const QStyleOption& option, QPainter& painter, bool isRound) {
    const QRectF box = option.rect;
    const bool isOn = option.state & (QStyle::State_On | QStyle::State_NoChange);
    const double radius = isRound ? box.width() / 2 : 4, opacity = isEnabled(option) ? 1 : 0.4;
    if (isOn)
        Style::drawBox(painter, box, colour(Colour::accent, opacity), Qt::transparent, radius);
    else
        Style::drawBox(painter, box, colour(Colour::raised), colour(Colour::secondaryText, opacity * 0.7),
                       radius);
    if (showsFocus(option))
        Style::drawBox(painter, box.adjusted(-2, -2, 2, 2), Qt::transparent, colour(Colour::accent, 0.5),
                       radius + 2, 2);
    if (!isOn) return;
    if (isRound) {
        const double inset = box.width() * 0.3;
        Style::drawBox(painter, box.adjusted(inset, inset, -inset, -inset), colour(Colour::onAccent),
                       Qt::transparent, box.width());
    } else {
        drawSymbol(painter, box, Symbol::checkmark, colour(Colour::onAccent));
    }
}

/// Draws a line of a menu: a check mark or an icon, the text, and at the other end the shortcut or the arrow
/// of a submenu. In right-to-left languages, the order is reversed.
void drawMenuItem(const QStyleOptionMenuItem& item, QPainter& painter) {
    const QRect all = item.rect;
    const auto mirrored = [&](const QRect& box) { return QStyle::visualRect(item.direction, all, box); };
    if (item.menuItemType == QStyleOptionMenuItem::Separator)
        return painter.fillRect(all.x(), all.center().y(), all.width(), 1, colour(Colour::hairline));
    if (item.state & QStyle::State_Selected && isEnabled(item))
        Style::drawBox(painter, QRectF(all).adjusted(layoutUnits(0.75), 0, -layoutUnits(0.75), 0),
                       colour(Colour::accent, 0.15), Qt::transparent, Style::cornerRadius() - 2);

    QRect box = all.adjusted(layoutUnits(2.5), 0, -layoutUnits(2.5), 0);
    const int symbol = Style::symbolSize();
    const double opacity = isEnabled(item) ? 1 : 0.4;
    if (item.menuHasCheckableItems || item.maxIconWidth > 0) {
        const QRect iconBox = mirrored({box.x(), box.y(), symbol, box.height()});
        if (item.checked)
            drawSymbol(painter, iconBox, Symbol::checkmark, colour(Colour::text, opacity));
        else if (!item.icon.isNull())
            item.icon.paint(&painter, iconBox, Qt::AlignCenter,
                            isEnabled(item) ? QIcon::Normal : QIcon::Disabled);
        box.setLeft(box.left() + symbol + layoutUnits(1.5));
    }
    if (item.menuItemType == QStyleOptionMenuItem::SubMenu)
        drawSymbol(painter, mirrored({box.right() - symbol + 1, box.y(), symbol, box.height()}),
                   Symbol::chevronRight, colour(Colour::secondaryText, opacity));
    const int flags = Qt::AlignVCenter | Qt::TextSingleLine | Qt::TextShowMnemonic;
    const bool isRightToLeft = item.direction == Qt::RightToLeft;
    const QString title = item.text.section('\t', 0, 0), shortcut = item.text.section('\t', 1);
    painter.setFont(item.font);
    painter.setPen(colour(Colour::text, opacity));
    painter.drawText(mirrored(box), flags | (isRightToLeft ? Qt::AlignRight : Qt::AlignLeft), title);
    painter.setPen(colour(Colour::secondaryText, opacity));
    painter.drawText(mirrored(box), flags | (isRightToLeft ? Qt::AlignLeft : Qt::AlignRight), shortcut);
}

/// Draws only the handle, a little wider while it is used.
void drawScrollBar(const QStyleOptionSlider& option, QPainter& painter, const QRect& slider) {
    if (option.minimum >= option.maximum) return;
    const bool isUsed =
        option.state & QStyle::State_MouseOver || option.activeSubControls & QStyle::SC_ScrollBarSlider;
    const double inset = isUsed ? 2 : 3;
    const QRectF handle = QRectF(slider).adjusted(inset, inset, -inset, -inset);
    Style::drawBox(painter, handle, colour(Colour::text, isUsed ? 0.4 : 0.22), Qt::transparent,
                   std::min(handle.width(), handle.height()) / 2);
}

/// Draws a progress bar as a thin line. It has no text, because a label beside it shows the percentage.
void drawProgress(const QStyleOptionProgressBar& option, QPainter& painter) {
    constexpr double height = 6;
    QRectF bar(option.rect.x(), option.rect.center().y() - height / 2, option.rect.width(), height);
    Style::drawBox(painter, bar, colour(Colour::text, 0.1), Qt::transparent, height / 2);
    const double share =
        double(option.progress - option.minimum) / std::max(1, option.maximum - option.minimum);
    bar.setWidth(std::clamp(share, 0.0, 1.0) * bar.width());
    if (bar.width() > 0)
        Style::drawBox(painter, bar, colour(Colour::accent), Qt::transparent,
                       std::min(height, bar.width()) / 2);
}

/// Draws one of the two arrows of a spin box.
void drawArrow(QPainter& painter, const QRectF& box, bool isUp, const QColor& colour) {
    const double tip = isUp ? -1.5 : 1.5;
    const QPointF points[] = {{-3, -tip}, {0, tip}, {3, -tip}};
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(colour, 1.4, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.translate(box.center());
    painter.drawPolyline(points, 3);
    painter.restore();
}

} // namespace

void ControlStyle::polish(QWidget* widget) {
    QProxyStyle::polish(widget);
    // By default, a combo box draws its choices without the style.
    if (auto* combo = dynamic_cast<QComboBox*>(widget))
        combo->setItemDelegate(new QStyledItemDelegate(combo));
}

/// Some desktops leave placeholder texts black, even in dark fields.
void ControlStyle::polish(QPalette& palette) {
    QProxyStyle::polish(palette);
    QColor placeholder = palette.color(QPalette::Text);
    placeholder.setAlphaF(0.5f);
    palette.setColor(QPalette::PlaceholderText, placeholder);
}

void ControlStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                                 const QWidget* widget) const {
    switch (element) {
    case PE_PanelButtonCommand:
        return drawButton(*option, *painter);
    case PE_PanelButtonTool:
        return drawHighlight(*option, *painter, option->rect);
    case PE_PanelLineEdit:
        if (const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
            frame && frame->lineWidth > 0)
            drawField(*option, *painter);
        return;
    case PE_FrameLineEdit:  // drawn with PE_PanelLineEdit
    case PE_FrameFocusRect: // each control draws its own focus
    case PE_FrameButtonBevel:
        return;
    case PE_Frame: // the frame of lists, texts and a combo box's choices
        return Style::drawBox(*painter, option->rect, Qt::transparent, colour(Colour::hairline), 0);
    case PE_PanelItemViewItem: {
        const auto* item = qstyleoption_cast<const QStyleOptionViewItem*>(option);
        // In a table, the selected cells of a row look like one box, so they have no round corners.
        const bool isAlone = !item || item->viewItemPosition == QStyleOptionViewItem::OnlyOne;
        if (option->state & State_Selected)
            Style::drawBox(*painter, option->rect, colour(Colour::accent, 0.15), Qt::transparent,
                           isAlone ? 6 : 0);
        return;
    }
    case PE_PanelMenu:
        return painter->fillRect(option->rect, colour(Colour::raised));
    case PE_FrameMenu:
        return Style::drawBox(*painter, option->rect, Qt::transparent, colour(Colour::hairline), 0);
    case PE_PanelTipLabel: { // the desktop may have tooltips in colours of their own
        QColor edge = option->palette.color(QPalette::ToolTipText);
        edge.setAlphaF(0.2f);
        painter->fillRect(option->rect, option->palette.toolTipBase());
        return Style::drawBox(*painter, option->rect, Qt::transparent, edge, 0);
    }
    case PE_IndicatorCheckBox:
        return drawIndicator(*option, *painter, /*isRound=*/false);
    case PE_IndicatorRadioButton:
        return drawIndicator(*option, *painter, /*isRound=*/true);
    default:
        QProxyStyle::drawPrimitive(element, option, painter, widget);
    }
}

void ControlStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                               const QWidget* widget) const {
    switch (element) {
    case CE_PushButtonBevel: // drawn here, because KDE's style would add its own panel
        return drawButton(*option, *painter);
    case CE_PushButtonLabel:
        return drawButtonLabel(*qstyleoption_cast<const QStyleOptionButton*>(option), *painter);
    case CE_MenuBarEmptyArea:
        return;
    case CE_ItemViewItem: {
        QStyleOptionViewItem item = *qstyleoption_cast<const QStyleOptionViewItem*>(option);
        // The background of a selected row is pale, so its text keeps its colour.
        item.palette.setColor(QPalette::HighlightedText, item.palette.color(QPalette::Text));
        return QProxyStyle::drawControl(element, &item, painter, widget);
    }
    case CE_ComboBoxLabel: {
        QStyleOptionComboBox combo = *qstyleoption_cast<const QStyleOptionComboBox*>(option);
        const int fieldWidth = subControlRect(CC_ComboBox, &combo, SC_ComboBoxEditField, widget).width();
        const int textWidth = fieldWidth - 2; // the text begins and ends one pixel inside the field
        combo.currentText = combo.fontMetrics.elidedText(combo.currentText, Qt::ElideRight, textWidth);
        return QProxyStyle::drawControl(element, &combo, painter, widget);
    }
    case CE_MenuItem:
        return drawMenuItem(*qstyleoption_cast<const QStyleOptionMenuItem*>(option), *painter);
    case CE_MenuBarItem: {
        const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        if (option->state & State_Selected && isEnabled(*option))
            Style::drawBox(*painter, option->rect,
                           colour(Colour::text, option->state & State_Sunken ? 0.12 : 0.07));
        // The letter that opens a menu is underlined only while the bar has the focus, which the Alt key
        // gives it. Only then does the letter work without Alt.
        const int underline = widget && widget->hasFocus() ? Qt::TextShowMnemonic : Qt::TextHideMnemonic;
        return drawItemText(painter, option->rect, Qt::AlignCenter | Qt::TextSingleLine | underline,
                            option->palette, isEnabled(*option), item->text, QPalette::WindowText);
    }
    case CE_Splitter:
        return painter->fillRect(option->rect, colour(Colour::hairline));
    case CE_ProgressBar:
        return drawProgress(*qstyleoption_cast<const QStyleOptionProgressBar*>(option), *painter);
    default:
        break;
    }
    QProxyStyle::drawControl(element, option, painter, widget);
}

void ControlStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
                                      QPainter* painter, const QWidget* widget) const {
    switch (control) {
    case CC_ScrollBar:
        return drawScrollBar(*qstyleoption_cast<const QStyleOptionSlider*>(option), *painter,
                             subControlRect(control, option, SC_ScrollBarSlider, widget));
    case CC_ComboBox: {
        const auto* combo = qstyleoption_cast<const QStyleOptionComboBox*>(option);
        combo->editable ? drawField(*option, *painter) : drawButton(*option, *painter);
        return drawSymbol(*painter, subControlRect(control, option, SC_ComboBoxArrow, widget),
                          Symbol::chevronDown, colour(Colour::secondaryText, isEnabled(*option) ? 1 : 0.4));
    }
    case CC_ToolButton: {
        // Don't draw an arrow beside a button that opens a menu: its symbol already shows that.
        QStyleOptionToolButton button = *qstyleoption_cast<const QStyleOptionToolButton*>(option);
        button.features &= ~(QStyleOptionToolButton::HasMenu | QStyleOptionToolButton::MenuButtonPopup);
        QProxyStyle::drawComplexControl(control, &button, painter, widget);
        if (showsFocus(*option)) // the button has no frame of its own
            Style::drawBox(*painter, option->rect, Qt::transparent, colour(Colour::accent),
                           Style::cornerRadius(), 2);
        return;
    }
    case CC_SpinBox:
        drawField(*option, *painter);
        for (const SubControl part : {SC_SpinBoxUp, SC_SpinBoxDown}) {
            const bool isUsed = option->activeSubControls == part && isEnabled(*option);
            drawArrow(*painter, subControlRect(control, option, part, widget), part == SC_SpinBoxUp,
                      colour(isUsed ? Colour::accent : Colour::secondaryText, isEnabled(*option) ? 1 : 0.4));
        }
        return;
    default:
        QProxyStyle::drawComplexControl(control, option, painter, widget);
    }
}

QSize ControlStyle::sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                                     const QWidget* widget) const {
    switch (type) {
    case CT_PushButton: {
        const auto* button = qstyleoption_cast<const QStyleOptionButton*>(option);
        const bool isTextless = button && button->text.isEmpty();
        return contents + QSize(isTextless ? layoutUnits(2.5) : layoutUnits(5), layoutUnits(2.5));
    }
    case CT_LineEdit:
        return contents + QSize(layoutUnits(3), layoutUnits(2));
    case CT_ComboBox:
        return contents + QSize(Style::symbolSize() + layoutUnits(6), layoutUnits(2.5));
    case CT_SpinBox: // at least 20 pixels for the two arrows, which don't shrink with the font
        return contents + QSize(layoutUnits(1.5) + std::max(layoutUnits(4), 20), layoutUnits(1));
    case CT_ProgressBar:
        return {layoutUnits(30), layoutUnits(2)};
    case CT_ToolButton:
        return contents + QSize(layoutUnits(2), layoutUnits(2));
    case CT_ItemViewItem:
        return QProxyStyle::sizeFromContents(type, option, contents, widget) +
               QSize(layoutUnits(1), layoutUnits(1.5));
    case CT_MenuItem: {
        const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        if (item->menuItemType == QStyleOptionMenuItem::Separator) return {layoutUnits(2), layoutUnits(2)};
        const bool hasIconColumn = item->menuHasCheckableItems || item->maxIconWidth > 0;
        const bool hasShortcut = item->text.contains('\t');
        return {contents.width() + layoutUnits(5) +
                    (hasIconColumn ? Style::symbolSize() + layoutUnits(1.5) : 0) +
                    (hasShortcut ? layoutUnits(6) : 0),
                item->fontMetrics.height() + layoutUnits(2)};
    }
    case CT_MenuBarItem:
        return contents + QSize(layoutUnits(3.5), layoutUnits(2));
    default:
        return QProxyStyle::sizeFromContents(type, option, contents, widget);
    }
}

QRect ControlStyle::subElementRect(SubElement element, const QStyleOption* option,
                                   const QWidget* widget) const {
    if (element == SE_LineEditContents)
        if (const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
            frame && frame->lineWidth > 0)
            return option->rect.adjusted(layoutUnits(1.5), 0, -layoutUnits(1.5), 0);
    return QProxyStyle::subElementRect(element, option, widget);
}

QRect ControlStyle::subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                                   const QWidget* widget) const {
    const QRect all = option->rect;
    if (control == CC_ComboBox && part != SC_ComboBoxListBoxPopup) {
        const int arrow = Style::symbolSize() + layoutUnits(2);
        const QRect rect = part == SC_ComboBoxArrow ? QRect(all.right() - arrow, all.y(), arrow, all.height())
                           : part == SC_ComboBoxEditField
                               ? all.adjusted(layoutUnits(2), 1, -arrow - layoutUnits(0.5), -1)
                               : all;
        return visualRect(option->direction, all, rect);
    }
    if (const auto* bar = qstyleoption_cast<const QStyleOptionSlider*>(option);
        control == CC_ScrollBar && bar) {
        // The scroll bar has no buttons at its ends.
        if (part == SC_ScrollBarAddLine || part == SC_ScrollBarSubLine) return {};
        if (part == SC_ScrollBarGroove) return all;
        const bool isVertical = bar->orientation == Qt::Vertical;
        const int length = isVertical ? all.height() : all.width();
        const double range = double(bar->maximum) - bar->minimum;
        // The handle is as long in relation to the bar as the visible part is to the whole, but not too short
        // to be dragged easily.
        const int shortestHandle = std::min(length, pixelMetric(PM_ScrollBarSliderMin, option, widget));
        const int handle = range <= 0 ? length
                                      : std::clamp(int(length * (bar->pageStep / (range + bar->pageStep))),
                                                   shortestHandle, length);
        const int start = sliderPositionFromValue(bar->minimum, bar->maximum, bar->sliderPosition,
                                                  length - handle, bar->upsideDown);
        const auto section = [&](int from, int to) {
            return isVertical ? QRect(all.x(), all.y() + from, all.width(), to - from)
                              : QRect(all.x() + from, all.y(), to - from, all.height());
        };
        if (part == SC_ScrollBarSlider) return section(start, start + handle);
        if (part == SC_ScrollBarSubPage) return section(0, start);
        if (part == SC_ScrollBarAddPage) return section(start + handle, length);
    }
    return QProxyStyle::subControlRect(control, option, part, widget);
}

int ControlStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
    switch (metric) {
    case PM_ButtonShiftHorizontal:
    case PM_ButtonShiftVertical:
    case PM_MenuBarPanelWidth:
    case PM_MenuBarHMargin:
    case PM_MenuBarVMargin:
    case PM_MenuBarItemSpacing:
    case PM_MenuHMargin:
        return 0;
    case PM_MenuVMargin:
        return layoutUnits(1);
    case PM_MenuPanelWidth:
        return 1;
    case PM_ToolTipLabelFrameWidth:
        return layoutUnits(1);
    case PM_ScrollBarExtent:
        return 12; // pixels: 6 for the handle, and 3 on either side of it
    case PM_ScrollBarSliderMin:
        return layoutUnits(8);
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
    case PM_ExclusiveIndicatorWidth:
    case PM_ExclusiveIndicatorHeight:
    case PM_SmallIconSize:
    case PM_ButtonIconSize:
        return Style::symbolSize();
    case PM_CheckBoxLabelSpacing:
    case PM_RadioButtonLabelSpacing:
        return layoutUnits(1.5);
    default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

int ControlStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                            QStyleHintReturn* returned) const {
    switch (hint) {
    case SH_ComboBox_Popup: // 0 means a scrolling list: there are a hundred languages to choose from
    case SH_ScrollView_FrameOnlyAroundContents:
    case SH_DialogButtonBox_ButtonsHaveIcons:
    case SH_EtchDisabledText:
        return 0;
    default:
        return QProxyStyle::styleHint(hint, option, widget, returned);
    }
}

} // namespace lavena
