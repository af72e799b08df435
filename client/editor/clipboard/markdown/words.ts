/*
 * Hands each match of the caller's sign to `read` and puts its result in place, but jumps over
 * code and formulas: in "`[^1]` [^1]" only the second is replaced. One expression finds both the
 * sign and the openings, and the rules decide where a stretch ends.
 */
import { code, formula } from "./pairs.ts";
import { Findings, Reading, type Rule } from "./reading.ts";

const rules = new Map<string, Rule[]>([
  ["`", [code]],
  ["$", [formula("$$", "$$", true), formula("$", "$", false)]],
  ["\\", [formula("\\[", "\\]", true), formula("\\(", "\\)", false)]],
]);

/** Like `replaceAll`, but passes over code and formulas, whose signs say nothing. These end in their row. */
export function replaceInWords(text: string, sign: string, read: (found: RegExpExecArray) => string): string {
  // It has no groups of its own, so the groups in `sign` count from 1 for `read`.
  const signs = new RegExp(`(?<!\\\\)[\`$]|\\\\[([]|${sign}`, "gi");
  let output = "";
  let done = 0;
  // The end of -1 makes the first opening read its row; later ones in that row share the reading.
  let row = { from: 0, end: -1, reading: readingOf("") };
  for (let found = signs.exec(text); found; found = signs.exec(text)) {
    const known = rules.get(found[0][0]);
    if (!known) {
      output += text.slice(done, found.index) + read(found);
      done = signs.lastIndex;
      continue;
    }
    if (found.index > row.end) {
      const from = text.lastIndexOf("\n", found.index) + 1;
      const end = text.indexOf("\n", from);
      row = { from, end: end < 0 ? text.length : end, reading: readingOf(text.slice(from, end < 0 ? undefined : end)) };
    }
    for (const rule of known) {
      const solid = rule(row.reading, found.index - row.from, {});
      if (!solid) continue;
      // `done` stays behind, so the skipped stretch is copied unchanged with the next piece. If no
      // rule fits, the search goes on just behind the opening.
      signs.lastIndex = row.from + solid.end;
      break;
    }
  }
  return output + text.slice(done);
}

const readingOf = (row: string) => new Reading(row, new Map(), {}, new Findings());
