#pragma once

#include "Lavena/Model/MenuBarIcon.h"

#include <QAbstractButton>

#include <functional>
#include <string>
#include <string_view>

namespace lavena {

/// A button that shows one possible look of the tray icon. Several of them are side by side, and the user
/// chooses one.
class IconChoice : public QAbstractButton {
public:
    /// Shows the icon as it looks while nothing is recorded. `onChoice` is called when the user chooses it.
    IconChoice(std::string style, std::string_view title, std::function<void()> onChoice);
    /// Shows the icon as it looks during a recording, with this indicator.
    IconChoice(std::string style, MenuBarIcon::Indicator indicator, std::string_view title,
               std::function<void()> onChoice);

    void setChosen(bool isChosen); ///< without calling `onChoice`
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
    const MenuBarIcon::Badge badge_;         ///< the state of the recording that the icon shows
    const MenuBarIcon::Indicator indicator_; ///< how it shows a recording
};

} // namespace lavena
