"""Reads the files of the catalogue. data/README.md describes their records."""

import re
import tomllib
from pathlib import Path

from model import Capability, Catalogue, Mistake, Setting, Value

# The keys that a record can have, and the types of their values. The SHARED keys can also be at the
# top of a file, where they apply to all its records.
SHARED = {"group": str, "scope": str, "sent": bool}
SETTING = {
    "access": str,
    "default": int | str,
    "offered": list,
    "chosen": list,
    "min": int,
    "max": int,
    "step": int,
    "length": int,
}
RECORD = SHARED | SETTING | {
    "id": int,
    "element": str,
    "driver": str,
    "label": str,
    "values": str | list,
    "only": list,
    "unit": str,
    "after": str,
    "cameras": str,
    "bitonal": dict,
    "color": dict,
}

# The keys that only one kind of setting can have, with this kind.
KINDS = {
    "values": "enum",
    "only": "enum",
    "offered": "enum",
    "chosen": "enum",
    "min": "range",
    "max": "range",
    "step": "range",
    "unit": "range",
    "length": "string",
}

# The image types for which a record can have different values. Each has the bin of its front
# camera, whose values apply to both sides.
CAMERAS = {"bitonal": "BITONAL_FRONT", "color": "COLOR_FRONT"}


def read(folder: Path) -> Catalogue:
    """Returns the complete catalogue.

    Raises a Mistake that lists all records that can't be read.
    """
    lists = load(folder / "values.toml")
    catalogue = Catalogue(load(folder / "groups.toml"), load(folder / "profile.toml"))
    mistakes = []
    for path in sorted((folder / "capabilities").glob("*.toml")):
        content = load(path)
        shared = {key: value for key, value in content.items() if not isinstance(value, dict)}
        for name, record in content.items():
            if name in shared:
                continue
            try:
                _check_keys(shared, SHARED)
                _check_keys(record, RECORD)
                catalogue.capabilities.append(_capability(name, shared | record, lists))
            except Mistake as mistake:
                mistakes.append(f"{path.name}: {name}: {mistake}")
    for path in sorted((folder / "labels").glob("*.toml")):
        for name, text in load(path).items():
            try:
                if name in catalogue.labels:
                    raise Mistake("a second label of this name")
                catalogue.labels[name] = _text(text)
            except Mistake as mistake:
                mistakes.append(f"{path.name}: {name}: {mistake}")
    if mistakes:
        raise Mistake("\n".join(mistakes))
    catalogue.capabilities = _registry_order(catalogue.capabilities)
    return catalogue


def load(path: Path) -> dict:
    try:
        return tomllib.loads(path.read_text(encoding="utf-8"))
    except (OSError, ValueError) as error:
        raise Mistake(f"{path}: {error}") from None


def _check_keys(record: dict, types: dict) -> None:
    for key, value in record.items():
        if key not in types:
            raise Mistake(f"unknown key {key}")
        # In Python, a bool is also an int.
        is_flag = isinstance(value, bool)
        if not isinstance(value, types[key]) or (is_flag and types[key] is not bool):
            raise Mistake(f"{key} can't be {value!r}")
    for camera in CAMERAS.keys() & record.keys():
        _check_keys(record[camera], SETTING)


def _capability(name: str, record: dict, lists: dict) -> Capability:
    if record.get("id", 0) < 1:
        raise Mistake("the id has to be a number from 1 on")
    kind = _kind(record)
    element = record.get("element", name.lower())
    scope = record.get("scope", "machine")
    if scope not in ("machine", "camera", "window"):
        raise Mistake(f'unknown scope "{scope}"')
    values = _values(record.get("values", []), lists, record.get("only", []))
    return Capability(
        name=name,
        id=record["id"],
        kind=kind,
        scope=scope,
        element=element,
        driver=record.get("driver", element),
        group=record.get("group", ""),
        sent=record.get("sent", True),
        label=record.get("label", ""),
        values=values,
        settings=_settings(record, kind, values),
        unit=record.get("unit", ""),
        after=record.get("after", ""),
    )


