#pragma once

// How the connections stand, as the tray icon shows it. What counts more comes later.
enum class TrayState
{
    idle,
    connected,
    connecting,    // One is being set up.
    waitingForUser // A password or a decision is missing.
};

// Of all protocols together. Creates nothing: what doesn't exist is idle.
TrayState currentTrayState();
