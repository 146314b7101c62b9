"""Stands in for the Remote Script's files, so that set-up has something to install and compare.

The virtual Live reports these files as the ones it runs. A real Live can't run them.
"""

from .release import RELEASE


def create_instance(c_instance):
    raise RuntimeError(f"Vantoro {RELEASE}: this folder only stands in for the Remote Script")
