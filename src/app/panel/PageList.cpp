#include "app/panel/PageList.h"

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
