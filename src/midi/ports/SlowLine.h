#pragma once

#include "foundation/SendQueue.h"

namespace Tr
{

// What a line that can't keep up with the player still gets: a rule for SendQueue, for whole messages.
//
// No clock and no active sensing. Once as many messages wait as make 4 KiB of notes, a new short one takes
// the place of the one that it makes void: an older value of the same controller, bend or pressure, or the
// Note On that it ends. Other Note Ons are refused then.
Tarv::SendQueue::Fate admitToSlowLine (Tarv::SendQueue::Messages& waiting, Tarv::SendQueue::Bytes message);

// Whether it ends a note, a pedal or a bent pitch wheel: what is kept when a line closes.
bool endsSound (const Tarv::SendQueue::Message&);

} // namespace Tr
