#pragma once

#include "foundation/BString.h"

#include <cstdint>

namespace Tarv
{

// A hash that is fed in pieces and finished on demand.
class BHashBase
{
public:
    virtual ~BHashBase() = default;

    // Adds bytes. After a digest was taken, the next bytes start a new one.
    bool update (const uint8_t* data, int length);

    // The digest in hexadecimal, with the separator before every fourth byte but the first.
    // Finishes an open hash; empty for one that never got data.
    BString getHexDigest (bool upperCase, const char* separator);

    // The digest as bytes: finishes an open hash. On entry `length` is the room in `out`, on return
    // the length of the digest, or 0 when it does not fit.
    bool takeDigest (uint8_t* out, int* length);

    virtual void reset() { state = State::fresh; }

protected:
    virtual bool begin() = 0;
    virtual bool process (const uint8_t* data, int length) = 0;
    virtual bool finish() = 0;
    virtual bool getDigest (uint8_t* out, int* length) = 0;

private:
    enum class State
    {
        fresh,
        open,
        finished
    };

    State state = State::fresh;
};

} // namespace Tarv
