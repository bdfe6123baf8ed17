#pragma once

// The state of all connections, as the tray icon shows it. The states are in ascending order of priority.
enum class TrayState
{
    idle,
    connected,
    connecting,    // one is being established
    waitingForUser // for a password or a decision
};

// Returns the state over all protocols. Creates no singleton: a protocol that isn't running is idle.
TrayState currentTrayState();
