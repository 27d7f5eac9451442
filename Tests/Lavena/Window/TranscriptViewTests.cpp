#include "Lavena/Window/TranscriptView.h"

#include "Lavena/Controls/TextColumn.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/StatusLine.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QLabel>
#include <QScrollBar>

using namespace lavena;

namespace {

class TranscriptViewTests : public ScriptedWindow {
protected:
    TextColumn& utterances() const {
        return *find<TextColumn>(
            [this](TextColumn& column) { return find<TranscriptView>()->isAncestorOf(&column); });
    }
    std::string row(std::size_t index) const { return utterances().screenReaderText(index).toStdString(); }
    bool offersJump() const { return button(L::jumpToLatest()); }
    void speak() {
        const std::size_t before = state().segments.size();
        callSound->speak();
        waitFor([&] { return state().segments.size() > before; });
        updateWindow();
    }
    /// Returns the texts of the status line, separated by "|".
    std::string status() const {
        std::string all;
        for (auto* label : find<StatusLine>()->findChildren<QLabel*>())
            if (label->isVisible()) all += (all.empty() ? "" : "|") + label->text().toStdString();
        return all;
    }
};

TEST_F(TranscriptViewTests, FollowsTheMeetingUnlessTheUserReadsFurtherUp) {
    const auto other = storeMeeting("Plan", std::vector<std::string>(60, "Something."));
    open();
    record();
    updateWindow();
    EXPECT_TRUE(shows(L::noSegmentsLive()));
    for (int i = 0; i < 20; ++i) speak();
    EXPECT_FALSE(shows(L::noSegmentsLive()));
    EXPECT_TRUE(utterances().isAtEnd());
    EXPECT_GT(utterances().firstVisible(), 0u);
    EXPECT_FALSE(offersJump());

    // The user scrolls up: the text that they read stays where it is.
    QScrollBar& scrollBar = *utterances().verticalScrollBar();
    scrollBar.setValue(100);
    updateWindow();
    const auto first = utterances().firstVisible();
    const QRect place = utterances().boxOf(first);
    speak();
    EXPECT_TRUE(offersJump());
    EXPECT_EQ(utterances().firstVisible(), first);
    EXPECT_EQ(utterances().boxOf(first), place);
    scrollBar.setValue(scrollBar.maximum());
    EXPECT_FALSE(offersJump());

    // When the user selects another meeting, its end is shown.
    scrollBar.setValue(0);
    speak();
    EXPECT_TRUE(offersJump());
    app->setSelection(SidebarItem{other});
    updateWindow();
    EXPECT_FALSE(offersJump());
    EXPECT_TRUE(utterances().isAtEnd());
}

TEST_F(TranscriptViewTests, ShowsWhoSpoke) {
    TranscriptStore store(services.databasePath);
    const auto id = store.createMeeting("Plan", loop.start).id;
    constexpr double hour = 3600;
    store.append({id, hour, hour + 2, Speaker::me, "R&D <b>now</b>", {}});
    store.append({id,
                  hour + 10,
                  hour + 14,
                  Speaker::others,
                  "Yes. No.",
                  {{" Yes.", hour + 10, hour + 11}, {" No.", hour + 13, hour + 14}}});
    store.endMeeting(id, loop.start + hour + 100);
    open();
    app->setSelection(SidebarItem{id});
    updateWindow();
    EXPECT_EQ(row(0), "01:00:00 · Me\nR&D <b>now</b>");
    EXPECT_EQ(row(1), "01:00:10 · Others\nYes. No.");

    store.replaceSpeakerTurns(id,
                              {{.start = hour + 9, .end = hour + 11.5, .speaker = 1},
                               {.start = hour + 12, .end = hour + 15, .speaker = 2}},
                              /*coveredUntil=*/hour + 100, /*final=*/true);
    store.setSpeakerNames(id, {{2, "Anna"}});
    app->setSelection(SidebarItem::setup());
    open();
    app->setSelection(SidebarItem{id});
    updateWindow();
    EXPECT_EQ(row(1), "01:00:10 · Speaker 1\nYes.\n01:00:13 · Anna\nNo.");
    utterances().selectAll();
    EXPECT_EQ(utterances().selectedText().toStdString(),
              row(0) + "\n\n01:00:10 · Speaker 1\nYes.\n\n01:00:13 · Anna\nNo.");
}

TEST_F(TranscriptViewTests, StatusLineShowsTheProgress) {
    Gate recognitionGate, identificationGate;
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    beforeIdentifying = [&] { identificationGate.wait(); };
    const auto finished = storeMeeting("Plan", {});
    open();
    app->setSelection(SidebarItem{finished});
    updateWindow();
    EXPECT_EQ(status(), L::shortDate(state().meeting->startedAt) + " · 30 min");

    record();
    updateWindow();
    EXPECT_EQ(status(), "Transcribing|00:00:00");
    callSound->speak();
    callSound->speak();
    waitFor([this] { return state().backlog.at(state().recording.meeting) == 2; });
    updateWindow();
    EXPECT_EQ(status(), "Transcribing|00:00:00|" + L::backlog(2));

    app->stopMeeting(AppModel::StopReason::manual);
    updateWindowWithoutWaiting();
    EXPECT_EQ(status(), L::stopping() + "|" + L::backlog(2));
    recognitionGate.open();
    waitFor([this] { return !state().identifyingSpeakers.empty(); });
    updateWindowWithoutWaiting();
    EXPECT_EQ(status(), L::identifyingSpeakers());
    identificationGate.open();
    updateWindow();
    EXPECT_EQ(status(), L::shortDate(state().meeting->startedAt) + " · 0 min");
}

} // namespace
