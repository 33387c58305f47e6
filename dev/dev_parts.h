// DevSessionParts: references through which the parts of a device session use each other. CDev owns
// the parts, except for the database.

#pragma once

class CDatabase;
class CDev;
class CDevData;
class CDevDevice;
class CDevEvents;
class CDevMirel;
class DevMessages;
struct DevDriverCallbacks;

struct DevSessionParts {
    CDev& session; // the owner of the parts
    CDatabase& database;
    const DevDriverCallbacks& driver;
    DevMessages& messages;
    CDevEvents& events;
    CDevDevice& device;
    CDevMirel& mirel;
    CDevData& data;
};
