#pragma once

#include <iterator>
#include <sstream>
#include <string>
#include <vector>

// The commands that "-help" lists, each with what it leaves in the settings file. If you add a command, add a
// row here.
namespace commandRows
{

using Texts = std::vector<std::string>;

// The test gives all commands marked `on` in one command line, then all commands marked `off` in another.
enum class Line
{
    on,
    off,
    none // leaves nothing in the settings
};

struct CommandRow
{
    std::string word;
    Texts values = {};
    Line line = Line::none;
    std::string section = {}, key = {};
    // A part of the value. With "!" in front, the value must not contain it. "!" alone: the key must not
    // exist.
    std::string text = {};
};

// The commands that all families of devices have.
inline void addFamily (std::vector<CommandRow>& words, const std::string& prefix, const std::string& section,
                       bool isHost)
{
    const auto add = [&] (const char* word, Line line, const char* key, const char* text, Texts values = {}) {
        words.push_back ({ prefix + word, std::move (values), line, section, key, text });
    };
    add ("Start", Line::on, "Enabled", "!");
    add ("Stop", Line::off, "Enabled", "0");
    add ("EnableAutoRoutes", Line::on, "AutoRoutes", "1");
    add ("DisableAutoRoutes", Line::off, "AutoRoutes", "!");
    if (! isHost) // hosts are called, so they keep no addresses
    {
        add ("AddManualIP", Line::on, "Devices", "127.0.0.9", { "127.0.0.9:5004 Desk" });
        add ("Remove", Line::off, "Devices", "!", { "Desk" });
    }
    // These leave nothing in the settings, because no device is present.
    for (const char* word : { "AcceptAll", "Connect", "Disconnect", "Remove" })
        words.push_back ({ prefix + word });
}

// `project` is the path of a project file that can be opened.
inline std::vector<CommandRow> makeTable (const std::string& project)
{
    constexpr const char *own = "QTConductorNetwork", *options = "Options", *clients = "M2Net.Clients",
                         *hosts = "M2Net.Hosts", *rtpClients = "RTP-MIDI.Clients",
                         *rtpHosts = "RTP-MIDI.Hosts", *mixers = "Allen & Heath", *users = "M2Net.HostAuth";

    std::vector<CommandRow> words = {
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

    const CommandRow others[] = {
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

    // These commands leave nothing in the settings of the test, because they need ports or a peer, or because
    // their effect isn't stored.
    std::istringstream rest (
        "addRoute delRoute assignAlias netmidi2ExposeDirectHost netmidi2UnexposeDirectHost addSerialMIDI "
        "delSerialMIDI assignSerialPortAlias setSerialPortBaudrate netAcceptAll netConnectOrAccept "
        "netSendPassword nm2cSendPassword nm2cSendUserPassword autoStart noAutoStart close help list netStop "
        "rescanMIDI settings verbose midi2AddProxy midi2Disable midi2DisablePropertyExchange "
        "midi2DisableTranslation midi2Enable midi2EnablePropertyExchange midi2EnableTranslation "
        "midi2ForceTranslation midi2MasterDisableUMP midi2MasterEnableUMP midi2Remove midi2SetCiIds "
        "midi2SetDeviceInfo midi2SetName midi2SetPorts midi2SetProperties midi2SetType midi2Start midi2Stop "
        "midi2UnforceTranslation");
    for (std::string word; rest >> word;)
        words.push_back ({ word });
    return words;
}

} // namespace commandRows
