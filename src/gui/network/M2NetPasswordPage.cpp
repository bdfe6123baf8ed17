#include "gui/network/M2NetPasswordPage.h"

#include "foundation/JuceText.h"
#include "gui/network/RowWidgets.h"
#include "gui/toolkit/stack/ToolbarSubWindowContent.h"
#include "transports/netmidi2/M2NetClientFactory.h"

#include <utility>

using Tr::M2NetDevice;

M2NetPasswordPage::M2NetPasswordPage (const std::shared_ptr<Tr::M2NetClientDevice>& client,
                                      std::function<void()> endConnection) :
    ScrollableSubWindowContentPanel (toSingleLine (client->getLocalDisplayName())),
    device (client),
    serialNumber (client->serialNumber),
    cancel (std::move (endConnection))
{
    status.setJustificationType (juce::Justification::centred);
    addChildComponent (form);
    addChildComponent (status);
    device->factory->addListener (this);
    triggerAsyncUpdate();
}

M2NetPasswordPage::~M2NetPasswordPage()
{
    device->factory->removeListener (this);
}

void M2NetPasswordPage::subWindowSettled()
{
    form.focusField();
}

juce::String M2NetPasswordPage::describe (int failures, int attempts)
{
    const auto* const wrong = (failures & Tr::M2Net::unknownUser) != 0     ? "username"
                              : (failures & Tr::M2Net::wrongPassword) != 0 ? "password"
                                                                           : nullptr;
    if (wrong == nullptr)
        return "Enter authentication credentials:";
    juce::String text;
    text << "Your previously provided " << wrong << " is invalid";
    if (attempts > 1)
        text << " (attempt " << attempts << ")";
    return text + ".";
}

void M2NetPasswordPage::handleAsyncUpdate()
{
    followSession();
    ScrollableSubWindowContentPanel::handleAsyncUpdate();
}

void M2NetPasswordPage::followSession()
{
    if (ownerContent == nullptr)
        return;
    const auto state = device->getState();
    if (device->deleted || device->serialNumber != serialNumber || ! device->isConnecting())
        return ownerContent->setVisible (false);

    if (state == M2NetDevice::PasswordAuthPending)
        ask (EnterPasswordPanel::passwordOnly);
    else if (state == M2NetDevice::UserAuthPending)
        ask (EnterPasswordPanel::userAndPassword);
    else
    {
        form.setVisible (false);
        status.setText (Tarv::toJuce (device->getStatusText()), juce::dontSendNotification);
    }
    status.setVisible (! form.isVisible());
    updateLayout();
}

void M2NetPasswordPage::ask (EnterPasswordPanel::Mode mode)
{
    form.setMessage (describe (device->getFailures(), device->getAttempts()));
    if (form.isVisible() && form.getMode() == mode)
        return; // Whoever has cleared a field to type anew finds it as he left it.
    form.setMode (mode);
    form.setVisible (true);
    fillInStored();
    form.focusField();
}

void M2NetPasswordPage::fillInStored()
{
    const auto& stored = static_cast<Tr::M2NetClientFactory*> (device->factory)->authentication;
    if (form.getMode() == EnterPasswordPanel::passwordOnly)
    {
        if (form.getPassword().isEmpty())
            form.setPassword (stored.getPasswordFor (device->getRemote()));
    }
    else if (const auto user = stored.getUserFor (device->getRemote()); user && form.getUsername().isEmpty())
    {
        form.setUsername (user->name);
        form.setPassword (user->password);
    }
}

void M2NetPasswordPage::okClicked (EnterPasswordPanel&)
{
    if (device->getState() == M2NetDevice::UserAuthPending)
        device->sendUserAuthentication ({ form.getUsername(), form.getPassword() });
    else
        device->sendPasswordAuthentication (form.getPassword());
    triggerAsyncUpdate();
}

void M2NetPasswordPage::cancelClicked (EnterPasswordPanel&)
{
    cancel();
    triggerAsyncUpdate();
}

void M2NetPasswordPage::layoutContent()
{
    form.setBounds (0, 10, getWidth(), form.getHeight());
    status.setBounds (10, 30, getWidth() - 20, 24);
    setSize (getWidth(), form.isVisible() ? form.getBottom() : status.getBottom() + 10);
}
