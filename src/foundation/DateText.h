#pragma once

#include <ctime>

namespace Tarv
{

class BString;

// Dates and times as the settings store them, in local time: "2024-03-07" and "2024-03-07 14:05:09". The text
// is empty for times outside the years 1971 to 9999.

BString formatDate (std::time_t time);
BString formatDateTime (std::time_t time);

// Day and month count from 0. The combination isn't checked: 31 February is accepted.
BString formatDateTimeFields (int day, int month, int year, int hour, int minute, int second);

// Returns 0 unless the text is a date from the year 2000 on, followed by a time. The seconds may be missing.
std::time_t parseDateTime (const BString& text);

} // namespace Tarv
