#include "app/tray/PointerMenu.h"

#include "gui/toolkit/look/DesktopWindows.h"

namespace
{

// JUCE wants an opaque window to paint itself.
struct Anchor : juce::Component
{
    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::black); }
};

// The menu has it, or nobody: the user has not gone on to another window.
bool isKeyboardFree()
{
    const auto owner = platform::windowWithKeyboard();
    const auto& desktop = juce::Desktop::getInstance();
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (const auto& window = *desktop.getComponent (i); owner != 0 && windowIdOf (window) == owner)
            return (window.getPeer()->getStyleFlags() & juce::ComponentPeer::windowIsTemporary) != 0;
    return owner == 0;
}

} // namespace

PointerMenu::~PointerMenu()
{
    if (anchor != nullptr)
        juce::PopupMenu::dismissAllActiveMenus();
}

void PointerMenu::show (juce::PopupMenu menu, std::function<void (int id)> chosen)
{
    if (anchor != nullptr)
        juce::PopupMenu::dismissAllActiveMenus();
    else
        keyboardOwner = platform::windowWithKeyboard();

    // JUCE closes a menu when no window of the program has the focus: this one takes it.
    const auto pointer = juce::Desktop::getMousePosition();
    anchor = std::make_unique<Anchor>();
    anchor->setOpaque (true);
    anchor->setBounds (pointer.x, pointer.y, 1, 1);
    anchor->addToDesktop (juce::ComponentPeer::windowIsTemporary);
    anchor->setVisible (true);
    anchor->toFront (true);

    wasPressed = true; // The press that opened it does not close it.
    menu.showMenuAsync (
        juce::PopupMenu::Options().withTargetScreenArea ({ pointer.x, pointer.y, 1, 1 }),
        [owner = juce::Component::SafePointer (anchor.get()), this, chosen = std::move (chosen)] (int id)
        {
            if (owner == nullptr)
                return;
            close();
            chosen (id);
        });
    startTimer (20);
}

void PointerMenu::close()
{
    stopTimer();
    const bool isFree = isKeyboardFree();
    anchor.reset();
    if (isFree && keyboardOwner != 0) // Window managers don't notice that nobody has it.
        platform::giveKeyboardTo (keyboardOwner);
}

// Nor does JUCE notice a press elsewhere before the mouse was over the menu.
void PointerMenu::timerCallback()
{
    const bool isPressed = juce::ModifierKeys::getCurrentModifiersRealtime().isAnyMouseButtonDown();
    const bool isNewPress = isPressed && ! wasPressed;
    wasPressed = isPressed;
    if (isNewPress && ! isPointerInMenu())
        juce::PopupMenu::dismissAllActiveMenus();
}

bool PointerMenu::isPointerInMenu() const
{
    auto& open = *juce::ModalComponentManager::getInstance();
    for (int i = 0; i < open.getNumModalComponents(); ++i)
        if (const auto* part = open.getModalComponent (i);
            part->getName() == "menu" // JUCE calls them so; others are boxes.
            && part->getScreenBounds().contains (juce::Desktop::getMousePosition()))
            return true;
    return false;
}
