"""The records of the catalogue, as the reader returns them."""

from dataclasses import dataclass, field

# The languages of the labels, in the order of their columns. The first is the language of the
# catalogue.
LANGUAGES = (
    "en_usa ar_arb ch_chn ch_twn cs_cze de_deu el_grc es_esp fr_fra hu_hun "
    "it_ita jp_jpn ko_kor nl_nld pl_pol pt_bra ro_rom ru_rus tr_tur"
).split()

# The numbers for the access that a setting has before any rule has run.
ACCESS = {
    "undefined": 0,
    "disabled": 1,
    "hidden": 2,
    "readonly": 3,
    "readwrite": 4,
    "readwritedisabled": 5,
    "readwritehidden": 6,
    "readonlyhidden": 7,
    "enabled": 8,
}

# The bins of the database: the machine and the cameras, each at the index that is its number.
# SEARCH is only used to search for settings.
BINS = ["SEARCH", "MACHINE", "BITONAL_FRONT", "BITONAL_REAR", "COLOR_FRONT", "COLOR_REAR"]


class Mistake(Exception):
    """Raised if the catalogue has mistakes. The message has a line for each of them."""


@dataclass(frozen=True)
class Value:
    """One value of an enumeration."""

    number: int
    word: str
    label: str
    constant: str  # last part of the name of its C++ constant


@dataclass(frozen=True)
class Setting:
    """The initial state of a setting for the machine or for one camera."""

    bin: str
    access: str
    default: int | str
    offered: tuple[int, ...] = ()  # enumerations: numbers of the allowed values
    chosen: tuple[int, ...] = ()  # multiple choice: the initial values; empty: all offered
    min: int = 0
    max: int = 0
    step: int = 0
    length: int = 0  # strings: maximum length in characters


@dataclass(frozen=True)
class Capability:
    """A setting of the scanner, with everything that the library stores about it."""

    name: str
    id: int
    kind: str  # enum, range or string
    scope: str  # machine, camera or window
    element: str
    driver: str
    group: str
    sent: bool
    label: str
    values: tuple[Value, ...]
    settings: tuple[Setting, ...]
    unit: str = ""  # ranges: unit of the value, if the label doesn't name it
    after: str = ""  # name of the setting before this one in the registry; empty: ordered by id


@dataclass
class Catalogue:
    groups: dict[str, int] = field(default_factory=dict)
    profile: dict[str, str] = field(default_factory=dict)  # header of the built-in profile
    capabilities: list[Capability] = field(default_factory=list)  # in the order of the registry
    labels: dict[str, str] = field(default_factory=dict)  # by name
