#pragma once

#include "Lavena/Controls/View.h"

#include <QBasicTimer>
#include <QListView>

namespace lavena {

/// The setup and the meetings, newest first. The window shows what is selected here.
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
    bool isFollowing_ = false; ///< the selection follows the model, not the user
    RecordingState shown_;
    QBasicTimer spinning_;
};

} // namespace lavena
