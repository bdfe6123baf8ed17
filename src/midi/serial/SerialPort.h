#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "midi/devices/Device.h"
#include "midi/serial/SerialConfig.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <optional>

namespace Tr
{

// A serial port, or an alias of one. While it is open for input, a thread of its own reads it.
class SerialPort : public Device
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        // On the reading thread. May close the port, or open it again.
        virtual void dataReceived (SerialPort&, const uint8_t* /*bytes*/, int /*count*/) {}

        // The line went away, perhaps for a moment only, while somebody used this direction of it; or it is
        // back.
        virtual void inputLost (SerialPort&) {}

        virtual void outputReturned (SerialPort&) {}
    };

    SerialPort (DeviceManager& owner, const Tarv::BString& portName, bool isAlias);
    ~SerialPort() override;

    // Sends one MIDI message, or other bytes, whole: all or none, when the port is not open for output, fails
    // or is too far behind. Returns how many. Never waits: what the line doesn't take at once goes out later.
    int write (const void* bytes, int count);

    // The settings that are in force. An alias has those of its port. An open port closes for a moment when
    // they change. Setting them is for the user, and ends a loan; false when they are the same already.
    bool setConfig (const SerialConfig& wanted);
    SerialConfig getConfig() const;

    bool saveConfig (Tarv::BXmlElement& element) const override;
    void loadConfig (const Tarv::BXmlElement& element, bool isLent) override;

    // Of a port, not of an alias. Called in the order of joining.
    Tarv::ListenerList<Listener> listeners;

private:
    class Impl;

    struct Configs
    {
        std::optional<SerialConfig> ofUser; // none: the default
        std::optional<SerialConfig> lent;   // goes before it
        Tarv::BString overruled; // The project that was open when the user set it: it lends no more.

        SerialConfig inForce() const { return lent.value_or (ofUser.value_or (SerialConfig())); }
    };

    Configs getConfigs() const;

    template <typename Change>
    bool changeConfigs (Change&& change);

    bool openImpl (uint32_t directions) override;
    void closeImpl (uint32_t directions) override;
    void copyConfigFrom (const Device& other) override;
    bool isOwnThread() const override;
    bool isBroken() const override;

    void received (const uint8_t* bytes, int count);

    std::atomic<Impl*> opening{ nullptr }; // the current one; owned
    std::atomic<bool> inputEnabled{ false };
    std::atomic<bool> outputEnabled{ false };
    std::atomic<bool> openFailed{ false }; // the last time
    Mutex writeLock;                       // Held by those who write, while `opening` must stay.

    mutable Mutex configLock;
    Configs configs GUARDED_BY (configLock);
};

} // namespace Tr