def _kind(record: dict) -> str:
    everything = record | record.get("bitonal", {}) | record.get("color", {})
    kinds = {KINDS[key] for key in everything.keys() & KINDS.keys()}
    if len(kinds) != 1:
        raise Mistake("a record has either values, a min and max, or a length")
    return kinds.pop()


def _values(rows: list | str, lists: dict, only: list[str]) -> tuple[Value, ...]:
    values = []
    for row in rows if isinstance(rows, list) else [rows]:
        parts = [type(part) for part in row] if isinstance(row, list) else []
        if isinstance(row, str):
            if row not in lists:
                raise Mistake(f'values.toml has no list "{row}"')
            values += _values(lists[row], {}, [])
        elif parts[:2] == [int, str] and parts[2:] and parts[3:] in ([], [str]):
            values.append(_value(*row))
        else:
            raise Mistake(f"a value is [number, word, label], not {row}")
    if unknown := set(only) - {value.word for value in values}:
        raise Mistake(f'no value "{min(unknown)}"')
    return tuple(value for value in values if not only or value.word in only)


def _value(number: int, word: str, label: str, constant: str = "") -> Value:
    return Value(number, word, _text(label), constant or re.sub(r"\W", "_", word.upper()))


def _settings(record: dict, kind: str, values: tuple[Value, ...]) -> tuple[Setting, ...]:
    if record.get("scope", "machine") == "machine":
        if {"cameras", *CAMERAS} & record.keys():
            raise Mistake("the scanner as a whole has no cameras to tell apart")
        return (_setting("MACHINE", record, kind, values),)
    cameras = [record["cameras"]] if "cameras" in record else list(CAMERAS)
    if unknown := {*cameras} - {*CAMERAS}:
        raise Mistake(f'no cameras "{unknown.pop()}"')
    return tuple(
        _setting(CAMERAS[camera], record | record.get(camera, {}), kind, values)
        for camera in cameras
    )


def _setting(bin: str, place: dict, kind: str, values: tuple[Value, ...]) -> Setting:
    access = place.get("access", "readwrite")
    if kind == "string":
        return Setting(bin, access, str(place.get("default", "")), length=place["length"])
    if kind == "range":
        if not {"default", "min", "max"} <= place.keys() or isinstance(place["default"], str):
            raise Mistake("a range has numbers as its default, min and max")
        step = place.get("step", 1)
        limits = {"min": place["min"], "max": place["max"], "step": step}
        return Setting(bin, access, place["default"], **limits)
    # If two values have the same keyword, it stands for the first of them.
    numbers = {value.word: value.number for value in reversed(values)}
    named = {*place.get("offered", []), *place.get("chosen", []), place.get("default", "")}
    if unknown := named - {*numbers, ""}:
        raise Mistake(f'no value "{unknown.pop()}"')
    offered = tuple(value.number for value in values)
    if "offered" in place:
        offered = tuple(numbers[word] for word in place["offered"])
    chosen = tuple(numbers[word] for word in place.get("chosen", []))
    default = numbers[place["default"]] if "default" in place else next(iter(offered), 0)
    return Setting(bin, access, default, offered, chosen)


def _text(text: str) -> str:
    if not isinstance(text, str):
        raise Mistake(f"a text can't be {text!r}")
    return text


def _registry_order(capabilities: list[Capability]) -> list[Capability]:
    """Sorts the settings by scope, then by id.

    A setting with the key "after" follows directly after the one that it names.
    """
    scopes = ["machine", "camera", "window"]
    ordered = sorted(capabilities, key=lambda each: (scopes.index(each.scope), each.id))
    for moved in [each for each in ordered if each.after]:
        names = [each.name for each in ordered if each is not moved]
        if moved.after not in names:
            raise Mistake(f'{moved.name}: there is no "{moved.after}" for it to follow')
        ordered.remove(moved)
        ordered.insert(names.index(moved.after) + 1, moved)
    return ordered
