#pragma once

/// One function per command. Each takes what it needs from the session, writes its results to standard output
/// and everything else to standard error, and throws if it fails.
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
