// Above each slot of a `service` stands which files fill it, so that a call towards a higher folder can be followed without
// a search. `npm run fix` writes these lines, also after files have moved.
import path from "node:path";
import { IMPORT, importedFile } from "./code_files.mjs";
import { root } from "./prepare.mjs";

const SLOT = /^(?:\/\/ Filled .*\n)*((?:export )?const (\w+) = service[<(])/gm;
const PROVIDED = /\bprovide\(\s*(\w+)/g;
/** Tests and measurements fill slots for themselves. */
const FOR_ITSELF = /\.test\.tsx?$|\/test_[^/]+$|^(?:bench|e2e)\//;

/** The files in which these lines are not true, each with the text that it should have. */
export function findWrongSlotLines(texts) {
  const fillers = findFillers(texts);
  const rightTexts = new Map();
  for (const [file, text] of texts) {
    const rightText = text.replaceAll(SLOT, (_, declaration, name) => {
      const places = [...(fillers.get(`${file} ${name}`) ?? [])].sort();
      const lines = places.map((place) => `// Filled in ${path.relative(root, place)}\n`);
      return (lines.join("") || "// Filled nowhere\n") + declaration;
    });
    if (rightText !== text) rightTexts.set(file, rightText);
  }
  return rightTexts;
}

/** By the file and the name of a slot, as "file name". */
function findFillers(texts) {
  const fillers = new Map();
  for (const [file, text] of texts) {
    if (FOR_ITSELF.test(path.relative(root, file)) || !text.includes("provide(")) continue;
    const slots = new Map();
    for (const [, names, from] of text.matchAll(IMPORT)) {
      for (const [, name, nameHere = name] of names.matchAll(/([\w$]+)(?: as ([\w$]+))?/g)) {
        slots.set(nameHere, `${importedFile(file, from)} ${name}`);
      }
    }
    for (const [, name] of text.matchAll(PROVIDED)) {
      const slot = slots.get(name) ?? `${file} ${name}`;
      fillers.set(slot, (fillers.get(slot) ?? new Set()).add(file));
    }
  }
  return fillers;
}
