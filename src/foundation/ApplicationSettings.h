#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BIniFile.h"
#include "foundation/BString.h"
#include "foundation/BTimer.h"
#include "foundation/BVar.h"
#include "foundation/ListenerList.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace Tarv
{

class BStringList;

// All settings of the program, in sections of typed values. Any thread may read and write them. Which
// file they come from and when they are saved is decided by the application.
//
//     auto* section = ApplicationSettings::getInstance()->getSection ("MIDI.network");
//     if (section->getBool ("Enabled", true)) ...
//
// Code that may run after the end of the store asks getExisting() first, and uses its defaults when
// there is none.
class ApplicationSettings : public AutoDelete, private BTimer::Listener
{
public:
    class Section;

    // Told that something changed, on the thread of the default timers, 50 ms after the last change.
    class Listener
    {
    public:
        virtual ~Listener();
        virtual void settingsChanged() = 0;
    };

    struct Value
    {
        enum Type
        {
            boolean,
            integer,
            string,
            raw, // As read from the file, of no type yet.
            none // Removed.
        };

        Type type = none;
        BString text;
        int number = 0;

        // False when it is neither a bool nor a raw text like "1", "yes" or "False". A raw text that can
        // be read so becomes a bool.
        bool toBool (bool& result);
        bool toInt (int& result); // The same for ints.

        // The text that the file gets, whatever the type.
        BString toText() const;
    };

    static ApplicationSettings* getInstance();
    static ApplicationSettings* getExisting();

    ApplicationSettings();
    ~ApplicationSettings() override;

    // Made when missing. Sections live as long as the store.
    Section* getSection (const BString& id);

    // Null when there is none.
    Section* findSection (const BString& id);

    void removeSection (const BString& id);
    BString getString (const BString& id, const BString& key, const BString& defaultValue = {});
    void setInt (const BString& id, const BString& key, int value);

    void addListener (Listener* listener);
    void removeListener (Listener* listener);

    // Changes between the two calls are told once, after the outermost end.
    void beginBatch();
    void endBatch();

    // Replaces all settings by those of the file.
    void loadFromIniFile (const BIniFile& file);

    // How often that happened. What belongs to the settings before it must not be written over the new ones.
    int timesLoaded() const { return loads; }

    // Copies all settings into the file. Keys that were removed here are removed there, others that only
    // the file has stay: to write the settings and nothing else, pass a new object.
    void saveToIniFile (BIniFile& file);

private:
    void onTimer (BTimer* timer) override;
    Section& makeSection (const BString& id);
    bool noteChange();

    std::mutex lock; // Guards the sections with their values, and the state of batches.
    std::map<BString, std::unique_ptr<Section>> sections;
    int batchDepth = 0;
    bool notifyPending = false;
    std::atomic<int> loads{ 0 };

    ListenerList<Listener> listeners;
    BTimer notifyTimer;
};

// Some settings that belong together. Read a key with the type that it is written with: a getter may turn
// the text from the file into its own type. Getters give the default for a key that is missing or does
// not have their type. Every change of type or value is told to the listeners of the store.
class ApplicationSettings::Section
{
public:
    BString getString (const BString& key, const BString& defaultValue = {}) const;
    int getInt (const BString& key, int defaultValue);
    bool getBool (const BString& key, bool defaultValue) const;

    void setString (const BString& key, const BString& text);
    void setInt (const BString& key, int value);
    void setBool (const BString& key, bool value);

    // False when the key had no value.
    bool remove (const BString& key);

    // Lists are kept as a JSON array; an empty one removes the key. What can't be read as a list is
    // logged as an error and gives an empty one and false.
    void setStringList (const BString& key, const BStringList& list);
    bool getStringList (const BString& key, BStringList& list) const;

    // Null when the key is missing. An error in the text is logged; what stands before it is returned.
    BVar getJSON (const BString& key) const;

    // A copy of the value; its type is `none` when the key has no value.
    Value getValue (const BString& key) const;

    // Copies of all keys that have a value, in byte order.
    std::vector<std::pair<BString, Value>> getValues() const;
    bool isEmpty() const;

private:
    friend class ApplicationSettings;

    Section (ApplicationSettings& store, const BString& sectionId);

    void empty();
    bool set (const BString& key, const Value& value);
    void logBadValue (const BString& key, const BString& error) const;

    ApplicationSettings& owner;
    const BString id;
    bool exists = true; // False after its removal, until somebody asks for it or sets a value.
    std::map<BString, Value> values;
};

} // namespace Tarv
