import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { DatabaseCommands } from "./database_commands.ts";
import { SQLiteDatabaseDirectory } from "./database_directory.ts";

test("what is printed of a slow statement tells nothing of people's notes", async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-commands-"));
  const databases = new SQLiteDatabaseDirectory(folder);
  const log = vi.spyOn(console, "log").mockImplementation(() => {});
  let time = 0;
  vi.spyOn(Date, "now").mockImplementation(() => (time += 2000));
  const values = [{ text: "SELECT ? AS word", values: ["secret"] }];
  const { result } = await new DatabaseCommands(databases).handleQueries({
    type: "runQueries",
    dbName: "kessaro-a",
    queries: { type: "usual", values },
  });
  expect(result[0]!.rows).toEqual([{ word: "secret" }]);
  const printed = JSON.stringify(log.mock.calls);
  expect(printed).toContain("SELECT ? AS word");
  expect(printed).not.toContain("secret");
  vi.restoreAllMocks();
  databases.closeAll();
  rmSync(folder, { recursive: true });
});
