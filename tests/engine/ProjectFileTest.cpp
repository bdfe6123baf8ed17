#include "engine/ProjectFile.h"

#include "foundation/BIniFile.h"

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <thread>

using Tarv::BIniFile;
using Tarv::BString;

namespace
{

const auto folder = std::filesystem::temp_directory_path();

std::string run (const std::string& command)
{
    EXPECT_EQ (std::system (("cd '" + folder.string() + "' && (" + command + ") > output").c_str()), 0)
        << command;
    std::ifstream output (folder / "output", std::ios::binary);
    return { std::istreambuf_iterator<char> (output), {} };
}

BIniFile load (const std::string& text)
{
    std::ofstream (folder / "project.tksp", std::ios::binary) << text;
    BIniFile file;
    BString error;
    EXPECT_TRUE (Tr::readProjectFile ((folder / "project.tksp").c_str(), file, error)) << error;
    return file;
}

// Signs a project in the way that users are told to.
std::string sign (const std::string& text, const std::string& key)
{
    std::ofstream (folder / "unsigned.tksp", std::ios::binary) << text;
    run ("openssl dgst -sha1 -binary unsigned.tksp > digest");
    return run ("openssl dgst -sha1 -sign " + key + " digest | base64 -w0");
}

} // namespace

TEST (ProjectFile, isSignedByTheOwnerOfTheKeyAlone)
{
    for (const auto* name : { "private.pem", "other.pem" })
        run (std::string ("openssl genpkey -quiet -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -out ")
             + name);
    const BString key = run ("openssl rsa -in private.pem -pubout -outform DER | base64 -w0");
    const std::string text = "[MIDI.routes]\nIn0=Keys\nOut0=Synth\n\n[Project]\nName=Song\n\n";
    const auto good = sign (text, "private.pem");

    struct Case
    {
        std::string text;
        std::string signature;
        bool isSigned;
    };

    const Case cases[] = {
        { text, good, true },
        { "; a comment\r\n" + text, good, true },
        { text, "", false },
        { text, "AAAA", false },
        { text, sign (text, "other.pem"), false },
        { "[MIDI.routes]\nIn0=Keys\nOut0=Other\n\n[Project]\nName=Song\n\n", good, false },
        { text + "[SerialMIDI]\nPorts=1\n\n", good, false },
    };
    for (const auto& [content, signature, isSigned] : cases)
    {
        const auto file = load (content + "[Security]\nSignature=" + signature + "\n");
        EXPECT_EQ (Tr::isProjectSigned (file, key), isSigned) << content << signature;
        EXPECT_FALSE (Tr::isProjectSigned (file, "no key"));
        EXPECT_FALSE (Tr::isProjectSigned (file, {}));
    }
}

TEST (ProjectFile, mustHoldSomething)
{
    BIniFile file;
    BString error;
    EXPECT_FALSE (Tr::readProjectFile ((folder / "missing.tksp").c_str(), file, error));
    EXPECT_EQ (error, "there is no such file");
    // A folder, because root may read all files.
    EXPECT_FALSE (Tr::readProjectFile (folder.c_str(), file, error));
    EXPECT_EQ (error, "it can't be read (Is a directory)");
    for (const auto* text : { "", "<xml/>", "[Section]\n" })
    {
        std::ofstream (folder / "bad.tksp") << text;
        EXPECT_FALSE (Tr::readProjectFile ((folder / "bad.tksp").c_str(), file, error)) << text;
        EXPECT_EQ (error, "it is no project file");
    }
    EXPECT_TRUE (Tr::hasPresets (load ("[A]\na=1\n[Preset.Solo]\nb=2\n")));
    EXPECT_FALSE (Tr::hasPresets (load ("[A]\nPreset.=1\n")));
}

// The file is always on the drive, so it never counts as deleted.
TEST (ProjectFile, isAwayWhileItsDriveComesOrGoes)
{
    const auto drive = folder / "drive", unplugged = folder / "unplugged";
    std::filesystem::create_directory (drive);
    std::ofstream (drive / "song.tksp") << "[A]\na=1\n";

    constexpr int turns = 400; // each one plugs the drive in or out
    std::atomic<int> begun{ 0 }, done{ 0 };
    std::thread user (
        [&]
        {
            for (int turn = 1; turn <= turns; ++turn)
            {
                while (begun < turn)
                    std::this_thread::yield();
                for (std::atomic<int> pause{ turn * 37 % 4000 }; pause > 0; --pause)
                    ;
                const bool isOut = turn % 2 == 0;
                std::filesystem::rename (isOut ? unplugged : drive, isOut ? drive : unplugged);
                done = turn;
            }
        });
    int deleted = 0;
    for (int turn = 1; turn <= turns; ++turn)
    {
        begun = turn;
        BIniFile file;
        BString error;
        bool isAway = false;
        if (! Tr::readProjectFile ((drive / "song.tksp").c_str(), file, error, &isAway) && ! isAway)
            ++deleted;
        while (done < turn)
            std::this_thread::yield();
    }
    user.join();
    EXPECT_EQ (deleted, 0);
}
