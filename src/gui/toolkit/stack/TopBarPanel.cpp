#include "gui/toolkit/stack/TopBarPanel.h"

#include "gui/toolkit/pictures/Spinner.h"
#include "gui/toolkit/widgets/TitleLabel.h"

#include <algorithm>
#include <utility>

static bool isShown (const juce::Component* component)
{
    return component != nullptr && component->isVisible();
}

TopBarPanel::TopBarPanel (const juce::String& title, Listener* firstListener)
{
    widthDrivenLayout = true;
    listeners.add (firstListener);
    titleLabel = adopt (createTitleLabel ({}));
    setTitle (title);
    setInterceptsMouseClicks (false, true);
}

TopBarPanel::~TopBarPanel()
{
    listeners.callNewestFirst ([this] (Listener& listener) { listener.topBarDeleted (this); });
    if (accessory != nullptr)
        accessory->removeComponentListener (this);
    deleteChildren();
}

void TopBarPanel::setTitle (const juce::String& title)
{
    titleLabel->setText (title, juce::dontSendNotification);
    titleTextWidth = getLabelTextWidth (*titleLabel);
    requestLayout();
}

TarvButton* TopBarPanel::ensureButton (int index)
{
    auto& button = buttons.at (static_cast<size_t> (index));
    if (button == nullptr)
    {
        button = new TarvButton();
        button->addListener (this);
        addChildComponent (button);
    }
    return button;
}

TarvButton* TopBarPanel::showButton (int index, const juce::String& text)
{
    auto* button = ensureButton (index);
    button->setButtonText (text);
    button->setVisible (true);
    requestLayout();
    return button;
}

void TopBarPanel::showSeparatorLine()
{
    if (separatorLine == nullptr)
        separatorLine = adopt (std::make_unique<LayoutLine>());
    separatorLine->setVisible (true);
    requestLayout();
}

void TopBarPanel::setBusy (bool isBusy)
{
    busy = isBusy;
    triggerAsyncUpdate();
}

void TopBarPanel::setAccessory (std::unique_ptr<juce::Component> component)
{
    if (accessory != nullptr)
    {
        accessory->removeComponentListener (this);
        delete std::exchange (accessory, nullptr);
    }
    if (component != nullptr)
    {
        accessory = adopt (std::move (component));
        accessory->addComponentListener (this);
    }
    requestLayout();
}

void TopBarPanel::buttonClicked (juce::Button* button)
{
    const auto found = std::find (buttons.begin(), buttons.end(), button);
    if (found == buttons.end())
        return;
    const auto index = static_cast<int> (found - buttons.begin());
    listeners.callNewestFirst ([=] (Listener& listener) { listener.topBarButtonClicked (index, button); });
}

void TopBarPanel::componentMovedOrResized (juce::Component&, bool, bool wasResized)
{
    if (wasResized)
        requestLayout();
}

void TopBarPanel::componentVisibilityChanged (juce::Component&)
{
    requestLayout();
}

void TopBarPanel::componentBeingDeleted (juce::Component&)
{
    accessory = nullptr;
    requestLayout();
}

void TopBarPanel::handleAsyncUpdate()
{
    SolidComponent::handleAsyncUpdate();

    if (busy == isShown (spinner))
        return;
    if (spinner == nullptr)
        spinner = adopt (std::make_unique<Spinner>());
    spinner->setVisible (busy);
    updateLayout();
}

void TopBarPanel::resized()
{
    SolidComponent::resized();
    if (std::exchange (lastNotifiedHeight, getHeight()) != getHeight())
        listeners.callNewestFirst ([this] (Listener& listener) { listener.topBarHeightChanged (this); });
}

int TopBarPanel::placeAtRight (TarvButton& button, int right)
{
    const bool isRound = button.getStyle().ellipse && button.getButtonText().length() == 1;
    const int width = isRound ? buttonHeight : button.getBestWidthForHeight (buttonHeight);
    button.setBounds (getWidth() - right - width, topMargin, width, buttonHeight);
    return right + width;
}

void TopBarPanel::layoutContent()
{
    const int width = getWidth();
    int left = sideMargin, right = sideMargin, gap = 0;

    if (auto* back = buttons[backButton]; isShown (back))
    {
        back->setBounds (sideMargin, topMargin, back->getBestWidthForHeight (buttonHeight), buttonHeight);
        left = back->getRight();
    }
    for (auto* button : { buttons[rightButton], buttons[secondRightButton] })
        if (isShown (button))
        {
            right = placeAtRight (*button, right + gap);
            gap = gapBetweenButtons;
        }
    if (isShown (spinner))
    {
        right += gap;
        spinner->setCentrePosition (width - spinner->getWidth() / 2 - right, barHeight / 2);
        right += spinner->getWidth();
    }

    int height = barHeight;
    if (isShown (accessory))
    {
        accessory->setBounds (0, height, width, accessory->getHeight());
        height += accessory->getHeight();
    }
    const auto title = centreTitle (width, titleTextWidth, left, right);
    titleLabel->setBounds (title.getStart(), 0, title.getLength(), barHeight);

    if (isShown (separatorLine))
    {
        const int line = separatorLine->getHeight();
        separatorLine->setBounds (0, barHeight - line - 1, width, line);
        height += line + 1;
    }
    setSize (width, height);
}
