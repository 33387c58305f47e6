"""Makes the capability database's headers and sources from the catalogue: catalogue DATA OUT"""

import sys
from pathlib import Path

import writers
from checks import check
from model import Mistake
from reader import read


def main(data: Path, out: Path) -> None:
    catalogue = read(data)
    texts = check(catalogue)
    out.mkdir(parents=True, exist_ok=True)
    _write(out / "db_def.h", writers.header(catalogue))
    _write(out / "db_registry.inc", writers.registry(catalogue))
    _write(out / "lookup.dbc", writers.lookup(catalogue))
    _write(out / "database.dbc", writers.database(catalogue))
    _write(out / "labels.dbc", writers.labels(texts))


def _write(path: Path, text: str) -> None:
    """A file that stays as it is keeps its time, so that nothing is built again for it."""
    if not path.exists() or path.read_text(encoding="utf-8") != text:
        path.write_text(text, encoding="utf-8")


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    try:
        main(Path(sys.argv[1]), Path(sys.argv[2]))
    except Mistake as mistake:
        sys.exit(f"The catalogue has mistakes:\n{mistake}")
