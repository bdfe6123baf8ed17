#include "netmidi/mdns/MDNSChanges.h"

#include <gmock/gmock.h>

using namespace Tr;
using platform::LocalService;

namespace
{

LocalService make (const char* name, const char* host = "studio", uint16_t port = 5004, const char* id = "a")
{
    return { name,
             "_midi2._udp",
             host,
             port,
             { { "UMPEndpointName", "Desk" }, { "ProductInstanceId", id } },
             { { 4, { 10, 0, 0, 1 }, 0 } } };
}

// Each row is the result of the next search.
TEST (MDNSChangesTest, tellsWhatListenersDoNotKnowYet)
{
    auto withoutId = make ("Two", "studio", 5005);
    withoutId.texts.erase ("ProductInstanceId");
    auto moved = make ("One", "other");
    moved.addresses[0].bytes[3] = 2;

    struct Case
    {
        const char* what;
        std::vector<LocalService> found;
        std::vector<std::string> expected;
    };

    const Case cases[] = {
        { "nothing", {}, {} },
        { "a text is missing", { withoutId }, {} },
        { "two", { make ("One"), make ("Two", "studio", 5005) }, { "found One", "found Two" } },
        { "the same again", { make ("ONE"), make ("Two", "studio", 5005) }, { "changed ONE" } },
        { "a text has gone", { make ("ONE"), withoutId }, { "gone Two" } },
        { "another computer", { moved }, { "changed One" } },
        { "a new name", { moved, make ("New", "OTHER") }, { "found New", "gone One" } },
        { "another id on the same port",
          { make ("New", "other"), make ("Third", "other", 5004, "b") },
          { "changed New", "found Third" } },
        { "no id on the same port",
          { make ("New", "other"), make ("Third", "other", 5004, "b"), make ("Last", "other", 5004, "") },
          { "found Last", "gone New", "gone Third" } },
        { "the end", {}, { "gone Last" } },
    };
    MDNSChanges changes;
    for (const auto& test : cases)
    {
        changes.update ("_midi2._udp", test.found);
        changes.update ("_apple-midi._udp", {});
        std::vector<std::string> told;
        for (const auto& [event, service] : changes.take())
            told.push_back ((event == MDNSChanges::Event::discovered ? "found "
                             : event == MDNSChanges::Event::changed  ? "changed "
                                                                     : "gone ")
                            + std::string (service.name.c_str()));
        EXPECT_EQ (told, test.expected) << test.what;
    }

    auto simple = make ("Simple");
    simple.type = "_apple-midi._udp";
    simple.texts.clear();
    changes.update (simple.type.c_str(), { simple });
    EXPECT_EQ (changes.take().size(), 1u) << "a type that needs no texts";
}

TEST (MDNSServiceDescriptorTest, describesAService)
{
    EXPECT_EQ (MDNSServiceDescriptor().toString(), "'(none)' ");
    auto found = make ("Mix");
    found.addresses = { { 4, { 169, 254, 0, 1 }, 0 }, { 4, { 10, 0, 0, 1 }, 0 }, { 16, { 0xFD, 1 }, 0 } };
    const MDNSServiceDescriptor service (found);
    EXPECT_EQ (service.toString(),
               "'Mix' _midi2._udp port=5004 on studio endpoint='Desk': 10.0.0.1, fd01::, 169.254.0.1");

    Tarv::BList<Tarv::BNetAddress> list;
    EXPECT_TRUE (service.resolveAddresses (list, true));
    EXPECT_EQ (list.size(), 3);
    EXPECT_TRUE (service.resolveAddresses (list, false));
    EXPECT_EQ (list[0].toIPString (0), "10.0.0.1:5004");
    EXPECT_EQ (list.size(), 2);
}

} // namespace
