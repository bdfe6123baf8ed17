#pragma once

#include "gui/toolkit/rows/TarvPropertyComponentBase.h"
#include "gui/toolkit/widgets/Clicks.h"

// A row that can be clicked, as long as it has a listener.
class TarvButtonPropertyComponent : public TarvPropertyComponentBase
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void buttonPropertyClicked (TarvButtonPropertyComponent* row) = 0;
    };

    TarvButtonPropertyComponent (int height, int id, const juce::String& name, Listener* rowListener);

    void setListener (Listener* newListener);

    // The hand or the arrow, as the row can be clicked or not. Shown at once.
    void updateMouseCursor();

    // Its name begins there, in line with what stands above and below.
    void beginAtLeftEdge();

    void enablementChanged() override;

    void paintOverChildren (juce::Graphics& g) override { clicks.paintRing (g); }

protected:
    // Before the listener hears of the click.
    virtual void clicked() {}

    virtual void listenerChanged() {}

    bool hasListener() const { return clickListener != nullptr; }

    bool isClickable() const { return hasListener() && isEnabled(); }

    void paintRowBackground (juce::Graphics& g, int width, int height) override;

private:
    Listener* clickListener;
    Clicks clicks;
};
