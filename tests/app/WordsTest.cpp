// ctest: lock=jack timeout=300
#include "foundation/BIniFile.h"
#include "support/JackServer.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <iterator>
#include <set>
#include <sstream>
#include <string>
#include <vector>

// The words of "-help", each with what it leaves in the settings file. Whoever adds a word adds a row.
using support::JackTool;
using Texts = std::vector<std::string>;

namespace
{

const auto program =
    (std::filesystem::read_symlink ("/proc/self/exe").parent_path() / "../KSPlayer").string();

const std::string home = getenv ("HOME"); // of the test alone
const auto settingsFile = home + "/.config/Tarv/KSPlayer.tkss";
const auto project = home + "/song.tksp";

// Two lines of words are typed, one after the other: all that switch something on, then all that switch it off.
enum class Line
{
    on,
    off,
    none // It leaves nothing in the settings.
};

struct Word
{
    std::string word;
    Texts values;
    Line line = Line::none;
    std::string section, key;
    std::string text = {}; // is part of the value; with "!" in front it isn't. "!" alone: there is no such key.
};

// The words that all families of devices have. Hosts are called, and keep no addresses.
void addFamily (std::vector<Word>& words, const std::string& prefix, const std::string& section, bool isHost)
{
    const auto add = [&] (const char* word, Line line, const char* key, const char* text, Texts values = {})
    { words.push_back ({ prefix + word, std::move (values), line, section, key, text }); };
    add ("Start", Line::on, "Enabled", "!");
    add ("Stop", Line::off, "Enabled", "0");
    add ("EnableAutoRoutes", Line::on, "AutoRoutes", "1");
    add ("DisableAutoRoutes", Line::off, "AutoRoutes", "!");
    add ("AddManualIP", isHost ? Line::none : Line::on, "Devices", "127.0.0.9", { "127.0.0.9:5004 Desk" });
    add ("Remove", isHost ? Line::none : Line::off, "Devices", "!", { "Desk" });
    for (const char* word : { "AcceptAll", "Connect", "Disconnect" }) // with those that are there
        words.push_back ({ prefix + word });
}

std::vector<Word> makeTable()
{
    constexpr const char *own = "QTConductorNetwork", *options = "Options", *clients = "M2Net.Clients",
                         *hosts = "M2Net.Hosts", *rtpClients = "RTP-MIDI.Clients",
                         *rtpHosts = "RTP-MIDI.Hosts", *mixers = "Allen & Heath", *users = "M2Net.HostAuth";

    std::vector<Word> words = {
        { "netStart", {}, Line::on, own, options, "!AutoStart" },
        { "netNoStart", {}, Line::off, own, options, "AutoStart=\"N\"" },
        { "netRoutes", {}, Line::on, own, options, "!CreateRoutes" },
        { "netNoRoutes", {}, Line::off, own, options, "CreateRoutes=\"N\"" },
        { "netAllowAll", {}, Line::on, own, options, "AllowAllConnections=\"Y\"" },
        { "netNotAllowAll", {}, Line::off, own, options, "!AllowAllConnections" },
        { "netPort", { "38000" }, Line::on, own, options, "Port=\"38000\"" },
        { "netPort", { "37000" }, Line::off, own, options, "!Port" },
        { "netName", { "Stage" }, Line::on, own, options, "ServerName=\"Stage\"" },
        { "netName", { "" }, Line::off, own, options, "!ServerName" },
        { "netPassword", { "secret" }, Line::on, own, options, "ServerPassword" },
        { "netPassword", { "" }, Line::off, own, options, "!ServerPassword" },
        { "netAddManualIP", { "10.9.8.7" }, Line::on, own, options, "10.9.8.7" },
        { "netRemoveManualIP", { "10.9.8.7" }, Line::off, own, options, "!10.9.8.7" },
        { "netConnect", { "Attic" }, Line::on, own, options, "Attic" },
        { "netDisconnect", { "Attic" }, Line::off, own, options, "!Attic" },

        { "virtualPorts", { "2" }, Line::on, "MIDI.virtual", "UserPorts", "TarvNet 2" },
        { "virtualPorts", { "0" }, Line::off, "MIDI.virtual", "UserPorts", "!TarvNet" },
        { "openProject", { project }, Line::on, "Current", "CurrentProject", project },
        { "closeProject", {}, Line::off, "Current", "CurrentProject", "!" },
    };
    addFamily (words, "ah", mixers, false);
    addFamily (words, "nm2c", clients, false);
    addFamily (words, "nm2h", hosts, true);
    addFamily (words, "rtpc", rtpClients, false);
    addFamily (words, "rtph", rtpHosts, true);

    const Word others[] = {
        { "ahEnableDiscovery", {}, Line::on, mixers, "Discovery", "1" },
        { "ahDisableDiscovery", {}, Line::off, mixers, "Discovery", "!" },
        { "nm2cEnableDiscovery", {}, Line::on, clients, "Discovery", "!" },
        { "nm2cDisableDiscovery", {}, Line::off, clients, "Discovery", "0" },
        { "rtpcEnableDiscovery", {}, Line::on, rtpClients, "Discovery", "!" },
        { "rtpcDisableDiscovery", {}, Line::off, rtpClients, "Discovery", "0" },
        { "nm2hEnableDiscoverable", {}, Line::on, hosts, "Discoverable", "!" },
        { "nm2hDisableDiscoverable", {}, Line::off, hosts, "Discoverable", "0" },
        { "rtphEnableDiscoverable", {}, Line::on, rtpHosts, "Discoverable", "1" },
        { "rtphDisableDiscoverable", {}, Line::off, rtpHosts, "Discoverable", "!" },
        { "nm2hAllowAll", {}, Line::on, hosts, "AllowAllConnections", "1" },
        { "nm2hNotAllowAll", {}, Line::off, hosts, "AllowAllConnections", "0" },
        { "rtphAllowAll", {}, Line::on, rtpHosts, "AllowAllConnections", "1" },
        { "rtphNotAllowAll", {}, Line::off, rtpHosts, "AllowAllConnections", "0" },
        { "nm2hAddUser", { "Anna", "secret" }, Line::on, "M2Net.HostAuth.Users", "Anna" },
        { "nm2hRemoveUser", { "Anna" }, Line::off, "M2Net.HostAuth.Users", "Anna", "!" },
        { "nm2hEnablePasswordAuth", { "secret" }, Line::on, users, "password.enc" },
        { "nm2hDisablePasswordAuth", {}, Line::off, users, "PasswordAuthEnabled", "0" },
        { "nm2hEnableUserAuth", {}, Line::on, users, "UserAuthEnabled", "1" },
        { "nm2hDisableUserAuth", {}, Line::off, users, "UserAuthEnabled", "0" },
    };
    words.insert (words.end(), std::begin (others), std::end (others));

    // They need ports, or somebody at the other end; are done at once; last until the program ends.
    for (const char* word :
         { "addRoute", "delRoute", "assignAlias", "netmidi2ExposeDirectHost", "netmidi2UnexposeDirectHost",
           "addSerialMIDI", "delSerialMIDI", "assignSerialPortAlias", "setSerialPortBaudrate", "netAcceptAll",
           "netConnectOrAccept", "netSendPassword", "nm2cSendPassword", "nm2cSendUserPassword", "autoStart",
           "close", "help", "list", "netStop", "noAutoStart", "rescanMIDI", "settings", "verbose", "midi2AddProxy",
           "midi2Disable", "midi2DisablePropertyExchange", "midi2DisableTranslation", "midi2Enable",
           "midi2EnablePropertyExchange", "midi2EnableTranslation", "midi2ForceTranslation",
           "midi2MasterDisableUMP", "midi2MasterEnableUMP", "midi2Remove", "midi2SetCiIds",
           "midi2SetDeviceInfo", "midi2SetName", "midi2SetPorts", "midi2SetProperties", "midi2SetType",
           "midi2Start", "midi2Stop", "midi2UnforceTranslation" })
        words.push_back ({ word });
    return words;
}

Texts makeLine (const std::vector<Word>& words, Line line)
{
    Texts text;
    for (const auto& word : words)
        if (word.line == line)
        {
            text.push_back ("-" + word.word);
            text.insert (text.end(), word.values.begin(), word.values.end());
        }
    return text;
}

std::string read (const std::string& path)
{
    std::ifstream file (path);
    return { std::istreambuf_iterator<char> (file), {} };
}

enum class Told
{
    whileItRuns,
    atItsStart,
    byAScript
};

struct Result
{
    std::string settings;
    int code;
    std::string answer;
};

// Begins with these settings each time.
Result tell (Told way, const std::string& settings, Texts words)
{
    std::filesystem::create_directories (std::filesystem::path (settingsFile).parent_path());
    std::filesystem::remove (settingsFile + ".bak");
    std::ofstream (settingsFile) << settings;

    words.insert (words.begin(), program);
    if (way == Told::byAScript)
        words.push_back ("-close");
    const auto hubWords = way == Told::whileItRuns ? Texts{ program } : words;
    JackTool hub (hubWords);
    Result result;
    if (way == Told::byAScript)
        result.code = hub.end (0);
    else
    {
        EXPECT_TRUE (hub.waitFor ("All words:"));
        if (way == Told::whileItRuns)
        {
            JackTool start (words);
            result.code = start.end (0);
            result.answer = start.finish();
        }
        JackTool ({ program, "-close" }).finish();
        const int code = hub.end (0);
        if (way == Told::atItsStart)
            result.code = code;
    }
    result.answer += hub.finish();
    result.settings = read (settingsFile);
    return result;
}

// All settings, a line each, but for what a hub notes by itself while it runs.
std::string keysOf (const std::string& settings)
{
    std::string result, section;
    std::istringstream lines (settings);
    for (std::string line; std::getline (lines, line);)
    {
        if (line.starts_with ("["))
            section = line;
        const auto isOwn = [&] (const char* key) { return line.starts_with (key); };
        if (line.find ('=') != std::string::npos && ! isOwn ("LastPort.") && ! isOwn ("LastSSRC.")
            && ! isOwn ("mDNSRandomSuffix=") && ! isOwn ("CurrentOutsideProject=") && ! isOwn ("CurrentInProject"))
            result += section + " " + line + "\n";
    }
    return result;
}

void expectRows (const std::vector<Word>& words, Line line, const std::string& settings)
{
    std::ofstream (home + "/result") << settings;
    Tarv::BIniFile file;
    file.path = (home + "/result").c_str();
    ASSERT_TRUE (file.loadFile());
    for (const auto& row : words)
    {
        if (row.line != line)
            continue;
        const Tarv::BString section (row.section.c_str()), key (row.key.c_str());
        const std::string text = file.getString (section, key).c_str();
        const bool isForbidden = row.text[0] == '!';
        if (row.text == "!")
            EXPECT_FALSE (file.hasKey (section, key)) << row.word << ": " << text;
        else if (row.text.empty())
            EXPECT_TRUE (file.hasKey (section, key)) << row.word;
        else
            EXPECT_EQ (text.find (row.text.substr (isForbidden)) == std::string::npos, isForbidden)
                << row.word << ": " << text;
    }
}

} // namespace

