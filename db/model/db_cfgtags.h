// The configuration values that only the driver uses, for COsCfg. The driver registers them when it
// starts the OS services. In other programs, they are unset.

#pragma once

enum EDBCFGSECTION : unsigned {
    DB_CFGSECTION_DSIDENTITY = 1001,
    DB_CFGSECTION_IMAGES = 1002,
    DB_CFGSECTION_ENCRYPTIONPROFILES = 1003,
};

enum EDBCFGTAG : unsigned {
#define DB_CFGTAG(a_section, a_number, a_tag, a_name, a_value) DB_CFGTAG_##a_tag = a_number,
#include "db/model/db_cfgtags.inc"
#undef DB_CFGTAG
};
