#pragma once

#include "gui/toolkit/panels/TarvComponentWithSeparator.h"
#include "gui/toolkit/pictures/BImageButton.h"

// A picture with a caption in the navigation bar of the main window.
class BImageTile : public BImageButton
{
public:
    BImageTile (const juce::String& caption, int id);

    const int tileId;
    float captionHeight = 12;

    void paintButton (juce::Graphics& g, bool highlighted, bool down) override;

protected:
    juce::Rectangle<int> getImageArea() const override;
};

// Spreads its tiles over its width, and makes them smaller if they don't fit.
class BImageTileBar : public TarvComponentWithSeparator, private juce::Button::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual void tileClicked (BImageTileBar* bar, int tileId) = 0;
    };

    static constexpr int barHeight = 62;

    explicit BImageTileBar (Listener* tileListener);
    ~BImageTileBar() override;

    // `imageName` is a built-in picture, such as "icon_log_light.svg". The bar owns the tile.
    BImageTile* addTile (int tileId, const juce::String& caption, const juce::String& imageName);

protected:
    void layoutContent() override;

private:
    void buttonClicked (juce::Button* tile) override;

    Listener* const listener;
};
