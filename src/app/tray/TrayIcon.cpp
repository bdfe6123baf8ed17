#include "app/tray/TrayIcon.h"

#include "foundation/Utf8.h"
#include "gui/toolkit/pictures/BImages.h"

namespace Tr
{

using Tarv::BString;
using Event = platform::NotificationIcon::Event;

template <typename Function>
static void postTo (const std::weak_ptr<TrayIcon*>& icon, Function function)
{
    juce::MessageManager::callAsync (
        [icon, function]
        {
            if (const auto self = icon.lock())
                function (**self);
        });
}

TrayIcon::TrayIcon() :
    icon ([weak = std::weak_ptr (self)] (Event event)
          { postTo (weak, [event] (TrayIcon& trayIcon) { trayIcon.handle (event); }); },
          [weak = std::weak_ptr (self)] (int id)
          { postTo (weak, [id] (TrayIcon& trayIcon) { trayIcon.choose (id); }); })
{
}

TrayIcon::~TrayIcon() = default;

TrayIcon::Picture TrayIcon::loadIcon (const juce::String& name)
{
    const auto image = Tarv::BImages::get (name).convertedToFormat (juce::Image::ARGB);
    if (! image.isValid())
        return nullptr;

    auto loaded = std::make_shared<platform::NotificationIcon::Picture>();
    loaded->width = image.getWidth();
    loaded->height = image.getHeight();
    const juce::Image::BitmapData pixels (image, juce::Image::BitmapData::readOnly);
    for (int y = 0; y < image.getHeight(); ++y)
        for (int x = 0; x < image.getWidth(); ++x)
            loaded->pixels.push_back (
                reinterpret_cast<const juce::PixelARGB*> (pixels.getPixelPointer (x, y))->getNativeARGB());
    return loaded;
}

void TrayIcon::setTooltip (const BString& text)
{
    constexpr int longest = 127;
    icon.setTooltip (std::string (Tarv::cutToUnits (text, longest).view()));
}

void TrayIcon::setVisible (bool shouldBeVisible)
{
    visible = shouldBeVisible;
    refresh();
}

void TrayIcon::setIcon (const Picture& newPicture)
{
    picture = newPicture;
    refresh();
}

void TrayIcon::refresh()
{
    const bool wasAdded = added;
    added = icon.show (visible ? picture : nullptr);
    if (added != wasAdded && listener != nullptr)
        listener->onAddedChanged (added);
}

void TrayIcon::showNotice (const BString& title, const BString& text, const BString& subject)
{
    constexpr int longestTitle = 63, longestText = 255;
    icon.showNotice (std::string (Tarv::cutToUnits (title, longestTitle).view()),
                     std::string (Tarv::cutToUnits (text, longestText).view()), std::string (subject.view()));
}

void TrayIcon::withdrawNotices (const BString& subject)
{
    icon.withdrawNotices (std::string (subject.view()));
}

static std::vector<platform::NotificationIcon::MenuItem> toItems (const BMenu& menu)
{
    std::vector<platform::NotificationIcon::MenuItem> items;
    for (const auto* item : menu)
        items.push_back (
            { std::string (item->text.view()), item->id, item->enabled, item->ticked, toItems (*item) });
    return items;
}

void TrayIcon::handle (Event event)
{
    if (event == Event::areaChanged)
        return refresh();
    if (event == Event::menuWanted)
    {
        BMenu items;
        fillMenu (items);
        return icon.setMenu (toItems (items));
    }
    if (listener == nullptr)
        return;

    switch (event)
    {
        case Event::leftPress:
            return popupOnLeftClick && popupOnRightClick ? showPopupMenu() : listener->onLeftButtonDown();
        case Event::leftDoublePress:
            return listener->onLeftDoubleClick();
        case Event::rightPress:
            return popupOnRightClick ? showPopupMenu() : listener->onRightButtonDown();
        case Event::rightDoublePress:
            return listener->onRightDoubleClick();
        case Event::noticePress:
            return listener->onNoticePressed();
        default:
            return;
    }
}

void TrayIcon::showPopupMenu()
{
    BMenu items;
    fillMenu (items);
    if (! items.isEmpty())
        menu.show (items.toPopupMenu(), [this] (int id) { choose (id); });
}

void TrayIcon::fillMenu (BMenu& items) const
{
    if (listener != nullptr)
        listener->fillPopupMenu (items);
}

void TrayIcon::choose (int id)
{
    if (id != 0 && listener != nullptr)
        listener->onPopupMenuCommand (id);
}

} // namespace Tr
