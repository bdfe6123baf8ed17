#pragma once

#include "gui/toolkit/rows/TarvPropertyComponentBase.h"
#include "gui/toolkit/widgets/ToggleButtonOnOffSlider.h"

// A row with an on/off switch.
class TarvBooleanPropertyComponent : public TarvPropertyComponentBase, private juce::Button::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        // Called when the user has moved the switch.
        virtual void booleanPropertyChanged (TarvBooleanPropertyComponent* row) = 0;
    };

    TarvBooleanPropertyComponent (const juce::String& name, bool initialState, Listener* rowListener, int id);
    ~TarvBooleanPropertyComponent() override;

    bool getState() const { return slider.getToggleState(); }

    // The listener isn't called.
    void setState (bool on);

protected:
    // Called when the user has moved the switch. Stores the state and calls the listener.
    virtual void stateChanged();

private:
    void buttonClicked (juce::Button*) override {}

    void buttonStateChanged (juce::Button* button) override;

    ToggleButtonOnOffSlider slider;
    Listener* const listener;
    bool lastState;
};
