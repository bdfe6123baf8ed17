#pragma once

#include <cstdint>

// The types of the packets of a session. "Server" is the side that accepted the connection.
enum QTMNP_MessageType : uint8_t
{
    QTMNP_MT_KeepAlive = 0,

    // Datagrams of the directory; never in a session.
    QTMNP_MT_DirectoryQuery = 1,
    QTMNP_MT_DirectoryAnnounce = 2,
    QTMNP_MT_DirectoryWithdraw = 3,

    QTMNP_MT_IdentityRequest = 16,
    QTMNP_MT_Identity = 17,
    QTMNP_MT_CapsRequest = 18, // also the ping of the heartbeat
    QTMNP_MT_Caps = 19,

    QTMNP_MT_Disconnect = 32,
    QTMNP_MT_SessionRequest = 33,              // to the server
    QTMNP_MT_SessionEstablished = 34,          // to the client
    QTMNP_MT_SessionPasswordRequest = 35,      // to the client
    QTMNP_MT_SessionPassword = 36,             // to the server
    QTMNP_MT_SessionPasswordIncorrect = 37,    // to the client
    QTMNP_MT_AuthenticateSession = 38,         // to the client
    QTMNP_MT_AuthenticateSessionResponse = 39, // to the server

    // Sub-ports: the provider offers ports, the consumer opens them.
    QTMNP_MT_SubPortListSubscribe = 42, // to the provider
    QTMNP_MT_SubPortList = 43,          // to the consumer
    QTMNP_MT_SubPortOpen = 44,          // to the provider
    QTMNP_MT_SubPortOpenReply = 45,     // to the consumer
    QTMNP_MT_SubPortClose = 46,
    QTMNP_MT_SubPortFlags = 47, // to the consumer

    QTMNP_MT_MIDI = 48,
    QTMNP_MT_Bond = 49, // see BondMessages.h; in datagrams of the directory too
    QTMNP_MT_OSC = 50,
    QTMNP_MT_SubPortData = 51
};

// The bits of the capability byte. A feature is used when both sides have its bit.
enum QTMNP_Capability : uint8_t
{
    QTMNP_Cap_MIDI = 0x01,
    QTMNP_Cap_OSC = 0x04,
    QTMNP_Cap_SubPortProvider = 0x08,
    QTMNP_Cap_SubPortConsumer = 0x10
};

// What this program announces.
constexpr uint8_t QTMNP_ownCapabilities =
    QTMNP_Cap_MIDI | QTMNP_Cap_SubPortProvider | QTMNP_Cap_SubPortConsumer;

enum QTMNP_SubPort_Type : uint8_t
{
    QTMNP_SubPort_DirectMIDI = 2, // the computer's own MIDI ports
    QTMNP_SubPort_lastType = 4    // 1 to 4 are valid
};

// Directions of a sub-port, seen from the consumer.
enum QTMNP_SubPort_Direction : uint16_t
{
    QTMNP_SubPort_In = 1, // data from the provider
    QTMNP_SubPort_Out = 2 // data to the provider
};

// Why a sub-port could not be opened, or was closed.
enum QTMNP_SubPort_Reason : uint8_t
{
    QTMNP_SubPort_Success = 0,
    QTMNP_SubPort_ClosedByUser = 1,
    QTMNP_SubPort_ConnectionTerminated = 2,
    QTMNP_SubPort_ApplicationTerminated = 3,
    QTMNP_SubPort_IdInUse = 4,
    QTMNP_SubPort_GeneralError = 5,
    QTMNP_SubPort_PortVanished = 6,
    QTMNP_SubPort_AliasNotAssigned = 7,
    QTMNP_SubPort_OpenError = 8,
    QTMNP_SubPort_DirectionNotSupported = 9,
    QTMNP_SubPort_AlreadyOpen = 10
};
