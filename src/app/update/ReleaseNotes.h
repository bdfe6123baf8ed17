#pragma once

#include "foundation/BString.h"

#include <cstdint>

// Paragraphs, lists and line breaks as lines of plain text; a line with a link is left out.
Tarv::BString htmlToPlainText (const Tarv::BString& html);

// "5.2 MB", cut after the first decimal.
Tarv::BString formatDownloadSize (int64_t bytes);
