// An export that nothing uses only looks alive. Whoever imports a name uses it: tests, measurements and the gallery too.
import path from "node:path";
import { IMPORT, importedFile } from "./code_files.mjs";
import { keptExports } from "./kept_exports.mjs";
import { root } from "./prepare.mjs";

/** It names them all. */
const LIST = path.join(root, "scripts", "kept_exports.mjs");
const LATER_IMPORT = /\b(?:import|URL)\(\s*"([#.][^"?]+)/g;
const DECLARED = /^export (?:async |abstract )*(\w+)\*? (?:([\w$]+)|[{[]([^}\]]+)[}\]])/gm;
const LISTED = /^export (?:type )?\{([^}]+)\}/gm;

/** Answers what is wrong, one line each. */
export function findUnusedExports(texts) {
  const unused = new Set(listUnusedExports(texts).map(({ file, name }) => `${file}: ${name}`));
  return [
    ...[...unused]
      .filter((each) => !keptExports.has(each))
      .map((each) => `${each}: nothing outside uses it. Remove it, or its "export".`),
    ...[...keptExports]
      .filter((each) => !unused.has(each))
      .map((each) => `scripts/kept_exports.mjs: "${each}" is in use now, or gone. Take it from the list.`),
  ];
}

function listUnusedExports(texts) {
  const usesOf = findUses(texts);
  const unused = [];
  for (const [file, text] of texts) {
    const { names, wholeIn, isLoadedLater } = usesOf.get(file);
    for (const { name, isType } of exportsOf(text)) {
      if (names.has(name)) continue;
      const word = new RegExp(`\\b${name}\\b`);
      const standsIn = (other) => other !== file && other !== LIST && word.test(texts.get(other));
      // A type may give its name to what an exported function takes.
      if (isType && text.split(word, 3).length > 2) continue;
      // Who loads a module on first use may hand it on, so its names stand anywhere.
      if (wholeIn.some(standsIn) || (isLoadedLater && [...texts.keys()].some(standsIn))) continue;
      unused.push({ file: path.relative(root, file), name });
    }
  }
  return unused;
}

/** For each file the names that others take from it, and the files that take it whole. */
function findUses(texts) {
  const usesOf = new Map(
    [...texts.keys()].map((file) => [file, { names: new Set(), wholeIn: [], isLoadedLater: false }]),
  );
  const passedOn = [];
  for (const [file, text] of texts) {
    const usesOfImported = (from) => usesOf.get(importedFile(file, from));
    for (const [statement, names, from] of text.matchAll(IMPORT)) {
      const uses = usesOfImported(from);
      if (!uses) continue;
      if (statement.startsWith("export *")) passedOn.push([usesOf.get(file), uses]);
      else if (names.includes("*")) uses.wholeIn.push(file);
      else for (const [name] of names.matchAll(/[\w$]+/g)) uses.names.add(name);
    }
    for (const [, from] of text.matchAll(LATER_IMPORT)) {
      const uses = usesOfImported(from);
      if (!uses) continue;
      uses.wholeIn.push(file);
      uses.isLoadedLater = true;
    }
  }
  for (const [{ names, wholeIn, isLoadedLater }, behind] of passedOn) {
    for (const name of names) behind.names.add(name);
    behind.wholeIn.push(...wholeIn);
    behind.isLoadedLater ||= isLoadedLater;
  }
  return usesOf;
}

function* exportsOf(text) {
  for (const [, kind, name, several] of text.matchAll(DECLARED)) {
    if (kind === "default") continue;
    if (name) yield { name, isType: kind === "type" || kind === "interface" };
    else yield* lastNames(several);
  }
  for (const [, several] of text.matchAll(LISTED)) yield* lastNames(several);
}

/** "a, b as c" exports "a" and "c". */
function* lastNames(several) {
  for (const [, name] of several.matchAll(/([\w$]+)\s*(?:,|$)/g)) yield { name };
}
