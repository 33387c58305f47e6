// The parts of a device session, as they know each other. CDev owns them.

#pragma once

class CDatabase;
class CDev;
class CDevData;
class CDevDevice;
class CDevEvents;
class CDevMirel;
class DevMessages;
struct DevDriver;

struct DevParts {
    CDev& session; // as a whole
    CDatabase& database;
    const DevDriver& driver;
    DevMessages& messages;
    CDevEvents& events;
    CDevDevice& device;
    CDevMirel& mirel;
    CDevData& data;
};
