"""Creates the template for translators, and reads their translations (PO files of gettext)."""

import gettext
import json
import re
import subprocess
from collections import defaultdict
from dataclasses import dataclass, field
from fnmatch import fnmatchcase
from io import BytesIO
from pathlib import Path

from checks import of_text
from model import LANGUAGES, Mistake
from reader import load

NUMBER = "{number}"  # stands for the number in texts that are otherwise the same
MARKUP = set("<>&")

# How a complete translation can end, by the end of the English text. The first match applies.
ENDS = {
    "...": ("...", "…"),
    ".": (".", "。"),
    "?": ("?", "？", "؟", ";"),  # the last is the Greek question mark
    ":": (":", "："),
}


@dataclass(frozen=True)
class Message:
    """A text that is translated once, for all labels that contain it."""

    text: str
    context: str = ""  # the label's name, if other labels have the same text with another meaning


@dataclass(frozen=True)
class Notes:
    """The content of notes.toml."""

    same: list[str] = field(default_factory=list)
    apart: list[str] = field(default_factory=list)
    notes: dict[str, str] = field(default_factory=dict)


class Translations:
    """The translations of the labels, and the template for translators."""

    def __init__(self, folder: Path, labels: dict[str, str]) -> None:
        notes = folder / "notes.toml"
        self._notes = Notes(**load(notes)) if notes.exists() else Notes()
        self._folder = folder
        self._labels = labels
        self._messages = self._find_messages()
        known = labels.keys() | {message.text for message in self._messages.values()}
        if gone := {*self._notes.apart, *self._notes.notes} - known:
            raise Mistake(f'notes.toml: no label or text "{min(gone)}"')

    def _find_messages(self) -> dict[str, Message]:
        """Returns the messages by label name.

        Texts that are the same in all languages are left out.
        """
        families = defaultdict(set)
        for text in self._labels.values():
            families[_numberless(text)].add(text)
        found = {}
        for name, text in self._labels.items():
            family = _numberless(text)
            text = family if len(families[family]) > 1 else text
            if not any(fnmatchcase(text, pattern) for pattern in self._notes.same):
                found[name] = Message(text, name if name in self._notes.apart else "")
        return found

    def template(self) -> str:
        """Returns the content of labels.pot: all texts to translate, with notes for translators."""
        settings = defaultdict(dict)  # labels of the settings that have a message as a value
        for name, message in self._messages.items():
            known = settings[message]  # also adds messages that are no value of a setting
            setting = name.removeprefix("enum_").partition("_")[0]
            if setting != name and setting in self._labels:
                known[self._labels[setting]] = None
        header = 'msgid ""\nmsgstr "Content-Type: text/plain; charset=UTF-8\\n"\n'
        return "\n".join([header, *(self._entry(*each) for each in settings.items())])

    def _entry(self, message: Message, settings: dict[str, None]) -> str:
        lines = []
        if note := self._notes.notes.get(message.text):
            lines.append(f"#. {note}")
        if settings:
            lines.append(f"#. A value of: {' / '.join([*settings][:3])}")
        if fields(message.text):
            lines.append("#, " + ("c-format" if "%" in message.text else "python-brace-format"))
        if message.context:
            lines.append(f"msgctxt {quoted(message.context)}")
        return "\n".join([*lines, f"msgid {quoted(message.text)}", 'msgstr ""\n'])

    def read(self) -> dict[str, dict[str, str]]:
        """Returns the translated labels by language and name.

        A label may be missing in a language.
        """
        languages = {}
        mistakes = []
        for path in sorted(self._folder.glob("*.po")):
            try:
                if path.stem not in LANGUAGES[1:]:
                    raise Mistake(f"unknown language {path.stem}")
                languages[path.stem] = self._language(_compile(path))
            except Mistake as mistake:
                mistakes.append(f"{path.name}: {mistake}")
        if mistakes:
            raise Mistake("\n".join(mistakes))
        return languages

    def _language(self, catalog: gettext.NullTranslations) -> dict[str, str]:
        texts = {message: _find(catalog, message) for message in set(self._messages.values())}
        mistakes = []
        for message, text in texts.items():
            mistakes += [f'"{text}" {what}' for what in mistakes_of(text, message.text)]
        if mistakes:
            raise Mistake("\n".join(sorted(mistakes)))
        return {
            name: texts[message].replace(NUMBER, "".join(re.findall(r"\d", self._labels[name])))
            for name, message in self._messages.items()
            if texts[message]
        }


class _Gap(gettext.NullTranslations):
    """Returns empty texts for messages that a language lacks."""

    def gettext(self, message: str) -> str:
        return ""

    def pgettext(self, context: str, message: str) -> str:
        return ""


def _compile(path: Path) -> gettext.NullTranslations:
    try:
        made = subprocess.run(["msgfmt", "-c", "-o", "-", path], capture_output=True, check=False)
    except OSError as error:
        raise Mistake(f"msgfmt, which is part of gettext: {error.strerror}") from None
    if made.returncode:
        raise Mistake(made.stderr.decode(errors="replace").strip())
    catalog = gettext.GNUTranslations(BytesIO(made.stdout))
    catalog.add_fallback(_Gap())
    return catalog


def _find(catalog: gettext.NullTranslations, message: Message) -> str:
    if message.context:
        return catalog.pgettext(message.context, message.text)
    return catalog.gettext(message.text)


def mistakes_of(text: str, english: str) -> list[str]:
    """Returns the mistakes in a translation that can be found without knowing its language."""
    if not text:
        return []
    found = of_text(text)
    if fields(text) != fields(english):
        found.append(f'has other fields than "{english}"')
    if MARKUP & set(text) - set(english):
        found.append(f'has markup that "{english}" hasn\'t')
    if _blanks(text) != _blanks(english):
        found.append(f'has other blanks at its ends than "{english}"')
    ends = next((ends for end, ends in ENDS.items() if english.endswith(end)), "")
    if not text.endswith(ends):
        found.append(f'doesn\'t end as "{english}" does: is it cut?')
    return found


def fields(text: str) -> list[str]:
    """Returns the placeholders in a text: %s and %d in their order, then {0} and {1}."""
    return re.findall(r"%[\d.]*([a-z])", text) + sorted(re.findall(r"\{\w+\}", text))


def _blanks(text: str) -> list[str]:
    return re.findall(r"\A\s+|\s+\Z", text)


def _numberless(text: str) -> str:
    one = re.fullmatch(r"(\D*)\d+(\D*)", text)
    return one.expand(rf"\1{NUMBER}\2") if one and not fields(text) else text


def quoted(text: str) -> str:
    return json.dumps(text, ensure_ascii=False)
