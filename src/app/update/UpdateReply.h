#pragma once

#include "foundation/BString.h"

#include <cstdint>

// The newest version for one operating system, as the update service describes it.
struct UpdateInfo
{
    Tarv::BString version; // empty: nothing is known
    int32_t build = 0;
    Tarv::BString name; // of the product
    Tarv::BString url;
    Tarv::BString info; // what is new, as simple HTML
    int64_t size = 0;   // of the download, in bytes

    bool operator== (const UpdateInfo&) const = default;
};

// The service's answer: an entry, or an error text for the user.
struct UpdateReply
{
    UpdateInfo update;
    Tarv::BString error;
    bool isUnreadable = false;
    bool hasNoDownload = false; // for this operating system
};

UpdateReply readUpdateReply (const Tarv::BString& text, const Tarv::BString& system);

// Returns `url` if it begins with https://, otherwise an empty text. Open no other address, because users
// install what they download there.
Tarv::BString safeDownloadUrl (const Tarv::BString& url);
