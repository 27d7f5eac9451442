#pragma once

#include <QPlainTextEdit>

#include <functional>
#include <string>
#include <string_view>

namespace lavena {

/// A field for plain text. It grows with the text up to `maximumLines`, then it scrolls.
class TextField : public QPlainTextEdit {
public:
    struct Height {
        int minimumLines, maximumLines;
    };
    TextField(std::string_view placeholder, Height height);

    std::string text() const;
    void setText(std::string_view text); ///< without calling `onChange`

    std::function<void()> onChange;
    std::function<void()> onReturn; ///< called for Return; if set, Shift+Return starts a new line

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void alignByLanguage();
    void adjustHeight();

    const QString placeholder_;
    const int minimumLines_, maximumLines_;
};

} // namespace lavena
