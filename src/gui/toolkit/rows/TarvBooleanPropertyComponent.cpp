#include "gui/toolkit/rows/TarvBooleanPropertyComponent.h"

TarvBooleanPropertyComponent::TarvBooleanPropertyComponent (const juce::String& name, bool initialState,
                                                            Listener* rowListener, int id) :
    TarvPropertyComponentBase (32, id, name),
    listener (rowListener),
    lastState (initialState)
{
    addAndMakeVisible (slider);
    slider.setSize (slider.getBestWidth (30), 30);
    slider.setClickingTogglesState (true);
    setState (initialState);
    slider.addListener (this);
}

TarvBooleanPropertyComponent::~TarvBooleanPropertyComponent()
{
    slider.removeListener (this);
}

void TarvBooleanPropertyComponent::setState (bool on)
{
    lastState = on;
    slider.setToggleState (on, juce::dontSendNotification);
}

void TarvBooleanPropertyComponent::buttonStateChanged (juce::Button*)
{
    if (getState() != lastState) // this is also called when the mouse enters, leaves or presses
        stateChanged();
}

void TarvBooleanPropertyComponent::stateChanged()
{
    lastState = getState();
    if (listener != nullptr)
        listener->booleanPropertyChanged (this);
}
