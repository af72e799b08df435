import { expect, test } from "vitest";
import { placesIn } from "./import_markdown.ts";

test("a heading is the line of a page that stands below the same one", () => {
  const lines = [
    { id: "work", text: "Work" },
    { id: "notes of work", text: "Notes", above: "Work" },
    { id: "home", text: "Home" },
    { id: "fly", text: "#idea fly", above: "Home" },
    { id: "notes of home", text: "Notes", above: "Home" },
    { id: "ideas in a list", text: "Ideas", above: "Notes" },
  ];
  const body = "# Wednesday\n\n## Home\n\n#idea fly ^fly\n\n### Notes\n\n- a\n\n## Ideas";
  const places = placesIn({ body, documentId: "day", title: "Wednesday", lines }, new Set(["^fly"]), new Map());
  expect([...places.values()]).toEqual(["day", "home", "fly", "notes of home", expect.stringMatching(/^\w{17}$/)]);
});
