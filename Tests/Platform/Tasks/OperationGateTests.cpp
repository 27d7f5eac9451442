#include "Platform/Tasks/OperationGate.h"
#include "Platform/Tasks/RunningOperations.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"

#include <gtest/gtest.h>

#include <optional>

using namespace platform;

TEST(OperationGate, CancelledOperationsDoNotBlockOthers) {
    OperationGate gate;
    std::optional<OperationGate::Turn> first(gate);
    EXPECT_THROW(OperationGate::Turn{gate}, std::logic_error); // it would wait for itself
    const Task<> waiting([&] { const OperationGate::Turn turn(gate); });
    const Task<> necessary([&] { const OperationGate::UncancellableTurn turn(gate); });
    waiting.cancel();
    necessary.cancel();
    EXPECT_THROW(waiting.value(), CancellationError);
    EXPECT_FALSE(necessary.isFinished());
    first.reset();
    EXPECT_NO_THROW(necessary.value());
    // The gate is free, but the operation is already cancelled.
    const Cancellation cancelled;
    cancelled.cancel();
    const CancellationScope scope(cancelled);
    EXPECT_THROW(OperationGate::Turn{gate}, CancellationError);
}

TEST(RunningOperations, CancelAllDoesNotAffectLaterOnes) {
    RunningOperations operations;
    Stream<bool> begun;
    const auto wait = [&] {
        const RunningOperations::Scope scope(operations);
        begun.push(true);
        sleepSeconds(1e9);
    };
    const Task<> first(wait), second(wait);
    begun.next();
    begun.next();
    operations.cancelAll();
    EXPECT_THROW(first.value(), CancellationError);
    EXPECT_THROW(second.value(), CancellationError);
    const Task<> later(wait);
    begun.next();
    EXPECT_FALSE(later.isFinished());
    later.cancel(); // a task's own cancellation counts as well
    EXPECT_THROW(later.value(), CancellationError);
}
