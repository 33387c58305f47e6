// The parts of a device session, as they know each other. CDev owns them.

#pragma once

class CDatabase;
class CDevData;
class CDevDevice;
class CDevEvents;
class CDevMirel;
class DevMessages;
struct DevDriver;

struct DevParts {
    CDatabase& database;
    const DevDriver& driver;
    DevMessages& messages;
    CDevEvents& events;
    CDevDevice& device;
    CDevMirel& mirel;
    CDevData& data;
};
