#include "Lavena/Controls/Alert.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Texts/L.h"

#include <QCheckBox>
#include <QDialog>
#include <QHBoxLayout>
#include <QPointer>
#include <QVBoxLayout>

namespace lavena {

Alert::Answer Alert::ask(QWidget* parent) const {
    using Style::layoutUnits;
    static QPointer<QDialog> open; // while a question is open, the tray's menu can ask for another one
    if (open) {
        open->raise();
        open->activateWindow();
        return {};
    }
    QDialog dialog(parent);
    open = &dialog;
    dialog.setWindowTitle(toQString(title));
    auto* column = new QVBoxLayout(&dialog);
    column->setContentsMargins(layoutUnits(5), layoutUnits(5), layoutUnits(5), layoutUnits(4));
    column->setSpacing(layoutUnits(2));
    column->setSizeConstraint(QLayout::SetFixedSize);
    auto* heading = new Label(title, Style::Colour::text, Style::TextSize::title, QFont::DemiBold);
    auto* body = new Label(message);
    for (Label* label : {heading, body}) {
        label->setFixedWidth(layoutUnits(84));
        column->addWidget(label);
    }
    body->setVisible(!message.empty());
    QCheckBox* checkBox = nullptr;
    if (!dontShowAgain.empty()) {
        checkBox = new QCheckBox(escapedForButton(dontShowAgain));
        ignoreReturnKey(checkBox);
        column->addWidget(checkBox);
    }

    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(0, layoutUnits(2), 0, 0);
    buttons->addStretch();
    auto* no = makeButton(L::cancel(), [&dialog] { dialog.reject(); });
    auto* yes = makeButton(accept, [&dialog] { dialog.accept(); });
    for (auto* button : {no, yes}) {
        button->setAutoDefault(true); // Return presses the one that has the focus
        buttons->addWidget(button);
    }
    column->addLayout(buttons);
    if (isDangerous) {
        QPalette palette = yes->palette();
        palette.setColor(QPalette::ButtonText, Style::colour(Style::Colour::red));
        yes->setPalette(palette);
    }
    QPushButton* defaultButton = isDangerous ? no : yes;
    defaultButton->setDefault(true);
    defaultButton->setFocus();

    dialog.setAccessibleName(toQString(title));
    dialog.setAccessibleDescription(toQString(message));
    dialog.setModal(true);
    dialog.show();
    dialog.raise();
    dialog.activateWindow();
    const bool isAccepted = dialog.exec() == QDialog::Accepted;
    return {isAccepted, isAccepted && checkBox && checkBox->isChecked()};
}

} // namespace lavena
