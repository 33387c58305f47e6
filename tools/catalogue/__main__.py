"""Generates headers and the sources of the resources from the catalogue: catalogue DATA OUT"""

import sys
from pathlib import Path

import writers
from checks import check
from model import Mistake
from models import read_models
from reader import read
from translations import Translations


def main(data: Path, out: Path) -> None:
    catalogue = read(data)
    labels = check(catalogue)
    translations = Translations(data / "languages", labels)
    models = read_models(data, catalogue.capabilities)
    files = {
        "db_def.h": writers.header(catalogue),
        "db_registry.inc": writers.registry(catalogue),
        "db_sent.inc": writers.sent(catalogue),
        "db_units.inc": writers.units(catalogue),
        "lookup.dbc": writers.lookup(catalogue),
        "database.dbc": writers.database(catalogue),
        "labels.dbc": writers.labels(labels, translations.read()),
        "labels.pot": translations.template(),
        "dbconfig.xml": writers.dbconfig(models),
    }
    for model in models[1:]:  # the first one contains what all models share
        files[f"deviceconfig_{model.name}.xml"] = writers.deviceconfig(model)
        for name, report in writers.inquiries(model).items():
            files[f"inquiry_{name}.xml"] = report
    out.mkdir(parents=True, exist_ok=True)
    for name, text in files.items():
        _write(out / name, text)
    for old in (*out.glob("deviceconfig_*.xml"), *out.glob("inquiry_*.xml")):
        if old.name not in files:
            old.unlink()  # its model was deleted


def _write(path: Path, text: str) -> None:
    """Writes the file only if its content changes, so that the build doesn't repeat steps."""
    if not path.exists() or path.read_text(encoding="utf-8") != text:
        path.write_text(text, encoding="utf-8")


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    try:
        main(Path(sys.argv[1]), Path(sys.argv[2]))
    except Mistake as mistake:
        sys.exit(f"The catalogue has mistakes:\n{mistake}")
