#include "app/NetworkPorts.h"

#include "foundation/ApplicationSettings.h"

#include <gtest/gtest.h>

TEST (NetworkPorts, areNamedAsTheUserLikes)
{
    const struct
    {
        const char *prefix, *suffix, *name, *port;
    } cases[] = { { "", "", "Studio", "Studio" },
                  { "Net", "(remote)", "Studio", "Net Studio(remote)" },
                  { "Net", "(remote)", "Net Studio", "Net Studio(remote)" },
                  { "Net-", "remote", "Studio", "Net-Studio remote" },
                  { "é", "", "Studio", "éStudio" },
                  { "Net", "remote", "", "" } };

    auto& settings = *Tarv::ApplicationSettings::getInstance()->getSection ("MIDI.virtual");
    for (const auto& [prefix, suffix, name, port] : cases)
    {
        settings.setString ("NetPortPrefix", prefix);
        settings.setString ("NetPortSuffix", suffix);
        EXPECT_EQ (decoratePortName (name), Tarv::BString (port));
    }
}