TEST (Words, leaveTheSameWhetherTheHubRunsOrNot)
{
    const auto words = makeTable();
    std::ofstream (project) << "[Current]\nName=Song\n; End\n";
    auto settings = tell (Told::byAScript, {}, makeLine (words, Line::off)).settings;
    for (const auto line : { Line::on, Line::off })
    {
        const auto typed = makeLine (words, line);
        const auto running = tell (Told::whileItRuns, settings, typed);
        expectRows (words, line, running.settings);
        EXPECT_EQ (running.code, 0) << running.answer;
        for (const auto way : { Told::atItsStart, Told::byAScript })
        {
            const auto result = tell (way, settings, typed);
            EXPECT_EQ (keysOf (result.settings), keysOf (running.settings));
            EXPECT_EQ (result.code, 0) << result.answer;
        }
        settings = running.settings;
    }
}

// The last one counts, whoever knows it.
TEST (Words, countInTheirOrder)
{
    const auto isOpen = [] (const std::string& settings, const char* section)
    { return keysOf (settings).find (std::string (section) + " AllowAllConnections=1\n") != std::string::npos; };
    for (const auto way : { Told::whileItRuns, Told::atItsStart, Told::byAScript })
    {
        auto result = tell (way, {}, { "-netAllowAll", "-nm2hNotAllowAll" });
        for (int starts = 0; starts < 2; ++starts)
        {
            EXPECT_FALSE (isOpen (result.settings, "[M2Net.Hosts]")) << result.settings;
            EXPECT_TRUE (isOpen (result.settings, "[RTP-MIDI.Hosts]")) << result.settings;
            result = tell (Told::atItsStart, result.settings, {});
        }
        result = tell (way, result.settings, { "-nm2hAllowAll", "-netNotAllowAll" });
        EXPECT_FALSE (isOpen (result.settings, "[M2Net.Hosts]")) << result.settings;
        EXPECT_FALSE (isOpen (result.settings, "[RTP-MIDI.Hosts]")) << result.settings;
    }
}

TEST (Words, allHaveARow)
{
    std::set<std::string> known;
    for (const auto& row : makeTable())
        known.insert ("-" + row.word);
    std::istringstream help (JackTool ({ program, "-help" }).finish());
    for (std::string word, rest; help >> word && std::getline (help, rest);)
        EXPECT_TRUE (known.contains (word)) << word;
}
