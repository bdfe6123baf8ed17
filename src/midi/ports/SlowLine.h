#pragma once

#include "foundation/SendQueue.h"

namespace Tr
{

// Decides what a line gets that is slower than the player. It is a rule for SendQueue, for whole messages.
//
// Clocks and active sensing are never sent. When as many messages wait as make 4 KiB of notes, new Note Ons
// are refused. Any other new short message then replaces the waiting message that it makes obsolete: an older
// value of the same controller, bend or pressure, or the Note On that it ends.
Tarv::SendQueue::Fate admitToSlowLine (Tarv::SendQueue::Messages& waiting, Tarv::SendQueue::Bytes message);

// Whether the message ends a note, a pedal or a bent pitch wheel. Such messages are still sent when a line
// closes.
bool endsSound (const Tarv::SendQueue::Message&);

} // namespace Tr
