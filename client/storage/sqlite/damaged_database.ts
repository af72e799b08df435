import { ipcExists, ipcRenameFile } from "#client/runtime/desktop_host.ts";
import { whenSqliteServerStarted } from "./server_state.ts";

/** Makes all indexes of a database anew from its rows: cures searches that miss rows or fail. */
export async function rebuildIndexes(databaseName: string): Promise<void> {
  await askServer("rebuild-indexes", databaseName);
}

/**
 * Puts a database that cannot be used out of the way, and answers where it lies now. Nothing is erased: somebody may still
 * get notes out of it. The application has to start anew afterwards.
 */
export async function moveDatabaseAside(databaseName: string): Promise<string> {
  const file = await askServer("db-path", databaseName);
  await askServer("db-close", databaseName);
  const time = new Date().toISOString().slice(0, 19).replaceAll(":", "-");
  const target = file.replace(/\.db$/, ` until ${time}.db`);
  const moved: string[] = [];
  try {
    // The log goes first: left alone it would be taken for that of the next database.
    for (const suffix of ["-wal", "-shm", ""]) {
      if (!(await ipcExists(file + suffix))) continue;
      await ipcRenameFile(file + suffix, target + suffix);
      moved.push(suffix);
    }
  } catch (error) {
    // Without its log a database lacks what was written last.
    for (const suffix of moved) await ipcRenameFile(target + suffix, file + suffix);
    throw error;
  }
  return target;
}

async function askServer(route: "db-path" | "db-close" | "rebuild-indexes", databaseName: string): Promise<string> {
  const { port, authToken } = await whenSqliteServerStarted();
  const address = `http://127.0.0.1:${port}/${route}?dbName=${encodeURIComponent(databaseName)}`;
  const response = await fetch(address, { headers: { Authorization: `Basic ${authToken}` } });
  const answer = await response.text();
  if (!response.ok) throw new Error(answer);
  return answer;
}
