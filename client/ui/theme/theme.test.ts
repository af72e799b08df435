/*
 * Reads the style sheet as text and checks the contrast of the text and ground roles that may
 * meet, once for the light and once for the dark block. A new role is covered only when it is
 * added to the lists here.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";

const css = readFileSync(new URL("./theme.css", import.meta.url), "utf8");

const texts = [
  "content-primary",
  "content-secondary",
  "content-tertiary",
  "content-accent",
  "success",
  "warning",
  "danger",
];
const grounds = [
  "background-primary",
  "background-secondary",
  "background-tertiary",
  "background-accent",
  "background-elevated",
];
const pairs = [
  ...texts.flatMap((text) => grounds.map((ground) => [text, ground])),
  ...["success", "warning", "danger"].map((role) => [role, `${role}-soft`]),
  ...["yellow", "green", "blue", "red"].map((color) => ["content-primary", `mark-${color}`]),
  ["content-on-accent", "content-accent"],
  ["content-on-accent", "danger"],
  // The letters of avatars.
  ...["blue", "green", "orange", "purple", "red"].map((hue) => ["content-on-accent", `hue-${hue}`]),
  ["tooltip-content", "tooltip"],
];

test.each([".light", ".dark"])("texts can be read on every ground that they may stand on: %s", (selector) => {
  const colors = colorsOf(selector);
  // 4.5 is the least contrast that WCAG AA asks of normal text. A role that the block lacks makes
  // contrast throw, so it cannot pass unnoticed.
  const weak = pairs.filter(([text, ground]) => contrast(colors[text], colors[ground]) < 4.5);
  expect(weak).toEqual([]);
});

function colorsOf(selector: string): Record<string, string> {
  // The block ends at the first closing brace, so nothing may be nested before the colours. Only
  // values written as six-digit colours are picked up.
  const block = css.slice(css.indexOf(`${selector} {`)).split("}")[0];
  return Object.fromEntries([...block.matchAll(/--([\w-]+): (#\w{6});/g)].map(([, name, color]) => [name, color]));
}

function contrast(a: string, b: string): number {
  const [darker, lighter] = [luminance(a), luminance(b)].sort((x, y) => x - y);
  return (lighter + 0.05) / (darker + 0.05);
}

function luminance(color: string): number {
  const [red, green, blue] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(color.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
