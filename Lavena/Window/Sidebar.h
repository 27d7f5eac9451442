#pragma once

#include "Lavena/Controls/View.h"

#include <QBasicTimer>
#include <QListView>

namespace lavena {

/// The list at the side of the window, with the setup page and then the meetings, newest first. The window
/// shows what the user selects in it.
class Sidebar : public View<QListView> {
public:
    explicit Sidebar(AppModel& model);
    ~Sidebar() override;

    QSize minimumSizeHint() const override;
    QSize sizeHint() const override;

private:
    class Rows;
    class RowDelegate;

    void changed(Changes changes) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index,
                                                         const QEvent* event) const override;
    void showSelection();

    std::unique_ptr<Rows> rows_;
    std::unique_ptr<RowDelegate> delegate_;
    bool isUpdatingRows_ = false;   ///< true while changed() runs: what it selects isn't the user's choice
    RecordingState shownRecording_; ///< the state of the recording that the rows show
    QBasicTimer spinnerTimer_;
};

} // namespace lavena
