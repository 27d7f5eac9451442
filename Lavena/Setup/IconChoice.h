#pragma once

#include "Lavena/Model/MenuBarIcon.h"

#include <QAbstractButton>

#include <functional>
#include <string>
#include <string_view>

namespace lavena {

/// How the icon in the system tray could look: one of several tiles side by side.
class IconChoice : public QAbstractButton {
public:
    /// The icon as it is while nothing happens, or while a recording runs.
    IconChoice(std::string style, std::string_view title, std::function<void()> onChoice);
    IconChoice(std::string style, MenuBarIcon::Indicator indicator, std::string_view title,
               std::function<void()> onChoice);

    void setChosen(bool isChosen); ///< tells nobody
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    IconChoice(std::string style, MenuBarIcon::Badge badge, MenuBarIcon::Indicator indicator,
               std::string_view title, std::function<void()> onChoice);

    const std::string style_;
    const MenuBarIcon::Badge badge_;
    const MenuBarIcon::Indicator indicator_;
};

} // namespace lavena
