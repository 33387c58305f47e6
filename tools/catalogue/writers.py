"""Functions that return the content of the files that the build generates from the catalogue."""

from model import ACCESS, BINS, LANGUAGES, Capability, Catalogue, Setting
from models import Model, Said

# The kinds of settings: the C++ class of their objects, its number, and the type of their values.
KINDS = {
    "range": ("CDbRange", 1, "LONG"),
    "enum": ("CDbEnum", 2, "LONG"),
    "string": ("CDbString", 3, "STRING"),
}

# The receivers of a value: the firmware of the feeder (ADF) or the flatbed, and the imaging
# component.
DEVICEDATA = {
    "NONE": 0,
    "FWADF": 0x1,
    "FWFLATBED": 0x2,
    "FWADFFLATBED": 0x4,
    "MIREL": 0x8,
    "FWADFFLATBEDMIREL": 0x40,
}


def header(catalogue: Catalogue) -> str:
    """Returns db_def.h.

    C++ compiles it, and the compiler of the resources reads it line by line.
    """
    ids = {each.name: each.id for each in sorted(catalogue.capabilities, key=lambda each: each.id)}
    containers = {kind.upper(): number for kind, (_, number, _) in KINDS.items()}
    access = {word.upper(): number for word, number in ACCESS.items()}
    groups = {name.upper(): bit for name, bit in catalogue.groups.items()}
    enums = [
        _enum("EDBID", "DB_ID", {"UNDEFINED": 0, **ids, "LAST": max(ids.values()) + 1}),
        _enum("EDBBIN", "DB_BIN", {name: number for number, name in enumerate([*BINS, "LAST"])}),
        _enum("EDBACCESS", "DB_ACCESS", access),
        _enum("EDBCONTAINERTYPE", "DB_CONTAINERTYPE", containers),
        _enum("EDBDATATYPE", "DB_DATATYPE", {"LONG": 1, "STRING": 2}),
        _enum("EDBDEVICEDATA", "DB_DEVICEDATA", DEVICEDATA, "#x"),
        _enum("EDBGROUP", "DB_GROUP", groups, "#x"),
    ]
    for each in catalogue.capabilities:
        if each.values:
            numbers = {value.constant: value.number for value in each.values}
            enums.append(_enum(f"EDBID_{each.name}", f"DB_ID_{each.name}_ENUM", numbers))
    comment = "// The capability database's numbers. Made from data/ by the build.\n"
    return "\n".join([comment, "#pragma once\n", *enums])


def _enum(name: str, prefix: str, numbers: dict[str, int], form: str = "d") -> str:
    rows = [f"    {prefix}_{each} = {number:{form}},\n" for each, number in numbers.items()]
    return f"enum {name} : int {{\n" + "".join(rows) + "};\n"


def registry(catalogue: Catalogue) -> str:
    """Returns db_registry.inc: a row for each setting, in the order in which they are created."""
    comment = "// Each capability's scope, base class and name. Made from data/ by the build.\n"
    rows = [
        f"DB_CAPABILITY({each.scope.upper()}, {KINDS[each.kind][0]}, {each.name})\n"
        for each in catalogue.capabilities
    ]
    return comment + "".join(rows)


def sent(catalogue: Catalogue) -> str:
    """Returns db_sent.inc: the ids of the settings whose values are sent to the device."""
    comment = "// What the device is told. Made from data/ by the build.\n"
    return comment + "".join(f"DB_ID_{each.name},\n" for each in catalogue.capabilities if each.sent)


def units(catalogue: Catalogue) -> str:
    """Returns db_units.inc: the units of numbers, for the documentation."""
    comment = "// What numbers count. Made from data/ by the build.\n"
    rows = [f'{{DB_ID_{each.name}, "{each.unit}"}},\n' for each in catalogue.capabilities if each.unit]
    return comment + "".join(rows)


def lookup(catalogue: Catalogue) -> str:
    """Returns lookup.dbc: the keywords and numbers of the settings and their values."""
    return _element("lookup_dbc", [_lookup_item(each) for each in catalogue.capabilities])


def _lookup_item(capability: Capability) -> str:
    name = f"DB_ID_{capability.name}"
    group = f"DB_GROUP_{capability.group.upper()}"
    lines = [
        f"<db><id>{name}</id></db>",
        f"<lx><id>{capability.element}</id></lx>",
        f"<tw><grp>{group}</grp><lx>{capability.driver}</lx></tw>",
    ]
    if capability.values:
        values = [
            f"<db>{name}_ENUM_{value.constant}</db><lx>{value.word}</lx>"
            for value in capability.values
        ]
        lines.append(_element("en", values))
    return _element("item", lines)


def database(catalogue: Catalogue) -> str:
    """Returns database.dbc: the built-in profile, with the initial states of the settings."""
    profile = [f"<{name}><![CDATA[{text}]]></{name}>" for name, text in catalogue.profile.items()]
    records = [
        _database_record(each)
        for each in catalogue.capabilities
        if any(ACCESS[setting.access] for setting in each.settings)
    ]
    return _element("db", [_element("header", profile), *records])


