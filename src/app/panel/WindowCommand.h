#pragma once

// What the main window can be told to do, and its pages. The numbers come from its menus, from an alert's
// button ("show.530") and from the pages (RootWindowController::sendMessage). They stay as they are: alerts
// of all folders have them in their texts.
namespace WindowCommand
{
enum Id : int
{
    rescanPorts = 20,
    openLog = 50,
    toggleLog = 51,
    importSettings = 60,
    exportSettings = 61,
    toggleAutostart = 62,
    toggleDocumentation = 63, // whether the open project offers it

    showWindow = 100,
    hideWindow = 101,
    minimiseWindow = 102,
    showOnMainMonitor = 103,
    quit = 104,

    // These switch notices on and off.
    noticeIncoming = 410,
    noticeConnected = 411,
    noticeDisconnected = 412,
    noticeDevice = 420,
    noticeTarvBox = 430,

    // Pages
    deviceDetails = 500, // of the device that the argument names
    routerPage = 505,
    virtualPortsPage = 510,
    translatorPage = 515,
    directPortsPage = 520,
    portsPage = 530,
    addressPage = 535, // "Connect to IP address..."
    settingsPage = 600,
    networkPage = 601, // This one and the next two open from the settings only.
    portNamesPage = 602,
    scalingPage = 605,
    updatesPage = 606,

    checkUpdates = 801,

    // The first items of lists in the menus
    selectProject = 302,
    togglePreset = 1100,
    disconnectPeer = 10000,
    disconnectAll = 19910,
    connectPeer = 20000,
    openWebPage = 21000
};

// Each item of a list has a number of its own, from that of the command on.
struct Range
{
    Id first;
    int last;
};

inline constexpr Range projects{ selectProject, 399 };
inline constexpr Range presets{ togglePreset, 1190 };
inline constexpr Range connected{ disconnectPeer, 19900 };
inline constexpr Range available{ connectPeer, 20998 };
inline constexpr Range webPages{ openWebPage, 21999 };
} // namespace WindowCommand
