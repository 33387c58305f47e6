// Settings for multifeeds: several sheets that are fed as one.

#include <algorithm>
#include <filesystem>

#include "db/capability/db_rules.h"
#include "db/profile/db_folders.h"
#include "os/base/os_coslog.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_cosfilesuccessor.h"

namespace fs = std::filesystem;

static constexpr DbAccessRule s_flatbed = {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED)};
static constexpr DbAccessRule s_isSensorOn = {Not(DB_ID_ULTRASONICSENSITIVITY_ENUM_NONE),
                                              DB_ACCESS_READWRITE};
static constexpr DbAccessRule s_notMeasured = Unless(Is(DB_ID_MULTIFEEDLENGTHENABLED_ENUM_TRUE));

DB_RULES(MULTIFEEDLENGTHENABLED, {.accessRules = {s_flatbed}})
DB_RULES(ULTRASONICSENSITIVITY, {.accessRules = {s_flatbed}})
DB_RULES(MULTIFEEDSOUNDENABLED, {.accessRules = {s_flatbed, s_isSensorOn, s_notMeasured}})
DB_RULES(MULTIFEEDRESPONSE, {.list = DbListSource::FILTERED,
                             .minCount = 2,
                             .accessRules = {s_flatbed, s_isSensorOn, s_notMeasured}})

// ---- Ultrasonic sensors

static constexpr EDBID s_sensors[] = {
    DB_ID_ULTRASONICSENSORLEFT, DB_ID_ULTRASONICSENSORLEFTCENTER, DB_ID_ULTRASONICSENSORCENTER,
    DB_ID_ULTRASONICSENSORRIGHTCENTER, DB_ID_ULTRASONICSENSORRIGHT};
static constexpr DbAccessRule s_notThere =
    Unless(HasAnyValue(DB_ID_ULTRASONICSENSITIVITY), DB_ACCESS_UNDEFINED);
static constexpr DbAccessRule s_isSensorOff = {Is(DB_ID_ULTRASONICSENSITIVITY_ENUM_NONE)};

// The setting for one of the ultrasonic sensors. At least one sensor must be on.
class CDbUltrasonicSensor final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        const auto isOn = [&](EDBID a_id) {
            const int value = a_id == GetId() ? a_value : DbGetSetting(a_id).GetNumber();
            return value > DB_ID_ULTRASONICSENSORLEFT_ENUM_FALSE;
        };
        const EDBSTS status = CDbRuleBased::Validate(a_window, a_value);
        return status == DB_STS_SUCCESS && std::ranges::none_of(s_sensors, isOn) ? DB_STS_BADVALUE
                                                                                 : status;
    }
};
static constexpr DbRules s_sensor = {.accessRules = {s_notThere, s_isSensorOff}};
using CULTRASONICSENSORCENTER = CDbUltrasonicSensor;
using CULTRASONICSENSORLEFT = CDbUltrasonicSensor;
using CULTRASONICSENSORLEFTCENTER = CDbUltrasonicSensor;
using CULTRASONICSENSORRIGHT = CDbUltrasonicSensor;
using CULTRASONICSENSORRIGHTCENTER = CDbUltrasonicSensor;
DB_CLASS(ULTRASONICSENSORCENTER, s_sensor)
DB_CLASS(ULTRASONICSENSORLEFT, s_sensor)
DB_CLASS(ULTRASONICSENSORLEFTCENTER, s_sensor)
DB_CLASS(ULTRASONICSENSORRIGHT, s_sensor)
DB_CLASS(ULTRASONICSENSORRIGHTCENTER, s_sensor)

// Returns true if the sensors can ignore a zone of the sheet, for example because a label is glued
// there.
static bool CanIgnoreZone(const CDbDatum&)
{
    return std::ranges::any_of(s_sensors, [](EDBID a_id) {
        return DbGetSetting(a_id).ListContains(DB_ID_ULTRASONICSENSORLEFT_ENUM_IGNOREZONE);
    });
}
DB_RULES(ULTRASONICSENSORZONEHEIGHT,
         {.accessRules = {
              s_notThere,
              Unless(If(CanIgnoreZone), DB_ACCESS_UNDEFINED),
              s_isSensorOff,
              {Is(DB_ID_ULTRASONICSENSORLEFT_ENUM_IGNOREZONE), DB_ACCESS_READWRITE},
              {Is(DB_ID_ULTRASONICSENSORLEFTCENTER_ENUM_IGNOREZONE), DB_ACCESS_READWRITE},
              {Is(DB_ID_ULTRASONICSENSORCENTER_ENUM_IGNOREZONE), DB_ACCESS_READWRITE},
              {Is(DB_ID_ULTRASONICSENSORRIGHTCENTER_ENUM_IGNOREZONE), DB_ACCESS_READWRITE},
              Unless(Is(DB_ID_ULTRASONICSENSORRIGHT_ENUM_IGNOREZONE))}})

