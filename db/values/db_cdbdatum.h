// CDbDatum: one setting of the scanner, for one camera or for the whole machine: its value, what
// may be done with it, and whom it tells.

#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <optional>
#include <string>
#include <vector>

#include "db/model/db_cdblookup.h"
#include "db/model/db_lock.h"
#include "os/base/os_object.h"

class CDatabase;
class CDbDatum;

// Onto whom a setting is a window. Whoever is called doesn't hold the database's lock, and a value
// is stored, whatever he makes of it.
class DbDevice {
public:
    virtual void Exchange(CDbDatum& a_datum) = 0;

protected:
    ~DbDevice() = default;
};

// For whom settings are remembered: for a task that sets all of several or none, and for people who
// may leave the settings window without wanting what they did there.
enum class DbMemory : size_t { TASK, WINDOW, LAST };
template <class T>
class DbRemembered {
public:
    T& operator[](DbMemory a_for) { return m_values[static_cast<size_t>(a_for)]; }
    void SetAll(const T& a_value) { m_values.fill(a_value); }

private:
    std::array<T, static_cast<size_t>(DbMemory::LAST)> m_values = {};
};

// The texts of a CDbString.
struct DbTexts {
    std::string current;
    std::string defaults;
    DbRemembered<std::string> restore;
    std::string previous;
    std::string profile;
    size_t maxLength = ms_longest + 1; // in characters

    static constexpr size_t ms_longest = 1023; // in bytes: profiles and replies hold no longer ones
};

// In characters. A text that isn't UTF-8, as some programs send it, has as many as it has bytes.
int DbLengthOf(const std::string& a_text);

// The groups whose values a profile keeps.
inline constexpr unsigned g_dbProfileGroups = 0x7021FFFF;

// Who reacts to each capability, by id and camera, and who of them also looks at whether it can be
// set: most go by what it is set to.
struct DbReacting {
    std::vector<CDbDatum*> all;
    std::vector<CDbDatum*> toAccess;
};
using DbReactions = std::array<std::array<DbReacting, DB_BIN_LAST>, DB_ID_LAST>;

// Rules and the database use it directly, with the lock held. Everybody else asks CDatabase, or
// stores values with the operations here that take the lock themselves.
//
// Windows 1 to 10 have plain datums of their own for what can differ there. These hold a value
// only; lists, limits and rules are those of their twin in the base window.
class CDbDatum {
public:
    CDbDatum(EDBID_WINDOW a_window, CDbDatum& a_twin);
    virtual ~CDbDatum() = default;
    CDbDatum(const CDbDatum&) = delete;
    CDbDatum& operator=(const CDbDatum&) = delete;
    void Identify(EDBID a_id, EDBBIN a_bin, const char* a_name);
    void SetLookup(DbLookup2* a_lookup) { m_lookup = a_lookup; }

    EDBID_WINDOW GetWindow() const { return m_window; }
    EDBID GetId() const { return m_id; }
    EDBBIN GetBin() const { return m_bin; }
    const char* GetName() const { return m_name; } // PAPERSOURCE
    EDBDATATYPE GetDataType() const;
    EDBCONTAINERTYPE GetContainerType() const { return m_twin->m_container; }
    EDBDEVICEDATA GetDeviceData() const { return m_twin->m_deviceData; }
    DbLookup2* GetLookup() const { return m_lookup; }
    CDbDatum& Twin() const { return *m_twin; }

    // The table of all datums. A capability that windows don't have of their own is found in each
    // of them. Quick never gives null, but a datum without access for what isn't there.
    static CDbDatum* DbDatumFind(int a_window, int a_id, int a_bin);
    static CDbDatum& DbDatumFindQuick(int a_window, int a_id, int a_bin);
    // What the model supports, in the base window: by id, then by bin.
    static CDbDatum* DbDatumFindFirst();
    static CDbDatum* DbDatumFindNext(const CDbDatum* a_datum);

