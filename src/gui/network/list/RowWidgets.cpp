#include "gui/network/list/RowWidgets.h"

#include "foundation/juce/JuceText.h"
#include "gui/toolkit/look/Fonts.h"

std::unique_ptr<TarvLabel> createStyledLabel (float height, int style)
{
    auto label = std::make_unique<TarvLabel>();
    label->setBorderSize ({});
    label->setMinimumHorizontalScale (1.0f); // long names are cut, not squeezed
    label->setFont (makeFont (height, style));
    label->setSize (100, static_cast<int> (height) + 1);
    return label;
}

std::unique_ptr<TarvButton> createRowButton (const juce::String& tooltip)
{
    auto button = std::make_unique<TarvButton>();
    button->setTooltip (tooltip);
    button->setSize (0, 30);
    return button;
}

std::unique_ptr<BImageButton> createWebConfigButton()
{
    auto button = std::make_unique<BImageButton> ("Launch Web Config");
    button->setImages ("webconfigbutton_light.svg");
    button->setImageHeight (20);
    button->setSize (button->getWidth() + 20, 40);
    button->setInsets ({ 10, 10, 10, 10 });
    button->setTooltip ("Launch Web Config");
    return button;
}

void setButtonTextAndVisible (juce::Button& button, const juce::String& text)
{
    button.setButtonText (text);
    button.setVisible (text.isNotEmpty());
}

juce::String toSingleLine (const Tarv::BString& text)
{
    return Tarv::toJuce (text).replaceCharacters ("\r\n\t", "   ");
}