// ---- The length above which a document is a multifeed

// The length above which a sheet counts as a multifeed. FixAccess increases it if the cameras make
// longer images, so that normal sheets don't count as multifeeds.
class CPAGESIZELIMIT final : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixAccess() override
    {
        CDbRuleBased::FixAccess();
        const DbLimits& limits = GetLimits();
        const int tallest = DbGetDatabase().GetHeightMax(this);
        const int min = std::min(std::max(tallest, GetDefaultLimits().min), limits.max);
        const int value = std::max(GetCurrentLongNoCallback(), std::max(tallest, min));
        if (min != limits.min) {
            // This can't fail, because both limits remain within the default limits.
            std::ignore = SetCurrent(std::min(value, limits.max), min, limits.max, limits.step);
        }
        // A frame can reach beyond the longest sheet, but the value of this setting can't.
        StoreValue(std::min(value, limits.max));
    }

    // When the sheet becomes shorter, the frames are reduced before this setting reacts. So
    // FixAccess can use their new length.
    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (a_changed.GetId() == DB_ID_PHYSICALHEIGHTADJUST) {
            FixAccess();
        }
        CDbRuleBased::ReactToChange(a_changed);
    }
};
DB_CLASS(PAGESIZELIMIT,
         {.limitsName = "multifeedlength",
          .isLimitedBySheet = true,
          .accessRules = {s_flatbed, s_notMeasured},
          .triggers = {DB_ID_AUTOCOLORCONTENT, DB_ID_CAMERAENABLE, DB_ID_CROPPINGMODE,
                       DB_ID_FRAMEHEIGHT, DB_ID_FRAMEYOFFSET, DB_ID_IMAGESKEWANGLE,
                       DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEDOCUMENT, DB_ID_SUPPORTEDSIZES,
                       DB_ID_TOGGLEPATCH, DB_ID_WINDOWSIZE}})

// ---- The sound for multifeeds

// The path of the sound file. Users can select any file, which is then copied to the user's folder.
// The default sound is copied there, too.
class CMULTIFEEDSOUND final : public CDbRuleBased<CDbString> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        const std::string name = fs::path(GetDefaultString()).filename();
        const fs::path target = DbUserFolderPath(s_sounds) / name;
        if (!IsSoundFile(target)) {
            // The installed sound may be missing.
            std::ignore = CopySound(DbInstalledFolderPath(s_sounds) / name, target);
        }
        std::ignore = SetDefaultString(target.c_str()); // errors are logged
        FixDefaultReset();
    }

    std::string NormalizeValue(const std::string& a_text) const override
    {
        std::string path = a_text;
        std::ranges::replace(path, '\\', '/');
        const bool isBare = path.find('/') == path.npos;
        const fs::path source = isBare ? DbUserFolderPath(s_sounds) / path : fs::path(path);
        const fs::path target = DbUserFolderPath(s_sounds) / source.filename();
        return IsSoundFile(source) && CopySound(source, target) ? target.string() : "";
    }

    using CDbRuleBased::Validate;
    EDBSTS Validate(EDBID_WINDOW, const char* a_text) override
    {
        return IsSoundFile(a_text) ? DB_STS_SUCCESS : DB_STS_BADVALUE;
    }

    // When a profile is loaded, the path of the sound is stored without a check, so it is checked
    // here.
    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (&a_changed == this && !IsInSoundsFolder(GetCurrentStringNoCallback())) {
            std::ignore = SetCurrentString(NormalizeValue(GetCurrentStringNoCallback()).c_str());
        }
        CDbRuleBased::ReactToChange(a_changed);
    }

private:
    // Returns true if a_path is empty, or if it is a sound in the same folder as the default sound.
    bool IsInSoundsFolder(const fs::path& a_path) const
    {
        return a_path.empty() ||
               (a_path.parent_path() == fs::path(GetDefaultString()).parent_path() &&
                IsSoundFile(a_path));
    }

    static constexpr const char* s_sounds = "sounds";

    static bool IsSoundFile(const fs::path& a_path)
    {
        std::error_code error; // set if the file can't be read
        return fs::file_size(a_path, error) > 0 && !error;
    }

    // Copies a sound. Returns true if a_target contains it now. Both paths may refer to the same
    // file.
    static bool CopySound(const fs::path& a_source, const fs::path& a_target)
    {
        std::error_code error; // set if a file is missing; equivalent then returns false
        if (a_source == a_target || fs::equivalent(a_source, a_target, error)) {
            return true;
        }
        return OsCopyFileAtomically(a_source, a_target) == OS_STS_SUCCESS;
    }
};
DB_CLASS(MULTIFEEDSOUND,
         {.accessRules = {s_flatbed, Unless(Is(DB_ID_MULTIFEEDSOUNDENABLED_ENUM_TRUE)),
                          s_isSensorOn, s_notMeasured},
          .triggers = {DB_ID_MULTIFEEDSOUND}})
