import { service } from "#libs/shared/service.ts";
import type { Database } from "../documents/database.ts";
import type { MadeChanges } from "../documents/made_changes.ts";

export type HeavyFunction = (...args: any[]) => unknown;

/** The code of the named functions, where they run: in the heavy worker. Each is loaded when it is first called. */
// Filled in workers/heavy/main.ts
export const heavyFunctionModules = service<Record<string, () => Promise<HeavyFunction>>>("heavyFunctionModules", {});

/** Filled by a page that has no heavy worker. */
// Filled in client/storage/browser/only_window.ts
export const onlyWindow = service<{
  /** Until no other window writes to the database any more. */
  waitUntilAlone(): Promise<void>;
  hasUnstoredChanges(): boolean;
  unstoredChanges(): MadeChanges[];
  /** Told of each stored knowledge base as it opens. */
  follow(database: Database): void;
}>("onlyWindow", {
  async waitUntilAlone() {},
  hasUnstoredChanges: () => false,
  unstoredChanges: () => [],
  follow() {},
});

/** Told at a start, when changes of an earlier page could not be saved this time either. They stay kept. */
// Filled in client/start/page_services.ts
export const refusedChanges = service<{ tell(changes: readonly MadeChanges[]): void }>("refusedChanges", { tell() {} });
