// Settings for indexing: image addresses, and the batches and patch sheets that increment them.
// CDbIa contains most of their rules.

#include "db/capability/db_rules.h"
#include "db/indexing/db_cdbia.h"
#include "db/model/db_cfgtags.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

// What CDbIa does for a setting. For example, with CHECK, CDbIa::Validate checks new values.
enum : unsigned {
    DEFAULT = 1,
    ACCESS = 2,
    CHECK = 4,
    SEND = 8,
    MOST = DEFAULT | ACCESS,
};

template <class Base, unsigned hands>
class CDbIndexed : public Base {
public:
    void FixDefault() override
    {
        CDbIa* const rules = DbGetDatabase().GetDbIa();
        if (rules == nullptr) {
            this->SetAccess(DB_ACCESS_UNDEFINED);
        } else if constexpr ((hands & DEFAULT) != 0) {
            rules->FixDefault(*this);
        } else {
            Base::FixDefault();
        }
    }
    void FixAccess() override
    {
        CDbIa* const rules = DbGetDatabase().GetDbIa();
        if ((hands & ACCESS) != 0 && rules != nullptr) {
            rules->FixAccess(*this);
        }
    }
    std::vector<EDBID> GetTriggerSettings() const override
    {
        std::vector<EDBID> ids = {DB_ID_CHECKDIGIT,
                                  DB_ID_IMAGEADDRESS,
                                  DB_ID_IMAGEADDRESSSCANNER,
                                  DB_ID_IMAGEADDRESSTEMPLATES,
                                  DB_ID_INDEXINGDOCUMENT,
                                  DB_ID_INDEXINGFORMAT,
                                  DB_ID_PAGECOUNT,
                                  DB_ID_PRINTERIMAGEADDRESSFORMAT,
                                  DB_ID_PRINTERIMAGEADDRESSLEVEL,
                                  DB_ID_XFERCOUNT};
        const auto add = [&](int a_first, int a_last) {
            for (int id = a_first; id <= a_last; ++id) {
                ids.push_back(static_cast<EDBID>(id));
            }
        };
        add(DB_ID_BATCHCOUNT, DB_ID_BATCHSTARTFUNCTION);
        add(DB_ID_IMAGEADDRESS_A, DB_ID_IMAGEADDRESS_D);
        add(DB_ID_LEVELTOFOLLOW1, DB_ID_LEVELTOFOLLOW3);
        add(DB_ID_PATCHCODEDETECTIONENABLED, DB_ID_PATCHTRANSFER);
        return ids;
    }
    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (CDbIa* const rules = DbGetDatabase().GetDbIa()) {
            rules->ReactToChange(*this, a_changed);
        }
    }

    using Value = std::conditional_t<std::is_base_of_v<CDbString, Base>, const char*, int>;
    using Base::MakeXml;
    using Base::Validate;
    EDBSTS Validate(EDBID_WINDOW a_window, Value a_value) override
    {
        if constexpr ((hands & CHECK) != 0) {
            CDbIa* const rules = DbGetDatabase().GetDbIa();
            return rules == nullptr ? DB_STS_SUCCESS : rules->Validate(*this, a_window, a_value);
        } else {
            return Base::Validate(a_window, a_value);
        }
    }
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        if constexpr ((hands & SEND) == 0) {
            Base::MakeXml(a_value, a_devices);
        } else if (CDbIa* const rules = DbGetDatabase().GetDbIa()) {
            rules->MakeXml(*this, a_value, a_devices);
        }
    }
};

#define DB_INDEXED(a_name, a_hands)                                                                \
    using C##a_name = CDbIndexed<DbBase<DB_ID_##a_name>::Type, a_hands>;                           \
    DB_CLASS(a_name)

