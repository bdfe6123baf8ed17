#include "midi/serial/SerialConfig.h"

#include "foundation/BXmlElement.h"
#include "foundation/BXmlParser.h"

#include <gtest/gtest.h>

using namespace Tr;

TEST (SerialConfig, isReadAndWritten)
{
    struct Case
    {
        const char* read; // the attributes
        SerialConfig config;
        const char* written;
    };

    for (const auto& [read, config, written] : std::initializer_list<Case>{
             { "BaudRate=\"9600\" DataBits=\"7\" Parity=\"EVEN\" StopBits=\"1.5\" BufferSize=\"100\"",
               { 9600, 7, 2, 1, 100 },
               "BaudRate=\"9600\" DataBits=\"7\" Parity=\"Even\" StopBits=\"1.5\" BufferSize=\"100\"" },
             { "baudrate=\"31250\"",
               { 31250, 8, 0, 0, 512 },
               "BaudRate=\"31250\" DataBits=\"8\" Parity=\"None\" StopBits=\"1\"" },
             { "BaudRate=\"x\" DataBits=\"8 bits\" Parity=\"4\" StopBits=\"2\" BufferSize=\"none\"",
               { 0, 0, 4, 2, 512 },
               "BaudRate=\"0\" DataBits=\"0\" Parity=\"Space\" StopBits=\"2\"" },
             { "BaudRate=\"-5\" Parity=\"5\" StopBits=\"3\" BufferSize=\"-1\"",
               { -5, 8, 0, 0, 512 },
               "BaudRate=\"-5\" DataBits=\"8\" Parity=\"None\" StopBits=\"1\"" },
             { "BaudRate=\"1\" BufferSize=\"2000000000\"",
               { 1, 8, 0, 0, 65536 },
               "BaudRate=\"1\" DataBits=\"8\" Parity=\"None\" StopBits=\"1\" BufferSize=\"65536\"" },
         })
    {
        Tarv::BXmlParser parser;
        parser.text = Tarv::BString ("<Config ") + read + "/>";
        SerialConfig found;
        EXPECT_TRUE (found.read (*parser.parse()));
        EXPECT_EQ (found, config) << read;
        Tarv::BXmlElement element ("Config");
        found.write (element);
        EXPECT_EQ (element.toText(), Tarv::BString ("<Config ") + written + "/>");
    }

    Tarv::BXmlElement other ("Config");
    other.setAttribute ("DataBits", "7");
    SerialConfig untouched{ 300, 5, 1, 1, 1 };
    EXPECT_FALSE (untouched.read (other));
    EXPECT_EQ (untouched.baudRate, 300);
}
