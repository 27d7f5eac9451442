#pragma once

/// The commands of lavena-cli, one function for each, with the same name. usage() describes them. They write
/// their results to standard output and everything else to standard error, and throw if they fail.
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
