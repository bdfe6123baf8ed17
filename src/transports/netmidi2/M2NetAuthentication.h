#pragma once

#include "foundation/ApplicationSettings.h"
#include "foundation/BString.h"
#include "foundation/ChangeNotice.h"

#include <optional>

namespace Tr
{

class M2NetFactoryBase;
struct NetMIDIDeviceIdentity;

struct M2NetUser
{
    Tarv::BString name, password;
};

// Whether one family of sessions uses passwords, and which: a section of the settings, which stores passwords
// encrypted. Each change is told to the family's session listeners. Any thread may use it.
class M2NetAuthentication
{
public:
    // Both ways are on or off until the user decides.
    M2NetAuthentication (M2NetFactoryBase& ownFamily, const Tarv::BString& settingsSection, bool isOnAtFirst);

    // One password for all, or users with one each.
    bool isPasswordAuthEnabled() const { return getBool ("PasswordAuthEnabled", isUsedAtFirst); }

    void setPasswordAuthEnabled (bool on) { setBool ("PasswordAuthEnabled", on); }

    bool isUserAuthEnabled() const { return getBool ("UserAuthEnabled", isUsedAtFirst); }

    void setUserAuthEnabled (bool on) { setBool ("UserAuthEnabled", on); }

    // For batches of changes.
    Tarv::ChangeNotice notice;

protected:
    // Null at the very end of the program.
    Tarv::ApplicationSettings::Section* getSection (const char* part = "") const;

    bool getBool (const char* key, bool defaultValue) const;
    void setBool (const char* key, bool value);

    const Tarv::BString section;
    const bool isUsedAtFirst;
};

// What the client side proves who it is with: it remembers for each host what opened a session there last.
class M2NetClientAuthentication : public M2NetAuthentication
{
public:
    using M2NetAuthentication::M2NetAuthentication;

    void clearSettings();

    // Peers without an id have none.
    void setPasswordFor (const NetMIDIDeviceIdentity&, const Tarv::BString& password);
    Tarv::BString getPasswordFor (const NetMIDIDeviceIdentity&) const; // empty when there is none
    void setUserFor (const NetMIDIDeviceIdentity&, const M2NetUser&);
    std::optional<M2NetUser> getUserFor (const NetMIDIDeviceIdentity&) const;

private:
    static Tarv::BString makeDeviceKey (const Tarv::BString& instanceId);
};

// What clients have to know to get in.
class M2NetHostAuthentication : public M2NetAuthentication
{
public:
    using M2NetAuthentication::M2NetAuthentication;

    void clearSettings();

    void setPassword (const Tarv::BString& password); // and uses it, unless it is empty
    Tarv::BString getPassword() const;

    void addUser (const M2NetUser&);
    void removeUser (const Tarv::BString& name);
    std::optional<Tarv::BString> getPasswordOf (const Tarv::BString& userName) const;

    // Of a client that can do both.
    bool isUserAuthPreferred() const { return getBool ("UserAuthPreferred", true); }

    // Clients that can do neither are refused.
    bool rejectsNonAuthenticated() const { return getBool ("RejectNonAuthenticated", true); }
};

} // namespace Tr
