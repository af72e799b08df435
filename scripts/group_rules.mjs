// Some rooms are divided into groups, which have an order as the rows have. What stands loose in a room belongs to none: it
// may ask any group, but no group below one that it asks may ask it.
import path from "node:path";
import { importedFile } from "./code_files.mjs";
import { root } from "./prepare.mjs";

/** From the ground up: a group imports from itself and from groups before it. */
const groupsOfRooms = {
  runtime: ["signals", "waiting", "values", "window"],
  learning: ["plan", "lessons", "quizzes", "reading", "plan_screens"],
  queue: ["goal", "practice", "schedules", "overview", "card_cache", "practice_screens"],
  window: [
    "leaving",
    "routes",
    "errors",
    "tabs",
    "looks",
    "panes",
    "toolbar",
    "documents",
    "application_menu",
    "language",
    "updates",
    "sync_status",
    "trouble",
    "sidebar",
    "screen",
  ],
  pages: [
    "phone",
    "account",
    "landing",
    "notes",
    "todos",
    "banners",
    "clipper",
    "assistant",
    "debug_report",
    "settings",
  ],
  start: ["feature_places", "routes"],
};

const ANY_IMPORT = /(?:\bfrom|\bimport|\bimport\()\s*"([.#][^"]+)"/g;

/** Answers what is wrong, one line each. */
export function findImportsAgainstGroups(texts) {
  return Object.entries(groupsOfRooms).flatMap(([room, groups]) => complaintsAbout(room, groups, texts));
}

function complaintsAbout(room, groups, texts) {
  const folder = path.join(root, "client", room);
  const files = [...texts.keys()].filter((file) => file.startsWith(folder + path.sep));
  const importsOf = new Map(
    files.map((file) => [
      file,
      [...texts.get(file).matchAll(ANY_IMPORT)]
        .map(([, from]) => importedFile(file, from))
        .filter((to) => texts.has(to)),
    ]),
  );
  const nameOf = (file) => path.relative(root, file).split(path.sep).join("/");
  const partOf = (file) => nameOf(file).split("/")[2];
  const ownRank = (file) => groups.indexOf(partOf(file));
  const asked = new Set();
  /** Of a loose file, that of the highest group that it asks, perhaps through others. */
  const rankOf = (file) => {
    if (ownRank(file) >= 0 || asked.has(file)) return ownRank(file);
    asked.add(file);
    const rank = Math.max(-1, ...(importsOf.get(file) ?? []).map(rankOf));
    asked.delete(file);
    return rank;
  };
  const unlisted = new Set(files.map(partOf).filter((name) => !name.includes(".") && !groups.includes(name)));
  return [
    ...[...unlisted].map((name) => `Give client/${room}/${name} its place in scripts/group_rules.mjs.`),
    ...files.flatMap((file) =>
      importsOf
        .get(file)
        .filter((to) => ownRank(file) >= 0 && importsOf.has(to) && rankOf(to) > ownRank(file))
        .map((to) => `${nameOf(file)} imports ${nameOf(to)}, which belongs above it: see scripts/group_rules.mjs.`),
    ),
  ];
}
