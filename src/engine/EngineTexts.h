#pragma once

// Names in project files and texts of the engine.
namespace Tr::EngineTexts
{

constexpr const char* security = "Security"; // the section with the signature
constexpr const char* project = "Project";
constexpr const char* presetPrefix = "Preset."; // begins the name of each preset's section

constexpr const char* projectFailedAlert = "ProjectFailed";
// Title of the alert while the project's drive may still answer.
constexpr const char* projectWaits = "Project Waits";

// Not used yet.
constexpr const char* autoSaveFor = "AutoSaveFor";
constexpr const char* autoSaveDate = "AutoSaveDate";
constexpr const char* queueOverflow = "engine queue overflow";
constexpr const char* outOfMemory = "engine out of memory";
constexpr const char* windowsTargetWindow = "WindowsTargetWindow";

} // namespace Tr::EngineTexts
