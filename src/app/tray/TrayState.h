#pragma once

// The state of all connections, as the tray icon shows it. The states are in ascending order of priority.
enum class TrayState
{
    idle,
    connected,
    connecting,    // one is being established
    waitingForUser // for a password or a decision
};

// Returns the state with the highest priority among all protocols. A protocol that isn't running counts as
// idle, and isn't started by this call.
TrayState currentTrayState();
