#include "platform/notification_icon.h"

#include "platform/linux/bus/notices.h"
#include "platform/linux/bus/status_icon.h"
#include "platform/linux/juce/embedded_icon.h"
#include "platform/lock.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <optional>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace platform
{

// There are two ways to show the icon: StatusIcon and EmbeddedIcon. If a desktop supports both, StatusIcon is
// used, because it is newer.
class NotificationIcon::Implementation
{
public:
    Implementation (std::function<void (Event)> onEvent, std::function<void (int)> onChoice) :
        report (std::move (onEvent)),
        status (report, std::move (onChoice)),
        embedded (report),
        notices ([this] { report (Event::noticePress); }),
        hasPlace (status.hasPlace() || embedded.hasPlace())
    {
        thread = std::thread ([this] { run(); });
    }

    ~Implementation()
    {
        isEnding = true;
        wake();
        thread.join();
        close (wakeUp);
    }

    Implementation (const Implementation&) = delete;
    Implementation& operator= (const Implementation&) = delete;

    bool show (std::shared_ptr<const Picture> picture)
    {
        const bool isShown = picture != nullptr;
        change ([&]() REQUIRES (lock) { wantedPicture = std::move (picture); });
        return isShown && hasPlace;
    }

    void setTooltip (const std::string& text)
    {
        change ([&]() REQUIRES (lock) { tooltip = text; });
    }

    void setMenu (std::vector<MenuItem> items)
    {
        change ([&]() REQUIRES (lock) { menu = std::move (items); });
    }

    void changeNotices (std::function<void (Notices&)> wish)
    {
        change ([&]() REQUIRES (lock) { noticeWishes.push_back (std::move (wish)); });
    }

private:
    template <typename Function>
    void change (const Function& function)
    {
        {
            const Lock hold (lock);
            function();
        }
        wake();
    }

    void wake() const { eventfd_write (wakeUp, 1); }

    // --- On the thread --------------------------------------------------------------------------------

    void run()
    {
        while (! isEnding)
        {
            followWishes();
            const bool hasPanelChanged = status.handleEvents(), hasAreaChanged = embedded.handleEvents();
            if (hasPanelChanged || hasAreaChanged)
            {
                hasPlace = status.hasPlace() || embedded.hasPlace();
                report (Event::areaChanged);
                continue; // the icon may have to be shown in another place now
            }

            notices.handleEvents();

            const auto [news, item] = status.getSockets();
            pollfd sources[] = { { wakeUp, POLLIN, 0 },
                                 { embedded.getSocket(), POLLIN, 0 },
                                 { news, POLLIN, 0 },
                                 { item, POLLIN, 0 },
                                 { notices.getSocket(), POLLIN, 0 } };
            poll (sources, 5, std::max (status.getTimeout(), notices.getTimeout()));
            eventfd_t ignored = 0;
            eventfd_read (wakeUp, &ignored);
        }
    }

    void followWishes()
    {
        std::string text;
        std::shared_ptr<const Picture> picture;
        std::optional<std::vector<MenuItem>> items;
        std::vector<std::function<void (Notices&)>> wishes;
        {
            const Lock hold (lock);
            text = tooltip;
            picture = wantedPicture;
            items = std::exchange (menu, {});
            wishes = std::exchange (noticeWishes, {});
        }
        status.show (picture, text);
        if (items)
            status.setMenu (*items);
        embedded.show (status.hasPlace() ? nullptr : picture, text);
        for (const auto& wish : wishes)
            wish (notices);
    }

    const std::function<void (Event)> report;
    StatusIcon status;
    EmbeddedIcon embedded;
    Notices notices;
    std::atomic<bool> hasPlace, isEnding{ false };

    const int wakeUp = eventfd (0, EFD_CLOEXEC | EFD_NONBLOCK);
    Mutex lock;
    std::shared_ptr<const Picture> wantedPicture GUARDED_BY (lock);
    std::string tooltip GUARDED_BY (lock);
    // A new menu that `status` hasn't received yet.
    std::optional<std::vector<MenuItem>> menu GUARDED_BY (lock);
    std::vector<std::function<void (Notices&)>> noticeWishes GUARDED_BY (lock);
    std::thread thread;
};

NotificationIcon::NotificationIcon (std::function<void (Event)> onEvent, std::function<void (int)> onChoice) :
    implementation (std::make_unique<Implementation> (std::move (onEvent), std::move (onChoice)))
{
}

NotificationIcon::~NotificationIcon() = default;

bool NotificationIcon::show (std::shared_ptr<const Picture> picture)
{
    return implementation->show (std::move (picture));
}

void NotificationIcon::setTooltip (const std::string& text)
{
    implementation->setTooltip (text);
}

void NotificationIcon::setMenu (std::vector<MenuItem> items)
{
    implementation->setMenu (std::move (items));
}

void NotificationIcon::showNotice (const std::string& title, const std::string& text,
                                   const std::string& subject)
{
    implementation->changeNotices ([=] (Notices& notices) { notices.show (title, text, subject); });
}

void NotificationIcon::withdrawNotices (const std::string& subject)
{
    implementation->changeNotices ([=] (Notices& notices) { notices.withdraw (subject); });
}

} // namespace platform
