#pragma once

// What this program is called, to people and to services.
inline constexpr const char* productName = "Tarv Network";
inline constexpr const char* productVersion = TARV_VERSION;
inline constexpr int productId = 12928; // of the update service
