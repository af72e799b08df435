/*
 * Checks that files, clozes and loose braces of a field survive the way through markers, with
 * prepareField alone or with the Markdown reader between it and readMarkers.
 */
import { expect, test } from "vitest";
import { readMarkdown } from "#client/editor/clipboard/markdown/markdown.ts";
import { prepareField, readMarkers } from "./field_text.ts";

test("a picture that a field holds whole is a file like others, unless nobody can read it", () => {
  const whole = "data:image/gif;base64,R0lGODlhAQABAAAAACw=";
  const { html, media } = prepareField(`<img src="${whole}"><img src="data:image/gif;base64,?"><img src=a.gif>`);
  expect(media.map(({ name }) => name)).toEqual([whole, "a.gif"]);
  expect(html).toContain('<img src="data:image/gif;base64,?">');
});

test("films and sounds come along, also those that a page would play", () => {
  const film = '<video controls src="a b.mp4"></video>';
  const { html, media } = prepareField(
    `${film}<audio>\n<source type="x" src='c.mp3'></audio>[sound:d.mp3]<video>e</video>`,
  );
  // Films count as sounds, too. The last player names no file and adds none.
  expect(media.map(({ kind, name }) => `${kind} ${name}`)).toEqual(["sound a b.mp4", "sound c.mp3", "sound d.mp3"]);
  expect(html).not.toContain("src");
});

test("players without an end take no time", () => {
  // No closing tag ever comes, so no player matches and no file is listed.
  expect(prepareField(`<video src='`.repeat(3000)).media).toEqual([]);
});

test("signs of programs that read like a gap or a tag stay in the words", () => {
  // A hidden sign after "#" and between the braces keeps the reader from seeing a tag or a gap;
  // readMarkers drops it.
  const read = readMarkdown(prepareField("Map[#[[1]] + {{x}} &, list]").html, { isFormatted: true });
  const inBrackets = { i: "m", text: "1", refersTo: "1" };
  expect(readMarkers(read, () => "")).toEqual(["Map[#", inBrackets, " + {{x}} &, list]"]);
});
