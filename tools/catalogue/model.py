"""What the catalogue's records look like once they are read."""

from dataclasses import dataclass, field

# The labels' languages, in the order of their columns; the first is that of the catalogue.
LANGUAGES = (
    "en_usa ar_arb ch_chn ch_twn cs_cze de_deu el_grc es_esp fr_fra hu_hun "
    "it_ita jp_jpn ko_kor nl_nld pl_pol pt_bra ro_rom ru_rus tr_tur"
).split()

# The access that a capability has before any rule has run, by its number.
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

# The bins of the capability database, by number; the search bin holds names only.
BINS = ["SEARCH", "MACHINE", "BITONAL_FRONT", "BITONAL_REAR", "COLOR_FRONT", "COLOR_REAR"]


class Mistake(Exception):
    """What is wrong with the catalogue, one line for each mistake."""


@dataclass(frozen=True)
class Value:
    """One value of an enumeration."""

    number: int
    word: str
    label: str
    constant: str  # how its constant's name ends


@dataclass(frozen=True)
class Setting:
    """What a capability starts with in one bin."""

    bin: str
    access: str
    default: int | str
    offered: tuple[int, ...] = ()  # enumerations: the numbers to choose from
    chosen: tuple[int, ...] = ()  # those of a set that it begins with; none: all of them
    min: int = 0
    max: int = 0
    step: int = 0
    length: int = 0  # texts: the most characters


@dataclass(frozen=True)
class Capability:
    """One capability, with everything that the product knows of it."""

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
    unit: str = ""  # what a range counts, if its label doesn't say so
    after: str = ""  # the capability that it follows in the registry, if its id doesn't say so


@dataclass
class Catalogue:
    groups: dict[str, int] = field(default_factory=dict)
    profile: dict[str, str] = field(default_factory=dict)  # the built-in profile's header
    capabilities: list[Capability] = field(default_factory=list)  # in the registry's order
    labels: dict[str, str] = field(default_factory=dict)  # by name
