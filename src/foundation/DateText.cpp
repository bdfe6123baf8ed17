#include "foundation/DateText.h"

#include "foundation/BString.h"

namespace Tarv
{

static bool isBetween (int value, int lowest, int highest)
{
    return value >= lowest && value <= highest;
}

BString formatDate (std::time_t time)
{
    std::tm fields{};
    if (time <= 0 || localtime_r (&time, &fields) == nullptr)
        return {};

    const int year = fields.tm_year + 1900;
    if (! isBetween (year, 1971, 9999))
        return {};
    return BString::format ("%04d-%02d-%02d", year, fields.tm_mon + 1, fields.tm_mday);
}

BString formatDateTime (std::time_t time)
{
    std::tm fields{};
    if (time <= 0 || localtime_r (&time, &fields) == nullptr)
        return {};

    return formatDateTimeFields (fields.tm_mday - 1, fields.tm_mon, fields.tm_year + 1900, fields.tm_hour,
                                 fields.tm_min, fields.tm_sec);
}

BString formatDateTimeFields (int day, int month, int year, int hour, int minute, int second)
{
    if (! isBetween (day, 0, 30) || ! isBetween (month, 0, 11) || ! isBetween (year, 1971, 9999)
        || ! isBetween (hour, 0, 23) || ! isBetween (minute, 0, 59) || ! isBetween (second, 0, 59))
        return {};
    return BString::format ("%4d-%02d-%02d %02d:%02d:%02d", year, month + 1, day + 1, hour, minute, second);
}

std::time_t parseDateTime (const BString& text)
{
    int day = 0, month = 0, year = 0, dateLength = 0;
    text.parseDate (&day, &month, &year, &dateLength);

    int hour = 0, minute = 0, second = 0;
    const auto rest = text.substring (dateLength);
    if (! rest.parseTimeHMS (&hour, &minute, &second))
    {
        second = 0;
        if (! rest.parseTimeHM (&hour, &minute))
            return 0;
    }

    if (! isBetween (day, 0, 30) || ! isBetween (month, 0, 11) || year < 2000 || ! isBetween (hour, 0, 23)
        || ! isBetween (minute, 0, 59) || ! isBetween (second, 0, 59))
        return 0;

    // Some systems can't find out by themselves whether daylight saving time applies.
    for (const int daylightSaving : { -1, 0, 1 })
    {
        std::tm fields{};
        fields.tm_mday = day + 1;
        fields.tm_mon = month;
        fields.tm_year = year - 1900;
        fields.tm_hour = hour;
        fields.tm_min = minute;
        fields.tm_sec = second;
        fields.tm_isdst = daylightSaving;
        const auto time = std::mktime (&fields);
        if (time > 0)
            return time;
    }
    return 0;
}

} // namespace Tarv
