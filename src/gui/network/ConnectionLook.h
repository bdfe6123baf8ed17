#pragma once

#include "foundation/BString.h"

#include <cstdint>

// What a row or a page shows of a connection: its line of text, its light and its two buttons. Plain values,
// which tables make of the state of a peer.
struct ConnectionLook
{
    enum class Light
    {
        none,
        grey,
        green,
        yellow,
        red
    };

    enum class Blink
    {
        none,
        slow,
        fast
    };

    struct Button
    {
        bool isShown() const { return *text != 0; }

        const char* text = ""; // Empty: there is no such button.
        uint32_t colour = green;
        Blink blink = Blink::none;
        bool forgetsAddress = false; // "Remove", unlike all that end a connection, or the wait for one.
    };

    static constexpr uint32_t green = 0xffa3cc4c, red = 0xffff3030, grey = 0xff808080;

    // "Status: detail", or the one that there is.
    Tarv::BString getLine() const
    {
        return status.isEmpty() || detail.isEmpty() ? status + detail : status + ": " + detail;
    }

    Tarv::BString status, detail;
    Light light = Light::none;
    Blink lightBlink = Blink::none;
    Button connect;
    Button disconnect;
    Button password;       // The peer wants one.
    bool isLocked = false; // A password protects the connection.
};