def _database_record(capability: Capability) -> str:
    datatype = KINDS[capability.kind][2]
    device = "FWADFFLATBEDMIREL" if capability.sent else "NONE"
    bins = [_database_bin(capability, setting) for setting in capability.settings]
    return _element(
        capability.kind,
        bins,
        id=f"DB_ID_{capability.name}",
        type=f"DB_DATATYPE_{datatype}",
        device=f"DB_DEVICEDATA_{device}",
    )


def _database_bin(capability: Capability, setting: Setting) -> str:
    fields = [("access", f"DB_ACCESS_{setting.access.upper()}")]
    if capability.kind == "enum":
        constants = {
            value.number: f"DB_ID_{capability.name}_ENUM_{value.constant}"
            for value in capability.values
        }
        if setting.offered:
            fields.append(("default", constants[setting.default]))
        fields += [("defaultenum", constants[number]) for number in setting.offered]
        fields += [("chosenenum", constants[number]) for number in setting.chosen]
    elif capability.kind == "range":
        fields += [(name, getattr(setting, name)) for name in ("default", "min", "max", "step")]
    else:
        fields += [("maxstringsize", setting.length), ("default", _text(setting.default))]
    lines = [f"<{name}>{text}</{name}>" for name, text in fields]
    return _element("bin", lines, id=f"DB_BIN_{setting.bin}")


def labels(english: dict[str, str], translations: dict[str, dict[str, str]]) -> str:
    """Returns labels.dbc, with a column for each language.

    Labels without a translation are English.
    """
    last = max((LANGUAGES.index(language) for language in translations), default=0)
    columns = [(language, translations.get(language, {})) for language in LANGUAGES[: last + 1]]
    items = []
    for name, text in sorted(english.items()):
        texts = [_label(language, column.get(name, text)) for language, column in columns]
        items.append(_element("item", [f"<label>{name}</label>", *texts]))
    return _element("labels", items)


def _label(language: str, text: str) -> str:
    escaped = text.replace("\r", "@r").replace("\t", "@t").replace("\n", "@n")
    return f"<{language}>{_text(escaped)}</{language}>"


def dbconfig(models: list[Model]) -> str:
    """Returns dbconfig.xml: what each model supports, in the format of a device's inquiry."""
    return _element("dbconfig", [_element(model.name, [_inquiry(model, model.said)]) for model in models])


def inquiries(model: Model) -> dict[str, str]:
    """Returns the inquiry of each simulated device of the model, by the device's name."""
    end = "_flatbed"
    said = model.reported.items()
    feeder = {key: value for key, value in said if not key.endswith(end)}
    flatbed = {key.removesuffix(end): value for key, value in said if key.endswith(end)}
    return {
        device.get("model", model.name): _inquiry(model, feeder)
        if device["devicetype"] == "adf"
        else _element("reportinquiry", _report(flatbed))
        for device in model.devices
    }


def _inquiry(model: Model, said: Said) -> str:
    sorting = [_element(feature, _report(each)) for feature, each in model.sorting.items()]
    return _element("reportinquiry", _report(said) + sorting)


def _report(said: Said) -> list[str]:
    lines = []
    for key, value in said.items():
        name = f"<id>{key}</id>"
        if isinstance(value, list):
            lines.append(_element("enum", [name, *(f"<value>{each}</value>" for each in value)]))
        elif isinstance(value, dict):
            bounds = [f"<range{bound}>{number}</range{bound}>" for bound, number in value.items()]
            lines.append(_element("range", [name, *bounds]))
        elif isinstance(value, str):
            lines.append(_element("string", [name, f"<value>{_text(value)}</value>"]))
    flags = [f"<id>{key}</id>" for key, value in said.items() if value is True]
    return lines + ([_element("supported", flags)] if flags else [])


def deviceconfig(model: Model) -> str:
    """Returns the list of the devices that the device libraries of the model support."""
    devices = [
        _element("device", _device(model.name, device, wire))
        for device in model.devices
        for wire in ["usb", *device.get("network", [])]
    ]
    return _element("devdevicelist", [_element("devicelist", devices)])


def _device(model: str, device: dict, wire: str) -> list[str]:
    model = device.get("model", model)
    identity = [
        f"<{key}>{value:#06x}</{key}>" if isinstance(value, int) else f"<{key}>{value}</{key}>"
        for key, value in device["usb"].items()
    ]
    return [
        f"<group>{device['group']}</group>",
        f"<devicetype>{device['devicetype']}</devicetype>",
        f"<model>{model}</model>",
        f"<devicefriendlyname>{_text(device['devicefriendlyname'])}</devicefriendlyname>",
        f"<folder>{model}</folder>",
        # Processes use this name when they notify each other about the scanner.
        f"<devicefilename>{model}</devicefilename>",
        # The scanner service searches for the device, and lists it for its clients.
        "<vuscannerservice>true</vuscannerservice>",
        "<usenewpnplist>true</usenewpnplist>",
        _element(wire, identity),
    ]


def _text(text: str) -> str:
    return f"<![CDATA[{text}]]>" if set("<>&") & set(text) else text


def _element(name: str, lines: list[str], **attributes: str) -> str:
    start = " ".join([name, *(f"{key}='{value}'" for key, value in attributes.items())])
    return "\n".join([f"<{start}>", *lines, f"</{name}>"])
