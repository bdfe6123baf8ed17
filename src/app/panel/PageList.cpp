#include "app/panel/PageList.h"

#include <algorithm>

template <typename Page>
[[maybe_unused]] static std::unique_ptr<juce::Component> make()
{
    return std::make_unique<Page>();
}

const std::vector<PageEntry>& allPages()
{
    static const std::vector<PageEntry> pages = {};
    return pages;
}

const PageEntry* findPage (int id)
{
    const auto& pages = allPages();
    const auto found =
        std::find_if (pages.begin(), pages.end(), [id] (const PageEntry& page) { return page.id == id; });
    return found != pages.end() ? &*found : nullptr;
}
