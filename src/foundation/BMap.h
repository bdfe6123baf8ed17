#pragma once

#include <set>
#include <tuple>
#include <utility>

namespace Tarv
{

// An ordered map with unique keys. Texts are ordered by their bytes. Elements stay where they are until
// they are removed; values that are pointers are not owned. It takes no lock.
//
//     for (auto& element : map)
//         use (element.key, element.value);
template <typename K, typename V>
class BMap
{
public:
    struct Element
    {
        explicit Element (const K& newKey) : key (newKey), value() {}

        const K key;
        V value;
    };

    int size() const { return static_cast<int> (elements.size()); }

    bool isEmpty() const { return elements.empty(); }

    // Null when the key is missing.
    Element* find (const K& key) { return toElement (elements.find (key)); }

    const Element* find (const K& key) const { return toElement (elements.find (key)); }

    bool contains (const K& key) const { return find (key) != nullptr; }

    // A new element has an empty value.
    Element* findOrInsert (const K& key, bool* inserted = nullptr)
    {
        auto place = elements.lower_bound (key);
        const bool missing = place == elements.end() || key < place->key;
        if (missing)
            place = elements.emplace_hint (place, key);
        if (inserted != nullptr)
            *inserted = missing;
        return toElement (place);
    }

    V& operator[] (const K& key) { return findOrInsert (key)->value; }

    // The first element in the order of the keys that has this value, or null.
    Element* findByValue (const V& value)
    {
        for (auto& element : *this)
            if (element.value == value)
                return &element;
        return nullptr;
    }

    // False when the key is missing.
    bool remove (const K& key) { return removeElement (find (key)); }

    // False for null.
    bool removeElement (const Element* element)
    {
        if (element == nullptr)
            return false;
        elements.erase (elements.find (element->key));
        return true;
    }

    void clear() { elements.clear(); }

    void assign (const BMap& other) { *this = other; }

private:
    struct ByKey
    {
        using is_transparent = void;

        bool operator() (const Element& a, const Element& b) const { return a.key < b.key; }

        bool operator() (const Element& a, const K& b) const { return a.key < b; }

        bool operator() (const K& a, const Element& b) const { return a < b.key; }
    };

    using Elements = std::set<Element, ByKey>;

    // A set shows its elements as constant for the sake of their order; here the key guards itself.
    template <typename E>
    class Walk
    {
    public:
        explicit Walk (typename Elements::const_iterator place) : at (place) {}

        E& operator*() const { return const_cast<E&> (*at); }

        E* operator->() const { return &**this; }

        Walk& operator++()
        {
            ++at;
            return *this;
        }

        bool operator== (const Walk&) const = default;

    private:
        typename Elements::const_iterator at;
    };

public:
    auto begin() { return Walk<Element> (elements.begin()); }

    auto end() { return Walk<Element> (elements.end()); }

    auto begin() const { return Walk<const Element> (elements.begin()); }

    auto end() const { return Walk<const Element> (elements.end()); }

    // Walks a map in the order of its keys. Others than the current element may be removed meanwhile.
    class Iterator
    {
    public:
        explicit Iterator (BMap& walked) : map (walked), at (walked.begin()) {}

        // Null behind the last one.
        Element* current() const { return at == map.end() ? nullptr : &*at; }

        Element* next()
        {
            if (at != map.end())
                ++at;
            return current();
        }

    private:
        BMap& map;
        Walk<Element> at;
    };

private:
    Element* toElement (typename Elements::const_iterator place) const
    {
        return place == elements.end() ? nullptr : const_cast<Element*> (&*place);
    }

    Elements elements;
};

} // namespace Tarv
