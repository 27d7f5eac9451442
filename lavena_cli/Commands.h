#pragma once

/// One function a command. Each takes what it needs from the session, writes its results to the standard
/// output and everything else to the standard error, and throws what makes it fail.
namespace lavena::cli {

struct Session;

void downloadModel(Session& session);
void transcribe(Session& session);
void ask(Session& session);
void audioApps(Session& session);
void meeting(Session& session);
void compareWords(Session& session);
void diarize(Session& session);

} // namespace lavena::cli