DB_INDEXED(BATCHCOUNT, MOST)
DB_INDEXED(BATCHCOUNTENABLED, MOST)
DB_INDEXED(BATCHENDFUNCTION, MOST)
DB_INDEXED(BATCHLEVEL, MOST | CHECK)
DB_INDEXED(BATCHSTARTFUNCTION, MOST | CHECK)
DB_INDEXED(IMAGEADDRESS, DEFAULT | CHECK)
DB_INDEXED(IMAGEADDRESSSCANNER, MOST)
DB_INDEXED(IMAGEADDRESSTEMPLATES, MOST)
DB_INDEXED(IMAGEADDRESS_A, MOST | CHECK)
DB_INDEXED(IMAGEADDRESS_B, MOST | CHECK)
DB_INDEXED(IMAGEADDRESS_C, MOST | CHECK)
DB_INDEXED(IMAGEADDRESS_D, MOST | CHECK)
DB_INDEXED(INDEXINGDOCUMENT, MOST)
DB_INDEXED(INDEXINGPRINTONPATCH, MOST)
DB_INDEXED(INDEXINGSHEET, MOST)
DB_INDEXED(LEVELTOFOLLOW1, CHECK)
DB_INDEXED(LEVELTOFOLLOW2, CHECK)
DB_INDEXED(LEVELTOFOLLOW3, CHECK)
DB_INDEXED(PATCHFEATURE1, MOST | SEND)
DB_INDEXED(PATCHFEATURE4, MOST | SEND)
DB_INDEXED(PATCHFEATURE6, MOST | SEND)
DB_INDEXED(PATCHHEAD1, MOST | CHECK | SEND)
DB_INDEXED(PATCHHEAD2, MOST | CHECK | SEND)
DB_INDEXED(PATCHHEAD3, MOST | CHECK | SEND)
DB_INDEXED(PATCHHEAD4, MOST | CHECK | SEND)
DB_INDEXED(PATCHLEVEL2, MOST | SEND)
DB_INDEXED(PATCHLEVEL3, MOST | SEND)
DB_INDEXED(PATCHTRANSFER, ACCESS | SEND)

DB_RULES(CHECKDIGIT, {.requiredKeys = {"iacheckdigit"}})

// A copy of the selected template for image addresses. This setting also exists on models without
// image addresses, which have no CDbIa object. So FixDefault must work without this object.
class CIMAGEADDRESSTEMPLATES_PREV final : public CDbIndexed<CDbEnum, 0> {
public:
    void FixDefault() override { CDbEnum::FixDefault(); }
};
DB_CLASS(IMAGEADDRESSTEMPLATES_PREV)

class CPATCHCODEDETECTIONENABLED final : public CDbIndexed<CDbEnum, MOST> {
public:
    void FixDefault() override
    {
        if (DbGetDatabase().GetDbIa() != nullptr &&
            COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_PATCH_CODE_DETECTION_ENABLED,
                            0) != 0) {
            SetDefaultLong(DB_ID_PATCHCODEDETECTIONENABLED_ENUM_FALSE);
            StoreValue(DB_ID_PATCHCODEDETECTIONENABLED_ENUM_FALSE);
        }
        CDbIndexed::FixDefault();
    }
    // This setting reacts to the change of any setting.
    std::vector<EDBID> GetTriggerSettings() const override { return {DB_ID_UNDEFINED}; }
};
DB_CLASS(PATCHCODEDETECTIONENABLED)

// Changes of certain settings, such as those for image addresses, set this setting to IMAGEADDRESS.
class CINDEXINGFORMAT final : public CDbIndexed<CDbEnum, DEFAULT> {
public:
    std::vector<EDBID> GetTriggerSettings() const override
    {
        std::vector<EDBID> ids = CDbIndexed::GetTriggerSettings();
        for (const EDBID other : {DB_ID_IMAGEADDRESSSCANNER, DB_ID_INDEXINGDOCUMENT,
                                  DB_ID_INDEXINGFORMAT, DB_ID_PAGECOUNT, DB_ID_XFERCOUNT}) {
            std::erase(ids, other);
        }
        ids.push_back(DB_ID_PRINTERWRITESEQUENCESTRING);
        return ids;
    }
    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (TestDbState(DB_STATE_PROFILE) ||
            GetCurrentLong() == DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS) {
            return;
        }
        const bool isWanted =
            a_changed.GetId() == DB_ID_PRINTERWRITESEQUENCESTRING ? IsImageAddressPrinted(a_changed)
            : a_changed.GetDataType() == DB_DATATYPE_STRING
                ? std::string_view(a_changed.GetPreviousString()) !=
                      a_changed.GetCurrentStringNoCallback()
                : a_changed.GetPreviousLong() != a_changed.GetCurrentLongNoCallback();
        if (isWanted) {
            StoreValue(DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS);
        }
    }

private:
    // In a_printedCodes, A to D stand for an image address. E and F stand for other numbers.
    bool IsImageAddressPrinted(const CDbDatum& a_printedCodes) const
    {
        const std::string_view codes = a_printedCodes.GetCurrentStringNoCallback();
        const size_t first = codes.find_first_of("ABCDEF");
        if (GetCurrentLongNoCallback() != DB_ID_INDEXINGFORMAT_ENUM_NONE ||
            first == std::string_view::npos) {
            return false;
        }
        if (codes[first] >= 'E') {
            OS_LOG_ERROR("'E' and 'F' are not allowed in Print string for Indexing Format 'None'. "
                         "Change Indexing Format first, then the Print string...");
        }
        return codes[first] < 'E';
    }
};
DB_CLASS(INDEXINGFORMAT)
