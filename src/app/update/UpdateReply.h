#pragma once

#include "foundation/BString.h"

#include <cstdint>

// The newest version for one system, as the update service tells of it.
struct UpdateInfo
{
    Tarv::BString version; // Empty: nothing is known.
    int32_t build = 0;
    Tarv::BString name; // of the product
    Tarv::BString url;
    Tarv::BString info; // what is new, in a little HTML
    int64_t size = 0;   // of the download in bytes

    bool operator== (const UpdateInfo&) const = default;
};

// What the service answered: an entry, or an error text for the user.
struct UpdateReply
{
    UpdateInfo update;
    Tarv::BString error;
    bool isUnreadable = false;
    bool hasNoDownload = false; // for this system
};

UpdateReply readUpdateReply (const Tarv::BString& text, const Tarv::BString& system);

// The only addresses that are opened: what is downloaded there gets installed. Else empty.
Tarv::BString safeDownloadUrl (const Tarv::BString& url);
