#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "midi/devices/Device.h"
#include "midi/serial/SerialConfig.h"

#include <atomic>
#include <cstdint>
#include <mutex>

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

    // An alias has the settings of its port. An open port closes for a moment when they change. False when
    // they are the same already.
    bool setConfig (const SerialConfig& wanted);
    SerialConfig getConfig() const;

    bool saveConfig (Tarv::BXmlElement& element) const override;
    bool loadConfig (const Tarv::BXmlElement& element) override;

    // Of a port, not of an alias. Called in the order of joining.
    Tarv::ListenerList<Listener> listeners;

private:
    class Impl;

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
    std::mutex writeLock;                  // Held by those who write, while `opening` must stay.

    mutable std::mutex configLock;
    SerialConfig config;
};

} // namespace Tr
