#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QTimeEdit>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

/// The fields of the setup page. `onChoice` and `onChange` are called only when the user changes something,
/// not when the program does.
///
/// The mouse wheel scrolls the pane and never changes a value.
namespace lavena {

/// A drop-down list to choose one of many values from.
class Choice : public QComboBox {
public:
    /// `textFor` returns the text that the list shows for a value.
    Choice(const std::vector<std::string>& values,
           const std::function<std::string(const std::string&)>& textFor,
           std::function<void(const std::string&)> onChoice);

    void choose(std::string_view value); ///< clears the selection if the value is unknown
    QSize minimumSizeHint() const override;

protected:
    void wheelEvent(QWheelEvent* event) override;
};

/// A field for a time of day, in minutes after midnight.
class TimeField : public QTimeEdit {
public:
    /// `name` is for screen readers.
    TimeField(std::string_view name, std::function<void(int minutes)> onChange);

    void setMinutes(std::int64_t minutes);

protected:
    void wheelEvent(QWheelEvent* event) override;
};

/// A check box whose name is always on one line. A name that is too long is shortened, and a tooltip shows
/// all of it.
class LineCheckBox : public QCheckBox {
public:
    LineCheckBox(std::string_view name, std::function<void(bool)> onChange);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    const QString name_;
};

/// Shows the path of a file or folder on one line, shortened in the middle if it is too long. When the user
/// clicks it, it shows the whole path, selected for copying.
class PathField : public QLineEdit {
public:
    /// `name` is for screen readers.
    explicit PathField(std::string_view name);

    void setPath(std::string_view path);

protected:
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void updateText();

    QString path_;
};

} // namespace lavena
