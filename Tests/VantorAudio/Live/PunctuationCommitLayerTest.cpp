#include "VantorAudio/Live/PunctuationCommitLayer.h"

#include "Platform/Tasks/Stream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <vector>

using namespace vantor;
using Kind = CommitReason::Kind;

TEST(PunctuationCommitLayer, CommitsFinishedSentences) {
    struct Case {
        std::vector<const char*> partials; ///< null is an end of utterance
        const char *committed, *uncommitted, *total;
    };
    for (const Case& c :
         {Case{{"Hello world. How are"}, "Hello world. ", "How are", "Hello world. How are"},
          {{"One. Two! three"}, "One. Two! ", "three", "One. Two! three"},
          {{"Done."}, "Done. ", "", "Done. "},
          {{"How are", nullptr, "Fine."}, "How are Fine. ", "", "How are Fine. "},
          {{"How are", nullptr, "you"}, "How are", "you", "How are you"},
          {{"It costs 3.5 million"}, "", "It costs 3.5 million", "It costs 3.5 million"},
          {{"He said \"Go.\" and left"}, "He said \"Go.\" ", "and left", "He said \"Go.\" and left"},
          {{"(„Go!“) And"}, "(„Go!“) ", "And", "(„Go!“) And"},
          {{"你好。再见"}, "你好。 ", "再见", "你好。 再见"},
          {{"“你好。”“再见"}, "“你好。” ", "“再见", "“你好。” “再见"},
          {{"a", "a b", "a b c"}, "", "a b c", "a b c"}}) {
        PunctuationCommitLayer layer({.punctuationMarks = {".", "!", "?", "。"}});
        CommitLayerUpdate update;
        for (const char* partial : c.partials)
            update = partial ? layer.processPartialText(partial) : layer.processEOU();
        EXPECT_EQ(update.committedText, c.committed);
        EXPECT_EQ(update.ghostText, c.uncommitted);
        EXPECT_EQ(update.totalText, c.total);
    }
}

TEST(PunctuationCommitLayer, CommitsAfterAPause) {
    platform::Stream<CommitLayerUpdate> updates;
    PunctuationCommitLayer layer({.debounceTimeout = 0.05});
    layer.setUpdateCallback([&](const CommitLayerUpdate& update) { updates.push(update); });
    layer.processPartialText("one two");
    std::vector<std::optional<CommitReason>> reasons;
    CommitLayerUpdate last;
    for (int i = 0; i < 2; ++i) {
        last = *updates.next();
        reasons.push_back(last.lastCommitReason);
    }
    EXPECT_THAT(reasons, testing::ElementsAre(std::nullopt, CommitReason{Kind::debounceTimeout}));
    EXPECT_EQ(last.committedText, "one two");

    // Empty commits are reported as well.
    EXPECT_EQ(layer.manualCommit().lastCommitReason, CommitReason{Kind::manualCommit});
    EXPECT_EQ(updates.next()->totalText, "one two");
    layer.reset();
    EXPECT_EQ(updates.next()->totalText, "");
}

TEST(PunctuationCommitLayer, CanBeDestroyedInItsCallback) {
    for (const char* partial : {"Done.", "after a pause"}) {
        platform::Stream<bool> ended;
        auto layer = std::make_unique<PunctuationCommitLayer>(
            PunctuationCommitLayer::Settings{.debounceTimeout = 0.01});
        layer->setUpdateCallback([&](const CommitLayerUpdate& update) {
            if (!update.lastCommitReason) return;
            layer.reset();
            ended.push(true);
        });
        layer->processPartialText(partial);
        ended.next();
    }
}
