#include "gui/toolkit/boxes/BoxOnScreen.h"

#include "foundation/Singleton.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/pictures/BImages.h"
#include "platform/lock.h"

#include <algorithm>
#include <deque>

using DialogBoxW::ButtonKind;

namespace
{

// All boxes, from the moment they are requested.
struct OpenBoxes
{
    Mutex lock;
    std::vector<BoxOnScreen*> boxes GUARDED_BY (lock);
};

OpenBoxes& openBoxes()
{
    static OpenBoxes list;
    return list;
}

// Accessed only on the message thread.
std::deque<std::shared_ptr<BoxOnScreen>>& waitingBoxes()
{
    static std::deque<std::shared_ptr<BoxOnScreen>> line;
    return line;
}

} // namespace

// Closes the remaining boxes together with the singletons, because JUCE can't close windows any more when it
// shuts down.
class BoxOnScreen::CloserAtExit : public Tarv::AutoDelete
{
public:
    ~CloserAtExit() override;
};

static constinit Tarv::Singleton<BoxOnScreen::CloserAtExit> theCloser{ "BoxOnScreen" };

BoxOnScreen::CloserAtExit::~CloserAtExit()
{
    theCloser.deleted (this);
    waitingBoxes().clear();
    for (auto& window : findWindows ([] (const BoxOnScreen&) { return true; }))
        window.deleteAndZero();
}

BoxOnScreen::BoxOnScreen (const BAlertWindowInfo& description, BAlertWindowInfo::Answer answerFunction) :
    info (description),
    answer (std::move (answerFunction))
{
    auto& list = openBoxes();
    const Lock hold (list.lock);
    list.boxes.push_back (this);
}

BoxOnScreen::~BoxOnScreen()
{
    auto& list = openBoxes();
    const Lock hold (list.lock);
    std::erase (list.boxes, this);
}

void BoxOnScreen::show (const BAlertWindowInfo& description, BAlertWindowInfo::Answer answer)
{
    juce::MessageManager::callAsync (
        [box = std::make_shared<BoxOnScreen> (description, std::move (answer))]
        {
            waitingBoxes().push_back (box);
            openNext();
        });
}

void BoxOnScreen::openNext()
{
    auto& line = waitingBoxes();
    const auto onScreen = findWindows ([] (const BoxOnScreen&) { return true; });
    if (line.empty()
        || std::any_of (onScreen.begin(), onScreen.end(),
                        [] (const Window& open) { return open != nullptr; }))
        return;
    const auto next = line.front();
    line.pop_front();
    next->open();
}

bool BoxOnScreen::isSettled() const
{
    const Lock hold (openBoxes().lock);
    return closeRequested;
}

void BoxOnScreen::open()
{
    if (isSettled())
        return closed (ButtonKind::cancel);

    TarvLookAndFeel::ensureInstalled();
    theCloser.get();
    window = new BoxWindow (info);
    window->getPeer()->setIcon (Tarv::BImages::get ("trayicon.png")); // for the taskbar
    window->appear (juce::ModalCallbackFunction::create (
        [box = shared_from_this()] (int button) { box->closed (static_cast<ButtonKind> (button)); }));
}

void BoxOnScreen::closed (ButtonKind button)
{
    auto result = info.result;
    result.button = button;
    {
        auto& list = openBoxes();
        const Lock hold (list.lock);
        std::erase (list.boxes, this);
        if (closeRequested)
            result.button = ButtonKind::cancel;
    }

    if (window != nullptr)
        window->readFields (result);
    if (answer != nullptr)
        answer (result);
    openNext();
}

bool BoxOnScreen::close (const juce::String& dialogId)
{
    bool found = false;
    {
        auto& list = openBoxes();
        const Lock hold (list.lock);
        for (auto* box : list.boxes)
            if (dialogId.isNotEmpty() && box->info.result.dialogId == dialogId && ! box->closeRequested)
                box->closeRequested = found = true;
    }

    if (found && juce::MessageManager::existsAndIsCurrentThread())
        closeMarkedWindows();
    else if (found)
        juce::MessageManager::callAsync (closeMarkedWindows);
    return found;
}

void BoxOnScreen::closeMarkedWindows()
{
    for (auto& window : findWindows ([] (const BoxOnScreen& box) { return box.closeRequested; }))
        if (window != nullptr)
            window->exitModalState (0);

    auto& line = waitingBoxes();
    const auto settled =
        std::stable_partition (line.begin(), line.end(), [] (const auto& box) { return ! box->isSettled(); });
    const std::vector<std::shared_ptr<BoxOnScreen>> boxes (settled, line.end());
    line.erase (settled, line.end());
    for (const auto& box : boxes)
        box->closed (ButtonKind::cancel);
}

std::vector<BoxOnScreen::Window> BoxOnScreen::findWindows (bool (*isWanted) (const BoxOnScreen&))
{
    std::vector<Window> windows;
    auto& list = openBoxes();
    const Lock hold (list.lock);
    for (const auto* box : list.boxes)
        if (isWanted (*box))
            windows.push_back (box->window);
    return windows;
}
