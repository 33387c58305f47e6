"""Checks each record of the catalogue, and the catalogue as a whole. See check()."""

import re
from collections import Counter

from model import ACCESS, Capability, Catalogue, Mistake, Setting

NUMBERS = range(-(2**31), 2**31)  # the compiled resources store numbers in 32 bits
MOST_OFFERED = 128  # values in a list of the compiled resources
LONGEST_TEXT = 1023  # in bytes
LONGEST_LABEL = 8191  # in bytes
LONGEST_LABEL_NAME = 255  # in characters
CONSTANT = re.compile(r"[A-Z0-9_]+\Z")


def check(catalogue: Catalogue) -> dict[str, str]:
    """Returns all labels by name, including those of settings and their values.

    Raises a Mistake with all errors that it finds in the catalogue.
    """
    mistakes = [
        f"groups.toml: {name} can't be {bit!r}, a group is one bit"
        for name, bit in catalogue.groups.items()
        if not isinstance(bit, int) or bit.bit_count() != 1
    ]
    names = Counter()
    owners = {}  # which setting has an id, or a keyword in profiles and commands
    labels = dict(catalogue.labels)
    for each in catalogue.capabilities:
        names[each.name] += 1
        found = _of_capability(each, catalogue.groups)
        if names[each.name] > 1:
            found.append("a second record of this name")
        for key, value in {"id": each.id, "driver": each.driver}.items():
            owner = owners.setdefault((key, value), each)
            if value and owner is not each:
                found.append(f"{key} {value} is that of {owner.name}")
        for name, text in _labels_of(each).items():
            if labels.setdefault(name, text) != text:
                found.append(f'label {name} has two texts, "{labels[name]}" and "{text}"')
        mistakes += [f"{each.name}: {what}" for what in found]
    for name, text in labels.items():
        mistakes += [f"{name}: {what}" for what in _of_label(name, text)]
    if mistakes:
        raise Mistake("\n".join(mistakes))
    return labels


def _labels_of(capability: Capability) -> dict[str, str]:
    """Returns a setting's labels by name. A setting without an element has no labels."""
    if not capability.element:
        return {}
    values = {f"enum_{capability.element}_{value.word}": value.label for value in capability.values}
    return {capability.element: capability.label} | values


def _of_capability(capability: Capability, groups: dict[str, int]) -> list[str]:
    # The compiler of the resources (dbc) recognizes constants by their capital letters.
    constants = [capability.name, *(value.constant for value in capability.values)]
    found = [f'"{name}" can\'t be a constant' for name in constants if not CONSTANT.match(name)]
    if capability.group not in groups:
        found.append(f'unknown group "{capability.group}"')
    words = [capability.element, capability.driver, *(value.word for value in capability.values)]
    found += [f'"{word}" can\'t be a word' for word in words if set(word) & set("<>&\'\" ")]
    # Two values may have the same keyword, but not the same constant.
    counts = Counter(value.constant for value in capability.values)
    found += [f"two values with the constant {name}" for name, count in counts.items() if count > 1]
    # Several values may have the number 0. These keywords are understood, but can't be chosen.
    counts = Counter(value.number for value in capability.values if value.number)
    found += [f"two values with the number {each}" for each, count in counts.items() if count > 1]
    for setting in capability.settings:
        found += [f"{what} ({setting.bin})" for what in _of_setting(setting, capability.kind)]
    return found


def _of_setting(setting: Setting, kind: str) -> list[str]:
    found = []
    if setting.access not in ACCESS:
        found.append(f'unknown access "{setting.access}"')
    if kind == "enum":
        if setting.offered and setting.default not in setting.offered:
            found.append("the default isn't offered")
        if not set(setting.chosen) <= set(setting.offered):
            found.append("what is chosen isn't offered")
        if len(set(setting.offered)) != len(setting.offered):
            found.append("a value is offered twice")
        if len(setting.offered) > MOST_OFFERED:
            found.append(f"{len(setting.offered)} values are offered, {MOST_OFFERED} are the most")
    elif kind == "range":
        limits = (setting.min, setting.max)
        found += [f"{number} is too large" for number in limits if number not in NUMBERS]
        if not setting.min <= setting.default <= setting.max:
            found.append(f"the default {setting.default} isn't from {setting.min} to {setting.max}")
        elif setting.step < 1 or (setting.default - setting.min) % setting.step:
            found.append(f"the default {setting.default} isn't on a step of {setting.step}")
    elif not 1 <= setting.length <= LONGEST_TEXT + 1:
        found.append(f"the length has to be from 1 to {LONGEST_TEXT + 1}")
    elif len(setting.default) > setting.length or len(setting.default.encode()) > LONGEST_TEXT:
        found.append(f"the default is longer than {min(setting.length, LONGEST_TEXT)}")
    return found


def _of_label(name: str, text: str) -> list[str]:
    found = of_text(text)
    if not text:
        found.append("a label without text")
    if len(name) > LONGEST_LABEL_NAME:
        found.append(f"the label's name is longer than {LONGEST_LABEL_NAME}")
    return found


def of_text(text: str) -> list[str]:
    """Returns the reasons why the compiled resources can't store a label's text."""
    found = []
    if len(text.encode()) > LONGEST_LABEL:
        found.append(f"the label is longer than {LONGEST_LABEL}")
    if "@" in text or "]]>" in text:
        found.append('a label can\'t hold "@" or "]]>"')
    return found
