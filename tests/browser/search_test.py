"""Searching articles by their words."""
from groups_test import GroupPages
from harness import eventually, main


class Search(GroupPages):
    settings = "fts_enabled true\nfts_page_size 3"

    def test_articles_are_found_paged_narrowed_and_deleted(self):
        ann = self.user("ann")
        self.create(ann, "Workshop")
        for subject in ["Timber for the shelves", "¿Dónde está la sierra?", "Über die Größe der Bretter", "Friday's order"]:
            self.enter(ann, "Workshop")
            self.post(ann, subject, "The oak has come.")
        ann.go("Groups")
        ann.follow("Search articles")
        ann.fill({"search_string": "oak"})
        eventually(lambda: ann.follow("Search") or "of 4" in ann.text(), "The articles were not indexed")
        ann.shot("found")
        ann.follow("Next")
        ann.see("4 to 4 of 4")

        ann.click("More options")
        ann.fill({"search_string": "dónde über oak", "Where": "In the subject", "Between two dates": True})
        ann.shot("options")
        ann.follow("Search")
        ann.see("1 to 2 of 2")
        ann.click("Select: Über die Größe der Bretter")
        ann.follow("Delete", confirm=True)
        ann.see("1 to 1 of 1")
        ann.see("¿Dónde está la sierra?")
        ann.follow("Workshop · Ann")
        ann.see("The oak has come.")


if __name__ == "__main__":
    main()
