#pragma once

#include <functional>

// The thread that the program starts on. Master, settings and projects work there, and windows when there are
// any.
namespace MainThread
{

using Task = std::function<void()>;

// Soon, one after the other. Any thread.
void run (Task task);

// The program is to end. Any thread, and signals.
void end();

// SIGINT, SIGTERM and SIGHUP end it in order, a second one at once.
void endOnSignals();

// The first step of the end. What the program waits for then may hang, like a JACK server that doesn't
// answer: after 10 seconds the log tells what it was, and the process ends with code 1.
void limitEnd();

// Hands over each task as it comes until the program is to end. Those that are left then are dropped.
void work (const std::function<void (Task)>& execute);

} // namespace MainThread
