#pragma once

namespace Tarv
{
class BString;
}

// Creates or removes the twenty routes that Ostrel devices need. Each route leads from a virtual port back to
// the same port. If the first route exists, removes all of them. Otherwise creates the ports and routes,
// unless `createWhenMissing` is false. Appends to `status` what it did. Not used yet.
void updateOstrelPorts (Tarv::BString& status, bool createWhenMissing = true);
