/*
 * Declares the row that shows a route between two ports. It keeps the facts shown last together
 * with the state derived from them, and refresh() replaces both.
 */
#pragma once

#include "gui/pages/EditableListPage.h"
#include "gui/pages/RouteRowState.h"
#include "gui/toolkit/pictures/BDrawableComponent.h"
#include "gui/toolkit/pictures/BImageButton.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvCheckBox.h"

class MIDIRouterPanel;

// A row of the page "MIDI Router".
class RouteGUIEntry : public EditableRow, private juce::Button::Listener
{
public:
    RouteGUIEntry (MIDIRouterPanel& page, const RouteFacts& shownRoute);

    Tr::MIDIRoute* getRoute() const { return facts.route; }

    // Compares the route itself and not its facts, so the row still matches after a port or flag
    // of the route has changed.
    bool shows (const RouteFacts& route) const { return route.route == facts.route; }

    void refresh (const RouteFacts& route);

    void lookAndFeelChanged() override;

    // A blocked route gets neither the delete mark nor the details button.
    bool canBeDeleted() const override { return ! facts.isBlocked; }

    static bool isBefore (const RouteGUIEntry& a, const RouteGUIEntry& b);

private:
    struct Side
    {
        juce::Label prefix;
        MultilineLabel name;
        // The dimming that the labels have now. show() compares it with the new state to avoid
        // needless colour changes.
        bool isDimmed = false;
    };

    void show (Side& side, const RouteRowState::Side& newState);
    static void dimTexts (Side& side);
    static void place (Side& side, int x, int width, int height);
    void layoutContent() override;
    void buttonClicked (juce::Button* button) override;
    juce::Colour highlightColour() override;
    void resetBackgroundColour() override;

    MIDIRouterPanel& page;
    RouteFacts facts;
    RouteRowState state;

    TarvCheckBox tickBox;
    Side from, to;
    Tarv::BDrawableComponent arrow;
    BImageButton detailsButton{ "Details" };
    LayoutLine line;
};
