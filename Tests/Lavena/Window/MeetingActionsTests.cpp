#include "Lavena/Window/MeetingActions.h"

#include "Lavena/Texts/L.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QLineEdit>
#include <QMenu>
#include <QPushButton>

using namespace lavena;
using testing::ElementsAre;

namespace {

using MeetingActionsTests = ScriptedWindow;

TEST_F(MeetingActionsTests, RenamesAMeeting) {
    storeMeeting("Plan", {});
    open();
    const struct {
        const char* typed;
        bool canBeSaved, isSaved; ///< whether the user can press "Save", and does
        const char* title;        ///< afterwards
    } cases[] = {
        {.typed = " \n ", .canBeSaved = false, .isSaved = false, .title = "Plan"},
        {.typed = "Budget", .canBeSaved = true, .isSaved = false, .title = "Plan"},
        {.typed = "  R&D ", .canBeSaved = true, .isSaved = true, .title = "R&D"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.typed);
        EXPECT_TRUE(asksUser(
            [this] { MeetingActions::rename(*app, Meeting(state().meetings.front()), window.get()); },
            [&](QDialog& dialog) {
                dialog.findChild<QLineEdit*>()->setText(each.typed);
                for (auto* button : dialog.findChildren<QPushButton*>())
                    if (button->text().toStdString() == L::save()) {
                        EXPECT_EQ(button->isEnabled(), each.canBeSaved);
                    }
                each.isSaved ? dialog.accept() : dialog.reject();
            }));
        updateWindow();
        EXPECT_THAT(titles(), ElementsAre(each.title));
    }
}

TEST_F(MeetingActionsTests, CannotDeleteAMeetingBeingRecorded) {
    const auto other = storeMeeting("Plan", {});
    open();
    record();
    const auto canDelete = [this](std::int64_t id) {
        QMenu menu;
        MeetingActions::addTo(menu, *app, *std::ranges::find(state().meetings, id, &Meeting::id),
                              window.get());
        const QAction* deletion = menu.actions().back();
        EXPECT_EQ(deletion->text().toStdString(), L::askToDelete());
        return deletion->isEnabled();
    };
    EXPECT_FALSE(canDelete(state().recording.meeting));
    EXPECT_TRUE(canDelete(other));
}

} // namespace
