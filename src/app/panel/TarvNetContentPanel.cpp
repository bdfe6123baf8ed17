#include "app/panel/TarvNetContentPanel.h"

#include "app/ProductLinks.h"
#include "app/panel/MainLayout.h"
#include "app/panel/PageList.h"
#include "app/panel/WindowCommand.h"
#include "gui/network/list/NetMIDIHostList.h"
#include "gui/pages/LogWindowContent.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"
#include "gui/toolkit/widgets/TitleLabel.h"
#include "gui/toolkit/window/BWindow.h"
#include "midi/ports/MidiManager.h"
#include "transports/rtpmidi/RtpMidiClientFactory.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

TarvNetContentPanel::TarvNetContentPanel (std::function<void()> startFunction) :
    BContentPanel (std::move (startFunction))
{
    preferredWidth = 400;
    preferredHeight = 500;
    options.showConnectMenu = options.showDisconnectMenu = options.showWebConfigMenu = false;
    options.showNotificationItems = options.showAutoStartItem = options.showDocumentationPromptItem = false;
    options.showRescanItem = false;
    rootWindowController.addListener (this);
}

TarvNetContentPanel::~TarvNetContentPanel()
{
    if (auto* update = OnlineUpdate::getExisting())
        update->listeners.remove (this);
    if (logView != nullptr)
        logView->removeComponentListener (this);
    deleteChildren();
}

// --- What it shows ------------------------------------------------------------------------------------

void TarvNetContentPanel::buildUI()
{
    BContentPanel::buildUI();
    addHeader();
    addTiles();
    addDeviceList();
    addLogView();
    lookAndFeelChanged();
}

void TarvNetContentPanel::addHeader()
{
    logo = adopt (std::make_unique<Tarv::BImageComponent>());
    logo->setImageName ("tarvlogo_light.png");
    const auto picture = logo->getImage();
    if (picture.isValid())
        logo->setExplicitSize (32.0f * static_cast<float> (picture.getWidth())
                                   / static_cast<float> (picture.getHeight()),
                               32.0f);
    logo->resizeToImage();

    settingsButton = adopt (std::make_unique<BImageButton> ("gear_light.svg"));
    settingsButton->setImages ("gear_light.svg");
    settingsButton->setInsets ({ 10, 0, 10, 10 });
    settingsButton->setImageHeight (32);
    settingsButton->onClick = [this] { doCommand (WindowCommand::settingsPage); };

    titleLabel = adopt (std::make_unique<TarvLabel> (productName));
    titleLabel->setFont (titleLabel->getFont().withHeight (24.0f));
    titleLabel->setJustificationType (juce::Justification::centred);

    // Presses on them reach the background, which moves the window and opens its menu.
    logo->setInterceptsMouseClicks (false, false);
    titleLabel->setInterceptsMouseClicks (false, false);
}

void TarvNetContentPanel::addTiles()
{
    tileBar = adopt (std::make_unique<BImageTileBar> (this));
    for (const auto& page : allPages())
        if (page.caption != nullptr)
            tileBar->addTile (page.id, page.caption, page.picture);
}

void TarvNetContentPanel::lookAndFeelChanged()
{
    BContentPanel::lookAndFeelChanged();
    if (tileBar != nullptr)
        tileBar->setColour (TarvLookAndFeel::backgroundColourId,
                            juce::Colour (TarvLookAndFeel::isDarkLook() ? 0xff484848 : 0xfff0f0f0));
}

void TarvNetContentPanel::layoutContent()
{
    // A page covers everything. When it closes, the layout is updated.
    if (! startedUp || ! rootWindowController.isEmpty())
        return;

    const int headerHeight = std::max ({ 20, logo->getHeight(), settingsButton->getHeight() });
    const MainLayout layout (getLocalBounds(), headerHeight, BImageTileBar::barHeight, getLogHeight());
    const auto centred = [&] (const juce::Component& part) { return (headerHeight - part.getHeight()) / 2; };
    logo->setTopLeftPosition (10, centred (*logo));
    settingsButton->setTopRightPosition (getWidth(), centred (*settingsButton));
    const auto title = centreTitle (getWidth(), getLabelTextWidth (*titleLabel), logo->getRight(),
                                    settingsButton->getWidth());
    titleLabel->setBounds (title.getStart(), 0, title.getLength(), headerHeight);
    tileBar->setBounds (layout.tileBar);
    deviceListScroller->setBounds (
        layout.deviceList.withLeft (layout.deviceList.getX() - TarvLookAndFeel::ringMargin));
    if (logView != nullptr)
        logView->setBounds (layout.log);
}

// --- Start and end ------------------------------------------------------------------------------------

bool TarvNetContentPanel::startUp()
{
    if (! BContentPanel::startUp())
        return false;
    setUpUpdateChecks();
    Tr::RtpMidiClientFactory::getInstance()->sessionListeners.add (this);
    Tr::RtpMidiHostFactory::getInstance()->sessionListeners.add (this);
    return true;
}

void TarvNetContentPanel::postStart()
{
    BContentPanel::postStart();
    OnlineUpdate::getInstance()->start();
    deviceList->start();
    requestLayout();
}

// Called after the computer has slept. Meanwhile, devices may have been plugged in or out.
void TarvNetContentPanel::applicationResumed()
{
    if (auto* midi = Tr::MidiManager::getExisting(); midi != nullptr && ! midi->isStopped())
        midi->scheduleRefresh (30);
}

void TarvNetContentPanel::prepareShutdown()
{
    rootWindowController.closeAll(); // first, because pages store what was typed when they close
    if (auto* update = OnlineUpdate::getExisting())
        update->stop();
    if (deviceList != nullptr)
        deviceList->stop();
    BContentPanel::prepareShutdown();
    if (auto* clients = Tr::RtpMidiClientFactory::getExisting())
        clients->sessionListeners.remove (this);
    if (auto* hosts = Tr::RtpMidiHostFactory::getExisting())
        hosts->sessionListeners.remove (this);
}
