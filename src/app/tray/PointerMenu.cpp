#include "app/tray/PointerMenu.h"

#include "gui/toolkit/look/DesktopWindows.h"

namespace
{

// JUCE requires that an opaque window paints its whole area.
struct Anchor : juce::Component
{
    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::black); }
};

// Whether the menu has the keyboard focus, or no window has it. Otherwise the user has gone on to another
// window.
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

    // This window takes the focus, because JUCE closes a menu when no window of the program has it.
    const auto pointer = juce::Desktop::getMousePosition();
    anchor = std::make_unique<Anchor>();
    anchor->setOpaque (true);
    anchor->setBounds (pointer.x, pointer.y, 1, 1);
    anchor->addToDesktop (juce::ComponentPeer::windowIsTemporary);
    anchor->setVisible (true);
    anchor->toFront (true);

    wasPressed = true; // the press that opened the menu must not close it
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
    // Window managers don't notice that no window has the focus, so it is given back here.
    if (isFree && keyboardOwner != 0)
        platform::giveKeyboardTo (keyboardOwner);
}

// Closes the menu after a press elsewhere. JUCE itself notices such a press only after the mouse was over the
// menu.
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
            part->getName() == "menu" // JUCE's name for menus; other modal components are boxes
            && part->getScreenBounds().contains (juce::Desktop::getMousePosition()))
            return true;
    return false;
}
