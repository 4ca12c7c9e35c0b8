"""For mail_news_bench.cpp: starts INN and Postfix in the box of the tests, and then that program beside them."""
import subprocess
import sys
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[1] / "tests/peers"))
from peers import PeerTest, main
from servers import start_inn, start_postfix


class Peers(PeerTest):
    def test_measure(self):
        start_inn(self)
        start_postfix(self)
        subprocess.run([Path(sys.argv[1], "bin/mail_news_bench"), "-peers-are-up"], check=True)


main("innd", "master", "smtp-source")
