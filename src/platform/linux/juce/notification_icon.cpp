#include "platform/notification_icon.h"

#include "platform/linux/bus/status_icon.h"
#include "platform/linux/juce/embedded_icon.h"
#include "platform/lock.h"

#include <atomic>
#include <optional>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace platform
{

// There are two ways to show it. Where a desktop has both, it is shown by the newer one.
class NotificationIcon::Implementation
{
public:
    Implementation (std::function<void (Event)> onEvent, std::function<void (int)> onChoice) :
        report (std::move (onEvent)),
        status (report, std::move (onChoice)),
        embedded (report),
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
        change ([&] { wantedPicture = std::move (picture); });
        return isShown && hasPlace;
    }

    void setTooltip (const std::string& text)
    {
        change ([&] { tooltip = text; });
    }

    void setMenu (std::vector<MenuItem> items)
    {
        change ([&] { menu = std::move (items); });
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
                continue; // It may have another place now.
            }

            const auto [news, item] = status.getSockets();
            pollfd sources[] = { { wakeUp, POLLIN, 0 },
                                 { embedded.getSocket(), POLLIN, 0 },
                                 { news, POLLIN, 0 },
                                 { item, POLLIN, 0 } };
            poll (sources, 4, status.getPatience());
            eventfd_t ignored = 0;
            eventfd_read (wakeUp, &ignored);
        }
    }

    void followWishes()
    {
        std::string text;
        std::shared_ptr<const Picture> picture;
        std::optional<std::vector<MenuItem>> items;
        {
            const Lock hold (lock);
            text = tooltip;
            picture = wantedPicture;
            items = std::exchange (menu, {});
        }
        status.show (picture, text);
        if (items)
            status.setMenu (*items);
        embedded.show (status.hasPlace() ? nullptr : picture, text);
    }

    const std::function<void (Event)> report;
    StatusIcon status;
    EmbeddedIcon embedded;
    std::atomic<bool> hasPlace, isEnding{ false };

    const int wakeUp = eventfd (0, EFD_CLOEXEC | EFD_NONBLOCK);
    Mutex lock; // Guards the next three.
    std::shared_ptr<const Picture> wantedPicture;
    std::string tooltip;
    std::optional<std::vector<MenuItem>> menu; // as the answer to menuWanted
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

} // namespace platform
