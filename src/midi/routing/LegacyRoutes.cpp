#include "midi/routing/LegacyRoutes.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/ErrorMessageCallback.h"
#include "midi/routing/MIDIRouteSetsAuto.h"
#include "midi/routing/MIDIRouter.h"

namespace Tr
{

using Tarv::ApplicationSettings;
using Tarv::BString;
using Tarv::BVar;

static constexpr const char* oldSection = "MIDI.routes";

static BVar currentRoutes()
{
    BVar routes;
    MIDIRouter::instance()->toJSON (routes);
    return routes;
}

static void removeOldKeys (ApplicationSettings& settings, ApplicationSettings::Section& section)
{
    section.remove ("Routes");
    for (int number = 0; section.remove ("In" + BString::fromInt (number)); ++number)
        section.remove ("Out" + BString::fromInt (number));
    if (section.getAll().isEmpty())
        settings.removeSection (oldSection);
}

void importLegacyRoutes (const BString& newSection, const BString& setName)
{
    auto* settings = ApplicationSettings::getInstance();
    auto* section = settings->findSection (oldSection);
    if (section == nullptr || ! (section->has ("In0") || section->has ("Routes")))
        return;

    auto* router = MIDIRouter::instance();
    MIDIRouteSetsAuto::restoreRouteSet (newSection, setName);
    const int before = router->countActiveRoutes();
    const auto kept = currentRoutes();

    Tarv::BIniFile copy;
    settings->saveToIniFile (copy);
    router->loadRoutes (copy);
    if (router->countActiveRoutes() > 0)
    {
        // The old routes come first, so that a route that is in both lists keeps its present state.
        auto all = currentRoutes();
        for (const auto& route : kept.getElements())
            all.asArray().add (route);
        router->replaceByJSON (all.toJSON());
        settings->getSection (newSection)->setString (setName, currentRoutes().toJSON (7));
        removeOldKeys (*settings, *section);

        const int imported = router->countActiveRoutes() - before;
        if (imported > 1)
            Tarv::logInfo ("%d legacy MIDI Routes have been imported into the MIDI Router.", imported);
        else if (imported == 1)
            Tarv::logInfo ("One legacy MIDI Route has been imported into the MIDI Router.");
    }
    router->removeAllRoutes();
}

} // namespace Tr
