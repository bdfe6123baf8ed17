#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

#include <cstdint>

// Base of the rows of lists. A new row flashes; a deleted one turns red, fades in its place and takes no
// clicks, and can be restored until it has gone. Message thread only.
class ComponentWithNewOrDeletedAnimations : public SolidComponent
{
public:
    ComponentWithNewOrDeletedAnimations();
    ~ComponentWithNewOrDeletedAnimations() override;

    // A row flashes once. One that is being deleted is restored first.
    void startNewAnimation();

    void startDeleteAnimation();

    // From startDeleteAnimation on, unless it was restored.
    bool isDeleted() const;

    // It has faded away.
    bool hasGone() const { return gone; }

protected:
    virtual void rowDeleteStarted() {}

    virtual void rowRestored() {}

    // The row has faded away. It runs inside the row's own timer: delete the row later.
    virtual void rowDeleteFinished() {}

    // What the flash fades to.
    virtual juce::Colour highlightColour();

    // Back to the colour of all rows.
    virtual void resetBackgroundColour();

private:
    class Impl;

    const std::unique_ptr<Impl> animation;
    bool deleted = false;
    bool gone = false;
    bool highlighting = false; // Until the row is deleted.
};
