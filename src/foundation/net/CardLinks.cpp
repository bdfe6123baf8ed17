#include "foundation/net/CardLinks.h"

namespace Tarv
{

BStringList CardLinks::update (const std::map<std::string, bool>& cards, Time now)
{
    BStringList news;
    for (const auto& [name, isConnected] : cards)
    {
        const auto [card, isNew] = lostSince.try_emplace (name);
        auto& lost = card->second;
        if (isConnected && lost)
            news.list.add (
                BString::format ("The network card \"%s\" is connected after %.1f s without a network.",
                                 name.c_str(), std::chrono::duration<double> (now - *lost).count()));
        else if (! isConnected && ! lost && ! isNew)
            news.list.add (BString::format (
                name.starts_with ('w') ? "The network card \"%s\" has lost its Wi-Fi."
                                       : "The network card \"%s\" has lost its connection. Perhaps the "
                                         "cable is loose, or the router or switch is off.",
                name.c_str()));
        if (isConnected)
            lost.reset();
        else if (! lost)
            lost = now;
    }
    return news;
}

} // namespace Tarv
