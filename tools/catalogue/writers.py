"""The files that the build makes from the catalogue."""

from xml.sax.saxutils import quoteattr

from model import ACCESS, BINS, LANGUAGES, LAST_ID, Capability, Catalogue, Setting

KINDS = {"range": 1, "enum": 2, "string": 3}  # the numbers of the containers
DATATYPES = {"range": "LONG", "enum": "LONG", "string": "STRING"}
DEVICEDATA = {"FWADF": 0x1, "FWFLATBED": 0x2, "FWADFFLATBED": 0x4, "MIREL": 0x8, "FWADFFLATBEDMIREL": 0x40}


def header(catalogue: Catalogue) -> str:
    """db_def.h, which C++ compiles and the database compiler reads line by line."""
    ids = {each.name: each.id for each in sorted(catalogue.capabilities, key=lambda each: each.id)}
    enums = [
        _enum("EDBID", "DB_ID_", {"UNDEFINED": 0, **ids, "LAST": LAST_ID}),
        _enum("EDBBIN", "DB_BIN_", {name: number for number, name in enumerate([*BINS, "LAST"])}),
        _enum("EDBACCESS", "DB_ACCESS_", {word.upper(): number for word, number in ACCESS.items()}),
        _enum("EDBCONTAINERTYPE", "DB_CONTAINERTYPE_", {kind.upper(): number for kind, number in KINDS.items()}),
        _enum("EDBDATATYPE", "DB_DATATYPE_", {"LONG": 1, "STRING": 2}),
        _enum("EDBDEVICEDATA", "DB_DEVICEDATA_", {"NONE": 0, **DEVICEDATA}, hexadecimal=True),
        _enum("EDBGROUP", "DB_GROUP_", _upper(catalogue.groups), hexadecimal=True),
    ]
    enums += [
        _enum(f"EDBID_{each.name}", f"DB_ID_{each.name}_ENUM_", {value.constant: value.number for value in each.values})
        for each in catalogue.capabilities
        if each.values
    ]
    return "// The capability database's numbers. Made from data/ by the build.\n\n#pragma once\n\n" + "\n".join(enums)


def registry(catalogue: Catalogue) -> str:
    """db_registry.inc, one row for each capability in the order in which their objects are made."""
    bases = {"range": "CDbRange", "enum": "CDbEnum", "string": "CDbString"}
    rows = [f"DB_CAPABILITY({each.scope.upper()}, {bases[each.kind]}, {each.name})\n" for each in catalogue.capabilities]
    return "// Every capability: its scope, its base class, its name. Made from data/ by the build.\n" + "".join(rows)


def lookup(catalogue: Catalogue) -> str:
    """lookup.dbc: the words and numbers of the capabilities and their values."""
    return _document("lookup_dbc", [_lookup_item(each) for each in catalogue.capabilities])


def _lookup_item(capability: Capability) -> str:
    name = f"DB_ID_{capability.name}"
    values = [f"<db>{name}_ENUM_{value.constant}</db><lx>{value.word}</lx>" for value in capability.values]
    lines = [
        f"<db><id>{name}</id></db>",
        f"<lx><id>{capability.element}</id></lx>",
        f"<tw><grp>DB_GROUP_{capability.group.upper()}</grp><lx>{capability.driver}</lx></tw>",
        *(["<en>", *values, "</en>"] if values else []),
    ]
    return "<item>\n" + "\n".join(lines) + "\n</item>"


def database(catalogue: Catalogue) -> str:
    """database.dbc: the built-in profile, with what every capability starts with."""
    profile = [f"<{name}><![CDATA[{text}]]></{name}>" for name, text in catalogue.profile.items()]
    records = [_database_record(each) for each in catalogue.capabilities if each.settings]
    return _document("db", ["<header>\n" + "\n".join(profile) + "\n</header>", *records])


def _database_record(capability: Capability) -> str:
    device = "FWADFFLATBEDMIREL" if capability.sent else "NONE"
    attributes = {
        "id": f"DB_ID_{capability.name}",
        "type": f"DB_DATATYPE_{DATATYPES[capability.kind]}",
        "device": f"DB_DEVICEDATA_{device}",
    }
    start = " ".join([capability.kind, *(f"{name}={quoteattr(text)}" for name, text in attributes.items())])
    bins = [_database_bin(capability, setting) for setting in capability.settings]
    return f"<{start}>\n" + "\n".join(bins) + f"\n</{capability.kind}>"


def _database_bin(capability: Capability, setting: Setting) -> str:
    fields = [("access", f"DB_ACCESS_{setting.access.upper()}")]
    if capability.kind == "enum":
        constants = {value.number: f"DB_ID_{capability.name}_ENUM_{value.constant}" for value in capability.values}
        if setting.offered:
            fields.append(("default", constants[setting.default]))
        fields += [("defaultenum", constants[number]) for number in setting.offered]
    elif capability.kind == "range":
        fields += [(name, getattr(setting, name)) for name in ("default", "min", "max", "step")]
    else:
        fields += [("maxstringsize", setting.length), ("default", _text(setting.default))]
    lines = [f"<{name}>{text}</{name}>" for name, text in fields]
    return f'<bin id="DB_BIN_{setting.bin}">\n' + "\n".join(lines) + "\n</bin>"


def labels(texts: dict[str, dict[str, str]]) -> str:
    """labels.dbc: the columns up to the last language that any text has; a gap shows the English."""
    used = max((LANGUAGES.index(language) for text in texts.values() for language in text), default=0)
    items = [
        f"<item>\n<label>{name}</label>\n"
        + "".join(
            f"<{language}>{_text(_escape(text.get(language, text[LANGUAGES[0]])))}</{language}>\n"
            for language in LANGUAGES[: used + 1]
        )
        + "</item>"
        for name, text in sorted(texts.items())
    ]
    return _document("labels", items)


def _escape(text: str) -> str:
    return text.replace("\r", "@r").replace("\t", "@t").replace("\n", "@n")


def _text(text: str) -> str:
    return f"<![CDATA[{text}]]>" if set("<>&") & set(text) else text


def _document(root: str, parts: list[str]) -> str:
    return "\n".join([f"<{root}>", *parts, f"</{root}>", ""])


def _enum(name: str, prefix: str, numbers: dict[str, int], hexadecimal: bool = False) -> str:
    rows = [f"    {prefix}{each} = {f'{number:#x}' if hexadecimal else number},\n" for each, number in numbers.items()]
    return f"enum {name} : int {{\n" + "".join(rows) + "};\n"


def _upper(numbers: dict[str, int]) -> dict[str, int]:
    return {name.upper(): number for name, number in numbers.items()}