    // Without one of its own, a window's datum has its twin's access.
    EDBACCESS GetAccess() const { return m_access == 0 ? m_twin->m_access : m_access; }
    EDBACCESS SetAccess(EDBACCESS a_access) // gives the one before
    {
        return a_access == m_access || m_id == DB_ID_UNDEFINED ? m_access : ChangeAccess(a_access);
    }
    bool IsSupported() const { return GetAccess() != DB_ACCESS_UNDEFINED; }
    bool IsModifiable() const;

    // Numbers. The current one may have to come from the device, which a callback asks.
    int GetCurrentLong();
    int GetCurrentLongNoCallback() const { return m_current; }
    int GetDefaultLong() const { return m_twin->m_default; }
    int GetPreviousLong() const { return m_previous; }
    int GetProfilesLong() const { return m_profile; }
    void SetDefaultLong(int a_value) { m_default = a_value; }
    void SetProfilesLong(int a_value) { m_profile = a_value; }
    // Stores, marks the change and tells the device; nothing is checked, and no rule runs. An
    // unchanged value is stored only by Force, and for commands.
    void Put(int a_value);
    void ForceCurrentLong(int a_value);
    void CopyCurrentLong(int a_value);     // tells nobody
    void FixDefaultResetLong(int a_value); // tells only the device

    // Texts; null, or a bad argument, where there is a number.
    const char* GetCurrentString();
    const char* GetCurrentStringNoCallback() const { return Text(&DbTexts::current); }
    const char* GetDefaultString() const { return Text(&DbTexts::defaults); }
    const char* GetPreviousString() const { return Text(&DbTexts::previous); }
    const char* GetProfilesString() const { return Text(&DbTexts::profile); }
    EDBSTS SetCurrentString(const char* a_text);
    EDBSTS ForceCurrentString(const char* a_text);
    EDBSTS SetDefaultString(const char* a_text);
    void CopyCurrentString(const char* a_text);
    size_t GetSizetMaxString() const { return m_texts == nullptr ? 0 : m_texts->maxLength; }
    void SetSizetMaxString(size_t a_characters);

    void UpdateProfile(); // which now has the current value

    // Everything that a caller can set: lists and limits, too.
    virtual void Remember(DbMemory a_for);
    virtual void Restore(DbMemory a_for);

    void RegisterCallback(EDBCALLBACK a_kind, DbDevice* a_device); // null: nobody any more
    void Load(); // asks the device for what the capability can be

    // What each capability does in its own way; db/capability has the rules.
    virtual void FixDefault() { FixDefaultBin(); } // what the connected model supports
    virtual void FixAccess() {}                    // what can be set beside the other values
    virtual void React(const CDbDatum&) {}         // to a change, be it of another or of itself
    virtual void Reset();                          // to the default
    virtual void FixDefaultReset() {}              // the same, while defaults are worked out
    virtual bool Compare(int, int) const { return false; }       // whether they differ as settings
    virtual void Copy(int a_value) { CopyCurrentLong(a_value); } // from another camera
    virtual EDBSTS Validate(EDBID_WINDOW, int) { return DB_STS_BADCONTAINER; }
    virtual void MakeXml(int, EDBDEVICEDATA) {} // writes it into the set-up document

    // The capabilities whose changes it reacts to; DB_ID_UNDEFINED means all of them.
    virtual std::vector<EDBID> Triggers() const { return {}; }
    // Whether it does so when that is another camera's.
    virtual bool HearsOfCamera(EDBID, EDBBIN) const { return true; }
    // Whether it wants to know when others open or shut.
    bool LooksAtAccess() const { return m_looksAtAccess; }

    // The change that capabilities react to right now, on this thread; else null.
    static CDbDatum* GetModified();
    bool WasModified() const { return GetModified() == this; }

    // What one thread does, such as a command, is no other thread's state. What the scanner does is
    // everybody's.
    static void SetDbState(EDBSTATE a_state);
    static void ClearDbState(EDBSTATE a_state);
    static bool TestDbState(EDBSTATE a_state)
    {
        return ((g_dbLock.Thread().states | ms_scanner.load(std::memory_order_relaxed)) >> a_state &
                1) != 0;
    }

protected:
    explicit CDbDatum(EDBCONTAINERTYPE a_container) : m_container(a_container) {}

