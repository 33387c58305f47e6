"""Reads the scanner models: what they support, and their devices. See data/README.md."""

import re
from dataclasses import dataclass
from pathlib import Path

from model import Capability, Mistake
from reader import load

# The type of a key's value, by the table in modelkeys.toml that lists the key.
KINDS = {"lists": list, "ranges": dict, "flags": bool, "texts": str}

# What a model can do with the values of a setting that modelkeys.toml has no list for.
ACTIONS = ("constrain", "remove", "support")

# The ways to sort sheets. The library stores a model's values for each of them as one string.
SORTING = ("sortbarcode", "sortmultifeed", "sortpatch", "sortsize")

# The keys of a model whose values are tables, with the type of the value.
TABLES = {each: dict for each in [*ACTIONS, *SORTING, "flatbed"]} | {"device": list}

# The keys of a device. Each has the type of its value, or a list of the allowed values. The keys
# "model" and "network" are optional.
DEVICE = {
    "devicefriendlyname": str,
    "model": str,
    "group": ["models", "flatbed"],
    "devicetype": ["adf", "flatbedaccessory", "flatbedintegrated"],
    "usb": dict,
    "network": list,
}

# The network connections that a device can have in addition to USB.
NETWORK = ("ether", "wifi", "staticip")

MOST_PLACES = 400  # values of a model
LONGEST_KEY = 63  # in characters, including the device and the keyword

# The values of a model by their keys: lists of keywords, ranges, flags and strings.
Said = dict[str, list | dict | bool | str]


@dataclass(frozen=True)
class Model:
    name: str
    said: Said  # what all scanners of the model support
    reported: Said  # the same, and what only the simulated scanner supports
    sorting: dict[str, Said]
    devices: list[dict]


class Keys:
    """The keys that a model can have, and their allowed values."""

    def __init__(self, tables: dict, capabilities: list[Capability]) -> None:
        enums = [each for each in capabilities if each.kind == "enum"]
        words = {each.name: [value.word for value in each.values] for each in enums}
        self.needed = tables["needed"]
        self.each_device = tables["each_device"]
        self.kinds = {key: KINDS[kind] for kind in KINDS for key in tables[kind]}
        self.words = {each.driver: words[each.name] for each in enums}
        self.allowed = {}
        for key, allowed in tables["lists"].items():
            if isinstance(allowed, str) and allowed not in words:
                raise Mistake(f'modelkeys.toml: {key}: no capability "{allowed}" has values')
            self.allowed[key] = words[allowed] if isinstance(allowed, str) else allowed

    def check(self, said: Said) -> list[str]:
        found = []
        for key, value in said.items():
            if key not in self.kinds:
                found.append(f"unknown key {key}")
            elif not value or not isinstance(value, self.kinds[key]):
                found.append(f"{key} can't be {value!r}")
            elif isinstance(value, list):
                found += _of_list(key, value, self.allowed[key])
            elif isinstance(value, dict):
                found += _of_range(key, value)
        return found


def read_models(folder: Path, capabilities: list[Capability]) -> list[Model]:
    """Returns what all models share, followed by each model.

    Raises a Mistake that lists all errors.
    """
    keys = Keys(load(folder / "modelkeys.toml"), capabilities)
    common = folder / "models/common.toml"
    paths = sorted({*common.parent.glob("*.toml")} - {common})
    models, mistakes = [], []
    for path in [common, *paths]:
        content = load(path)
        simulated = folder / "simulated" / path.name
        parts = load(simulated) if simulated.exists() else {}
        found = _check(content, keys) + _check(parts, keys)
        own = [key for key in parts if key in (*SORTING, "device")]
        found += [f"simulated: {key} is for the model itself" for key in own]
        if path != common:
            found += [f"{key} is missing" for key in keys.needed if key not in content]
        if not re.fullmatch("[A-Za-z][A-Za-z0-9_-]{0,30}", path.stem):
            found.append("a model can't have this name")
        if not found:
            models.append(_model(path.stem, content, parts))
            stored = _stored(models[0].said) + _stored(models[-1].reported)
            found += [f"{key} is too long" for key in stored if len(key) > LONGEST_KEY]
            if len(stored) > MOST_PLACES:
                found.append(f"{len(stored)} values, {MOST_PLACES} are the most")
        mistakes += [f"{path.name}: {what}" for what in found]
    lonely = {each.name for each in folder.glob("simulated/*.toml")} - {each.name for each in paths}
    mistakes += [f"simulated/{name}: there is no such model" for name in sorted(lonely)]
    if mistakes:
        raise Mistake("\n".join(mistakes))
    return models


def _check(content: dict, keys: Keys) -> list[str]:
    for table, kind in TABLES.items():
        if not isinstance(content.get(table, kind()), kind):
            return [f"{table} can't be {content[table]!r}"]
    found = keys.check(_own(content))
    for table in ["flatbed", *SORTING]:
        found += [f"{table}: {what}" for what in keys.check(content.get(table, {}))]
    whole = [key for key in content.get("flatbed", {}) if key not in keys.each_device]
    found += [f"flatbed: {key} is for the whole scanner" for key in whole]
    for action in ACTIONS:
        for word, values in content.get(action, {}).items():
            found += [f"{action}: {what}" for what in _of_list(word, values, keys.words.get(word))]
    for device in content.get("device", []):
        found += [f"device: {what}" for what in _of_device(device)]
    return found


def _of_list(key: str, values: list[str], allowed: list[str] | None) -> list[str]:
    if allowed is None:
        return [f"unknown key {key}"]
    if not isinstance(values, list):
        return [f"{key} can't be {values!r}"]
    return [f'{key} has no value "{value}"' for value in values if value not in allowed]


def _of_range(key: str, bounds: dict[str, int]) -> list[str]:
    numbers = all(isinstance(each, int) for each in bounds.values())
    if numbers and bounds.keys() <= {"min", "max"} and bounds.get("min", 0) <= bounds.get("max", 0):
        return []
    return [f"{key} can't be {bounds}"]


def _of_device(device: dict) -> list[str]:
    found = [f"{key} is missing" for key in DEVICE.keys() - device.keys() - {"model", "network"}]
    for key, value in device.items():
        allowed = DEVICE.get(key, [])
        if value not in allowed if isinstance(allowed, list) else not isinstance(value, allowed):
            found.append(f"{key} can't be {value!r}")
        elif key == "network":
            found += _of_list(key, value, NETWORK)
    return found


def _model(name: str, content: dict, parts: dict) -> Model:
    sorting = {feature: content[feature] for feature in SORTING if feature in content}
    said = _said(content)
    reported = dict(said)
    for key, value in _said(parts).items():
        reported[key] = said.get(key, []) + value if isinstance(value, list) else value
    return Model(name, said, reported, sorting, content.get("device", []))


def _said(content: dict) -> Said:
    """Returns the values by the keys under which the library looks them up."""
    said = _own(content)
    said |= {f"{key}_flatbed": value for key, value in content.get("flatbed", {}).items()}
    for action in ACTIONS:
        for word, values in content.get(action, {}).items():
            said |= {f"app_{word}_action": [action], f"app_{word}": values}
    return said


def _own(content: dict) -> Said:
    return {key: value for key, value in content.items() if key not in TABLES}


def _stored(said: Said) -> list[str]:
    """Returns the longest keys that the library can make of the values.

    Lists have a key for each keyword, ranges have a key for each limit.
    """
    return [
        f"{key}_adf_enum_{each}" if isinstance(value, list) else key
        for key, value in said.items()
        for each in (value if isinstance(value, list | dict) else [key])
    ]
