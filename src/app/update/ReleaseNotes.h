#pragma once

#include "foundation/BString.h"

#include <cstdint>

// Turns paragraphs, lists and line breaks into lines of plain text. Omits lines that contain a link.
Tarv::BString htmlToPlainText (const Tarv::BString& html);

// Returns a text like "5.2 MB", truncated after the first decimal.
Tarv::BString formatDownloadSize (int64_t bytes);
