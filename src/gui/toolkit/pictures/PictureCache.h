#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>
#include <vector>

// Keeps pictures of one kind by name, so that each is drawn or loaded only once. A picture that isn't used
// elsewhere is deleted about 5 seconds after its last use. Message thread only.
template <typename Picture>
class PictureCache : private juce::Timer, private juce::DeletedAtShutdown
{
public:
    // Creates the cache on the first call. JUCE deletes it when it shuts down.
    static PictureCache& getInstance()
    {
        if (instance == nullptr)
            instance = new PictureCache();
        return *instance;
    }

    // Returns null if the picture isn't in the cache.
    const Picture* find (const juce::String& name)
    {
        for (auto& entry : entries)
            if (entry.name == name)
            {
                entry.lastUse = juce::Time::getApproximateMillisecondCounter();
                return &entry.picture;
            }
        return nullptr;
    }

    void add (const juce::String& name, const Picture& picture)
    {
        entries.push_back ({ name, picture, juce::Time::getApproximateMillisecondCounter() });
        if (! isTimerRunning())
            startTimer (2000);
    }

    // `now` is JUCE's millisecond counter.
    void purge (uint32_t now)
    {
        constexpr uint32_t timeToKeep = 5000;
        std::erase_if (entries,
                       [now] (Entry& entry)
                       {
                           if (isHeldElsewhere (entry.picture))
                               entry.lastUse = now;
                           return now - entry.lastUse > timeToKeep;
                       });
        if (entries.empty())
            stopTimer();
    }

private:
    struct Entry
    {
        juce::String name;
        Picture picture;
        uint32_t lastUse;
    };

    PictureCache() = default;

    ~PictureCache() override { instance = nullptr; }

    void timerCallback() override { purge (juce::Time::getApproximateMillisecondCounter()); }

    static bool isHeldElsewhere (const juce::Image& image) { return image.getReferenceCount() > 1; }

    static bool isHeldElsewhere (const std::shared_ptr<juce::Drawable>& drawable)
    {
        return drawable.use_count() > 1;
    }

    inline static PictureCache* instance = nullptr;

    std::vector<Entry> entries;
};
