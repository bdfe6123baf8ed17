#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

#include <cstdint>

// Base of the rows of lists. A new row flashes. A deleted row turns red, ignores clicks and fades away. Until
// that ends, it can be restored. Message thread only.
class ComponentWithNewOrDeletedAnimations : public SolidComponent
{
public:
    ComponentWithNewOrDeletedAnimations();
    ~ComponentWithNewOrDeletedAnimations() override;

    // Makes the row flash, but only once. A row that is being deleted is restored first.
    void startNewAnimation();

    void startDeleteAnimation();

    // Returns true from startDeleteAnimation() on, unless the row was restored.
    bool isDeleted() const;

    // Whether the row has faded away.
    bool hasGone() const { return gone; }

protected:
    virtual void rowDeleteStarted() {}

    virtual void rowRestored() {}

    // Called when the row has faded away. Delete the row later, because this call runs inside the row's own
    // timer.
    virtual void rowDeleteFinished() {}

    // Returns the colour to which the flash fades.
    virtual juce::Colour highlightColour();

    // Sets the usual colour of rows.
    virtual void resetBackgroundColour();

private:
    class Impl;

    const std::unique_ptr<Impl> animation;
    bool deleted = false;
    bool gone = false;
    bool highlighting = false; // whether the row has flashed since it was created or restored
};
