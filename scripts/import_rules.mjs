// Which folder may import which: one list, from which the rules in biome.json are made. `npm run check` fails when they
// differ or when a folder of `client/` stands in no row; `npm run fix` writes them anew. What else hangs on who
// imports what is looked at here too: exports that nothing uses, and the lines that say where a slot is filled.
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import { IMPORT, readCode } from "./code_files.mjs";
import { findWrongSlotLines } from "./filled_slots.mjs";
import { findImportsAgainstGroups } from "./group_rules.mjs";
import { root } from "./prepare.mjs";
import { findUnusedExports } from "./unused_exports.mjs";

/** From the ground up: a folder imports from itself and from rows before its own. */
const rows = [
  ["runtime"],
  ["records"],
  ["diagnostics"],
  ["storage"],
  ["settings"],
  ["model"],
  ["ai_calls", "cards", "search"],
  ["ui"],
  ["editor"],
  // One folder a feature. They meet through slots.
  [
    "admin",
    "ai",
    "ai_agent",
    "audio",
    "calendar",
    "community",
    "courses",
    "devtools",
    "drawing",
    "exams",
    "finder",
    "graph_view",
    "import_export",
    "learning",
    "onboarding",
    "plugins",
    "queue",
    "reader",
    "support",
  ],
  // The window around the screens, the pages that belong to no feature, and what brings all together.
  ["window"],
  ["pages"],
  ["start"],
];

/** Features that stand on others. */
const alsoImports = {
  reader: ["drawing"],
  ai_agent: ["ai"],
  learning: ["ai", "ai_agent"],
  community: ["ai", "ai_agent", "learning"],
  onboarding: ["ai", "ai_agent", "learning", "community"],
};

/** From here on, a knowledge base is named by its id: who asks says which one, also when it is the one in the window. */
const withIdsOnly = rows.slice(5).flat();
/** These also load in workers and Node. */
const withoutReact = rows.slice(0, 7).flat();
/** From here on, tests may start a SQLite server. */
const withTestServer = rows.slice(3).flat();

const libraries = { shared: [], shell: ["shared"], sqlite_server: ["shared"], desktop: ["shared", "shell"] };

const folders = rows.flat();

function rulesOfClient(folder) {
  const row = rows.findIndex((names) => names.includes(folder));
  const allowed = [...rows.slice(0, row).flat(), ...(alsoImports[folder] ?? []), folder];
  const others = folders.filter((name) => name !== folder);
  return rules(`client/${folder}`, [
    {
      group: [
        "#client/**",
        "#workers/**",
        "#libs/**",
        "!#libs/shared/**",
        ...(withTestServer.includes(folder) ? ["!#libs/sqlite_server/test_server.ts"] : []),
        ...allowed.map((name) => `!#client/${name}/**`),
      ],
      message: `client/${folder} may import only from itself and from folders below it (see ARCHITECTURE.md).`,
    },
    { group: [`**/../{${others}}/**`], message: "Write imports across folders as #client/… or #libs/…." },
    ...(withIdsOnly.includes(folder)
      ? [
          {
            group: ["#client/storage/ids/**"],
            importNamePattern: "CURRENT_KNOWLEDGE_BASE|resolveKnowledgeBaseId",
            message: "Ask currentKnowledgeBaseId() where the work begins, and pass the id on.",
          },
        ]
      : []),
    ...(withoutReact.includes(folder)
      ? [
          {
            group: ["react", "react-dom", "react-dom/**"],
            message: "This folder also loads in workers and Node: no React here.",
          },
        ]
      : []),
  ]);
}

function rulesOfLibrary(folder) {
  const below = libraries[folder].map((name) => `libs/${name}`);
  return rules(`libs/${folder}`, [
    {
      group: ["#client/**", "#workers/**", "#libs/**", ...[`libs/${folder}`, ...below].map((name) => `!#${name}/**`)],
      message: `libs/${folder} may import only from ${["itself", ...below].join(" and ")} (see ARCHITECTURE.md).`,
    },
  ]);
}

function rules(folder, patterns) {
  const noRestrictedImports = { level: "error", options: { patterns } };
  return { includes: [`${folder}/**`], linter: { rules: { style: { noRestrictedImports } } } };
}

const configurationFile = path.join(root, "biome.json");
const configuration = JSON.parse(readFileSync(configurationFile, "utf8"));
const overrides = [...folders.map(rulesOfClient), ...Object.keys(libraries).map(rulesOfLibrary)];

const unlisted = readdirSync(path.join(root, "client"), { withFileTypes: true })
  .filter((entry) => entry.isDirectory() && entry.name !== "public" && !folders.includes(entry.name))
  .map(({ name }) => `client/${name}`);
if (unlisted.length > 0) {
  console.error(`Give ${unlisted.join(", ")} a row in scripts/import_rules.mjs: without one it could import anything.`);
  process.exitCode = 1;
} else if (!isDeepStrictEqual(configuration.overrides, overrides)) {
  if (process.argv.includes("--write")) {
    writeFileSync(configurationFile, JSON.stringify({ ...configuration, overrides }));
  } else {
    console.error("The import rules in biome.json are not those of scripts/import_rules.mjs: run `npm run fix`.");
    process.exitCode = 1;
  }
}

/** Whoever sends a file for another reason than that AI reads it. All others go through the first, which asks whether they may. */
const mayUpload = [
  "client/ai_calls/calls/sent_files.ts",
  "client/ai_agent/controller/added_images.ts",
  "client/ai_agent/controller/support.ts",
  "client/audio/recording/queued_recordings.ts",
  "client/audio/transcripts/transcript_files.ts",
  "client/community/sharing/seen_images.ts",
  "client/import_export/uploads/background_uploads.ts",
  "client/support/message_support.tsx",
];

function findUploads(texts) {
  return [...texts].flatMap(([file, text]) => {
    const name = path.relative(root, file).split(path.sep).join("/");
    const uploads = [...text.matchAll(IMPORT)].some(
      ([, names, from]) => /\buploadFile\b/.test(names) && from.endsWith("/file_uploads.ts"),
    );
    return uploads && !mayUpload.includes(name)
      ? `${name}: send files with \`sendFile\`, which spares private notes.`
      : [];
  });
}

const texts = readCode();
const rightTexts = findWrongSlotLines(texts);
if (process.argv.includes("--write")) {
  for (const [file, text] of rightTexts) writeFileSync(file, text);
} else {
  const complaints = [...findImportsAgainstGroups(texts), ...findUnusedExports(texts), ...findUploads(texts)];
  for (const file of rightTexts.keys()) {
    complaints.push(`${path.relative(root, file)}: its slots are filled elsewhere than it says. Run \`npm run fix\`.`);
  }
  for (const complaint of complaints) {
    console.error(complaint);
    process.exitCode = 1;
  }
}
