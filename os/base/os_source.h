// The name under which a source logs. People filter by it, so it is part of the product: a file
// that was split off a larger source keeps that source's name.

#pragma once

#include <stdexcept>
#include <string_view>

struct OsSource {
    std::string_view file; // how the names of its files begin; the longest row counts
    const char* name = nullptr;
};

// One row for each source, then the files that are called otherwise.
inline constexpr OsSource g_sources[] = {
    {"db_cdatabase", "db_cdatabase"},
    {"db_cdbconfig", "db_cdbconfig"},
    {"db_cdbdatum", "db_cdbdatum"},
    {"db_cdbenum", "db_cdbenum"},
    {"db_cdbframe", "db_cdbframe"},
    {"db_cdbia", "db_cdbia"},
    {"db_cdblabel", "db_cdblabel"},
    {"db_cdblookup", "db_cdblookup"},
    {"db_cdbnotify", "db_cdbnotify"},
    {"db_cdbprofile", "db_cdbprofilelist"},
    {"db_cdbrange", "db_cdbrange"},
    {"db_cdbsorter", "db_cdbsorter"},
    {"db_cdbstamps", "db_cdbstamps"},
    {"db_cdbstring", "db_cdbstring"},
    {"db_cdbversion", "db_cdbversion"},
    {"db_id_papersource", "db_id_papersource"},
    {"db_feeder", "db_id_pagecount"},
    {"db_indexing", "db_id_indexingformat"},
    {"db_sort", "db_cdbsorter"},
    {"db_sortbarcode", "db_cdbsortbarcode"},
    {"db_sortmultifeed", "db_cdbsortmultifeed"},
    {"db_sortpatch", "db_cdbsortpatch"},
    {"db_sortsize", "db_cdbsortsize"},
    {"db_printedtext", "db_id_printerwritesequencestring"},
    {"db_printing", "db_id_printerindex"},
    {"db_stamps", "db_id_stampbordercolorhex"},
    {"dev_", "dev_cdevimpl"},
    {"dev_cdevdata", "dev_cdevdata"},
    {"dev_cdevdatalog", "dev_cdevdatalog"},
    {"dev_cdevdevice", "dev_cdevdevice"},
    {"dev_cdevmirel", "dev_cdevmirel"},
    {"dev_cimgqueue", "dev_cimgqueue"},
    {"dp_cdispatch", "dp_cdispatch"},
    {"dp_creportconfig", "dp_creportconfig"},
    {"dp_creportversion", "dp_creportversion"},
    {"drv_cdrvassistant", "drv_cdrvassistant"},
    {"driverentry", "driverentry"},
    {"drv_cdriver", "drv_cdriver"},
    {"drv_cdriverfbafteradf", "drv_cdriverfbafteradf"},
    {"drv_cdriveroverride", "drv_cdriveroverride"},
    {"drv_cdrvcommandfsm", "drv_cdrvcommandfsm"},
    {"drv_cdrvdeviceevent", "drv_cdrvdeviceevent"},
    {"drv_cdrvdispatch", "drv_cdrvdispatch"},
    {"drv_cdrvgui", "drv_cdrvgui"},
    {"drv_cdrvguiimpl", "drv_cdrvguiimpl"},
    {"drv_cdrvprocesscommands", "drv_cdrvprocesscommands"},
    {"drv_cdrvprocesscommands_get", "drv_cdrvprocesscommands_get"},
    {"drv_cdrvprocesscommands_open", "drv_cdrvprocesscommands_open"},
    {"drv_cdrvprocesscommands_scan", "drv_cdrvprocesscommands_scan"},
    {"drv_cdrvprocesscommands_session", "drv_cdrvprocesscommands_session"},
    {"drv_cdrvprocesscommands_set", "drv_cdrvprocesscommands_set"},
    {"drv_cfgtable", "drv_cfgtable"},
    {"drv_dbcentry", "drv_dbcentry"},
    {"os_coscfg", "os_coscfg"},
    {"os_cosfile", "os_cosfile"},
    {"os_cosimage", "os_cosimage"},
    {"os_cosjson", "os_cosjson"},
    {"os_coslnk", "os_coslnk"},
    {"os_coslocale", "os_coslocale"},
    {"os_coslog", "os_coslog"},
    {"os_coslogcollector", "os_coslogcollector"},
    {"os_cosmem", "os_cosmem"},
    {"os_cosresource", "os_cosresource"},
    {"os_cosringbuffer", "os_cosringbuffer"},
    {"os_cossocket", "os_cossocket"},
    {"os_cosstring", "os_cosstring"},
    {"os_cossync", "os_cossync"},
    {"os_costhread", "os_costhread"},
    {"os_costime", "os_costime"},
    {"os_copenusb", "os_cosusb"},
    {"os_cosmonitor", "os_cosmonitor"},
    {"os_cosusb", "os_cosusb"},
    {"os_cosusbhttp", "os_cosusbhttp"},
    {"os_coswebapi", "os_coswebapi"},
    {"os_cosxml", "os_cosxml"},
    {"os_cosxmltask", "os_cosxmltask"},
    {"os_logdirectories", "os_logdirectories"},
    {"os_services", "os_services"},
    {"pg_cpackage", "pg_cpackage"},

    {"db_", "db_cdatabase"},
    {"drv_cdrvlink", "drv_cdrvguiimpl"},
    {"drv_cdrvreports", "drv_cdrvprocesscommands_get"},
    {"drv_cdrvsetter", "drv_cdrvprocesscommands_set"},
    {"drv_cprocessswordtask", "drv_cprocessswordtask"},
    {"drv_cstamp", "drv_cstamp"},
    {"drv_dbc", "drv_dbcentry"},
    {"drv_logcollector", "driverentry"},
    {"drv_pnpfilter", "drv_cdriver"},
    {"drv_relay", "drv_cdrvprocesscommands"},
    {"drv_services", "driverentry"},
    {"drv_sword", "drv_cprocessswordtask"},
    {"drv_twaindirect", "drv_cdriver"},
    {"drv_ui", "drv_cdrvguiimpl"},
    {"os_cfg", "os_coscfg"},
    {"os_chunkcoder", "os_cosfile"},
    {"os_cosaffinity", "os_costhread"},
    {"os_coschild", "os_costhread"},
    {"os_cosdevicelist", "os_cosusb"},
    {"os_cosdns", "os_cosusb"},
    {"os_cosinstall", "os_cosfile"},
    {"os_coslinux", "os_cosusb"},
    {"os_cosprocess", "os_costhread"},
    {"os_cosspawn", "os_costhread"},
    {"os_device", "os_cosusb"},
    {"os_fd", "os_fd"},
    {"os_filecompressor", "os_cosfile"},
    {"os_filewatch", "os_cosfile"},
    {"os_hostname", "os_cosusb"},
    {"os_imageoutput", "os_cosimage"},
    {"os_jpegheader", "os_cosimage"},
    {"os_initext", "os_coscfg"},
    {"os_jsontree", "os_cosjson"},
    {"os_lineeditor", "os_cosfile"},
    {"os_monitor", "os_cosmonitor"},
    {"os_netpi", "os_cosusb"},
    {"os_packageformat", "os_cosfile"},
    {"os_packagewriter", "os_cosfile"},
    {"os_panelbuttons", "os_cosusbhttp"},
    {"os_pcid", "os_cosusb"},
    {"os_pdfraslibrary", "os_cosimage"},
    {"os_pnpchange", "os_cosusb"},
    {"os_reportimage", "os_cosimage"},
    {"os_scannerservice", "os_cosusb"},
    {"os_slotfile", "os_cosusb"},
    {"os_ssid", "os_cosusb"},
    {"os_staticip", "os_cosusb"},
    {"os_scannerlock", "os_cosusb"},
    {"os_treewalk", "os_cosfile"},
    {"os_usb", "os_cosusb"},
    {"os_webrequest", "os_cosusbhttp"},
    {"os_xmlelement", "os_xmlelement"},
    {"os_xmlwalk", "os_cosxml"},
    {"pg_package", "pg_cpackage"},
};

// Works at compile time, where an unknown file of the product ends the build. Tests, and programs
// that use the library, log under the names of their own files.
consteval const char* OsSourceName(const char* a_path)
{
    std::string_view file = a_path;
    file.remove_prefix(file.rfind('/') + 1);
    if (file.ends_with("_test.cpp")) {
        return a_path;
    }
    OsSource best;
    for (const OsSource& source : g_sources) {
        if (file.starts_with(source.file) && source.file.size() >= best.file.size()) {
            best = source;
        }
    }
    if (best.name != nullptr) {
        return best.name;
    }
    for (const std::string_view room : {"os_", "pg_", "db_", "dev_", "dp_", "drv_"}) {
        if (file.starts_with(room)) {
            throw std::logic_error("this file is missing in g_sources");
        }
    }
    return a_path;
}
#define OS_SOURCE OsSourceName(__BASE_FILE__)
