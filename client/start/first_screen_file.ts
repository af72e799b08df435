import path from "node:path";
import type { Rolldown } from "vite";

const client = path.resolve(import.meta.dirname, "..");

/** What every first screen loads behind the page's first script, as it is named in its `import()`. */
const PARTS = [
  "start/editor.ts",
  "pages/notes/notes_page.tsx",
  "window/panes/caret_over_reloads.ts",
  "start/routes/learning_routes.tsx",
  "start/routes/quiz_routes.tsx",
  "start/global_keys.ts",
  "window/toolbar/floating_toolbar.tsx",
  "editor/outline/search_portals.ts",
  "editor/outline/badges/card_frame.ts",
  "editor/query_builder/search_portal_headers.ts",
  "editor/tables/note_properties.ts",
  "model/zib/seldom_methods.ts",
  "reader/highlights/highlight_places.ts",
].map((part) => path.join(client, part));

/**
 * Puts these parts into one file. By itself the bundler makes more than two hundred of them, since other features need some of the
 * same code, and the browser learns of each only from the one before.
 */
export function firstScreenFiles(): Rolldown.CodeSplittingGroup[] {
  let modules: Set<string> | undefined;
  return [
    // As without groups.
    { name: "index", tags: ["$initial"], priority: 1, includeDependenciesRecursively: false },
    {
      name(id, bundler) {
        modules ??= findModules((id) => bundler.getModuleInfo(id)?.importedIds ?? []);
        return modules.has(id) ? "first_screen" : null;
      },
      includeDependenciesRecursively: false,
    },
  ];
}

function findModules(importsOf: (id: string) => string[]): Set<string> {
  const missing = PARTS.filter((part) => importsOf(part).length === 0);
  if (missing.length > 0) throw new Error(`The first screen has other parts now, not ${missing}`);
  const found = new Set(PARTS);
  for (const id of found) for (const next of importsOf(id)) found.add(next);
  return found;
}