    // A camera that the model doesn't have takes its capabilities with it.
    void FixDefaultBin();
    // Whether the device that a document is for wants this value.
    bool IsSentTo(EDBDEVICEDATA a_mask) const;
    // Writes a rule's own text into that document, by default as the capability's element.
    void MakeXmlText(const char* a_text, EDBDEVICEDATA a_mask, const char* a_element = nullptr);
    void Mark(unsigned a_kinds, bool a_isOn = true);
    void Init(EDBACCESS a_access, EDBDEVICEDATA a_deviceData, int a_value);

    DbTexts* m_texts = nullptr;  // of a CDbString
    bool m_looksAtAccess = true; // FixAccess may go by whether others can be set

private:
    static inline std::atomic<unsigned> ms_scanner = 0; // the scanner's states, bits

    EDBACCESS ChangeAccess(EDBACCESS a_access);
    void Call(EDBCALLBACK a_kind) OS_REQUIRES(g_dbLock);
    void MarkDifferences();
    void MarkWindows() const;
    bool DiffersFrom(const CDbDatum* a_other) const;
    EDBSTS CheckText(const char* a_text, const char* a_name) const;
    const char* Text(std::string DbTexts::*a_which) const;

    // What rules ask of each other comes first, in one line of the cache.
    EDBID m_id = {};
    EDBBIN m_bin = {};
    EDBACCESS m_access = {};
    int m_current = 0;
    int m_previous = 0;
    EDBID_WINDOW m_window = {};
    CDbDatum* m_twin = this;

    DbLookup2* m_lookup = nullptr;
    int m_default = 0;
    int m_profile = 0;
    EDBCONTAINERTYPE m_container;
    EDBDEVICEDATA m_deviceData = {};
    const char* m_name = "";
    DbRemembered<int> m_restore;
    DbRemembered<EDBACCESS> m_restoreAccess;
    std::array<DbDevice*, DB_CALLBACK_LAST> m_callbacks = {};
};

// Somebody does that while it lives; whoever did so before goes on.
class CDbDoing {
public:
    explicit CDbDoing(EDBSTATE a_state) : m_state(a_state), m_wasSet(CDbDatum::TestDbState(a_state))
    {
        CDbDatum::SetDbState(m_state);
    }
    ~CDbDoing()
    {
        if (!m_wasSet) {
            CDbDatum::ClearDbState(m_state);
        }
    }
    CDbDoing(const CDbDoing&) = delete;
    CDbDoing& operator=(const CDbDoing&) = delete;

private:
    const EDBSTATE m_state;
    const bool m_wasSet;
};

// A change on its way through the capabilities: whoever they set meanwhile starts no other one.
class CDbPass {
public:
    // a_asksOthers: whoever looks at something that only followed is to hear of it, too.
    explicit CDbPass(CDbDatum& a_changed, bool a_asksOthers = false);
    ~CDbPass();
    CDbPass(const CDbPass&) = delete;
    CDbPass& operator=(const CDbPass&) = delete;

    void Hears(const CDbDatum& a_datum) // of all that has followed so far
    {
        if (m_asking) {
            m_asking->reset(PlaceOf(a_datum));
            m_last = 0;
        }
    }
    void Follows(const CDbDatum& a_datum, bool a_isOnlyAccess = false);
    void AskOthers();

    CDbDatum& changed;

private:
    static constexpr size_t ms_bins = DB_BIN_LAST;
    using Places = std::bitset<DB_ID_LAST * ms_bins>; // by capability and camera
    static size_t PlaceOf(const CDbDatum& a_datum)
    {
        return a_datum.GetId() * ms_bins + a_datum.GetBin();
    }

    std::optional<Places> m_asking; // only if others are to hear of it
    bool m_hasAsking = false;       // mostly there are none
    size_t m_last = 0;              // the place of what followed, while nobody has heard of it
    CDbPass* const m_before;
};

inline CDbDatum* CDbDatum::GetModified()
{
    const CDbPass* const pass = g_dbLock.Thread().pass;
    return pass == nullptr ? nullptr : &pass->changed;
}
