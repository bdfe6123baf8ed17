#include "gui/toolkit/panels/BImageTileBar.h"

#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

static constexpr int captionRoom = 20;
static constexpr int sideInset = 10;
static constexpr int ringWidth = 2;

BImageTile::BImageTile (const juce::String& caption, int id) : BImageButton (caption), tileId (id) {}

juce::Rectangle<int> BImageTile::getImageArea() const
{
    const auto area = BImageButton::getImageArea();
    return getButtonText().isEmpty() ? area
                                     : area.withTrimmedBottom (std::min (area.getHeight(), captionRoom));
}

void BImageTile::paintButton (juce::Graphics& g, bool highlighted, bool down)
{
    if (highlighted || down)
    {
        g.setColour (TarvLookAndFeel::getWindowBackground().contrasting (down ? 0.2f : 0.1f));
        PixelGrid (g, *this).drawFrame (getLocalBounds());
    }
    BImageButton::paintButton (g, highlighted, down);

    g.setFont (makeFont (captionHeight));
    g.setColour (findColour (juce::Label::textColourId).withMultipliedAlpha (isEnabled() ? 1.0f : 0.5f));
    // Uses the whole width, because otherwise a long caption would be squeezed when there are several tiles.
    g.drawFittedText (getButtonText(), getLocalBounds().reduced (ringWidth, 0).removeFromBottom (captionRoom),
                      juce::Justification::centred, 1);
}

BImageTileBar::BImageTileBar (Listener* tileListener) :
    TarvComponentWithSeparator (top),
    listener (tileListener)
{
    setName ("BImageTileBar");
    widthDrivenLayout = true;
    hideTopLine = true;
    separatorInsets = { 0, 10, 0, 10 };
    setSize (10, barHeight);
}

BImageTileBar::~BImageTileBar()
{
    deleteChildren();
}

BImageTile* BImageTileBar::addTile (int tileId, const juce::String& caption, const juce::String& imageName)
{
    auto* tile = adopt (std::make_unique<BImageTile> (caption, tileId));
    tile->setImages (imageName);
    tile->setInsets ({ 5, sideInset, 5, sideInset });
    tile->setImageHeight (barHeight - 20 - (caption.isEmpty() ? 0 : captionRoom));
    tile->addListener (this);
    requestLayout();
    return tile;
}

void BImageTileBar::buttonClicked (juce::Button* tile)
{
    if (listener != nullptr)
        listener->tileClicked (this, static_cast<BImageTile*> (tile)->tileId);
}

void BImageTileBar::layoutContent()
{
    auto area = separatorInsets.subtractedFrom (getLocalBounds());
    if (! hideTopLine)
    {
        if (separatorPosition == top)
            area.removeFromTop (separatorThickness);
        else if (separatorPosition == bottom)
            area.removeFromBottom (separatorThickness);
    }
    const int count = getNumChildComponents();
    if (count == 0)
        return;

    int width = std::min (2 * area.getHeight(), std::max (area.getWidth() / count, area.getHeight()));
    int inset = sideInset;
    if (width * count > area.getWidth())
    {
        inset = std::max (1, (area.getWidth() + (2 * sideInset - width) * count) / (2 * count));
        width = area.getWidth() / count;
    }
    // All captions get the font size that the longest one needs.
    constexpr float usualHeight = 12;
    float longest = 0;
    for (const auto* tile : getChildren())
        longest = std::max (longest, textWidth (makeFont (usualHeight), tile->getName()));
    const float room = static_cast<float> (width - 2 * ringWidth);

    for (int i = 0; i < count; ++i)
    {
        auto* tile = static_cast<BImageTile*> (getChildComponent (i));
        tile->captionHeight = longest > room ? usualHeight * room / longest : usualHeight;
        tile->setInsets ({ 5, inset, 5, inset });
        tile->setBounds (area.getX() + (area.getWidth() - width) * i / std::max (1, count - 1), area.getY(),
                         width, area.getHeight());
    }
}
