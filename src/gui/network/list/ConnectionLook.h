#pragma once

#include "foundation/BString.h"

#include <cstdint>

// What a row or a page shows of a connection: a line of text, a light and buttons. The functions lookOf()
// choose these values by the state of the peer.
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

        const char* text = ""; // empty: there is no such button
        uint32_t colour = green;
        Blink blink = Blink::none;
        // Whether the button is "Remove". With any other text, the button ends a connection or the wait for
        // one.
        bool forgetsAddress = false;
    };

    static constexpr uint32_t green = 0xffa3cc4c, red = 0xffff3030, grey = 0xff808080;

    // Returns "Status: detail", or only one of them if the other is empty.
    Tarv::BString getLine() const
    {
        return status.isEmpty() || detail.isEmpty() ? status + detail : status + ": " + detail;
    }

    Tarv::BString status, detail;
    Light light = Light::none;
    Blink lightBlink = Blink::none;
    Button connect;
    Button disconnect;
    Button password;       // shown while the peer wants a password
    bool isLocked = false; // whether a password protects the connection
};
