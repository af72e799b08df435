import { whenSqliteServerStarted } from "./server_state.ts";

/**
 * Makes all indexes of a database anew from its rows: cures searches that miss rows or fail. With `mayMissRows` it goes on around rows
 * that can't be read; then it answers where the damaged file lies.
 */
export const repairDatabase = (databaseName: string, options: { mayMissRows: boolean }): Promise<string> =>
  askServer("db-repair", databaseName, options);

/**
 * Puts a database that cannot be used out of the way, and answers where it lies now. Nothing is erased: somebody may still
 * get notes out of it. The application has to start anew afterwards.
 */
export const moveDatabaseAside = (databaseName: string): Promise<string> => askServer("db-move-aside", databaseName);

/** It is opened anew, at the place that the settings name then, as soon as somebody asks for it. */
export async function closeDatabaseFile(databaseName: string): Promise<void> {
  await askServer("db-close", databaseName);
}

async function askServer(
  route: "db-close" | "db-move-aside" | "db-repair",
  databaseName: string,
  options: Record<string, boolean> = {},
): Promise<string> {
  const { port, authToken } = await whenSqliteServerStarted();
  const fields = new URLSearchParams({ dbName: databaseName });
  for (const [name, value] of Object.entries(options)) fields.set(name, String(value));
  const address = `http://127.0.0.1:${port}/${route}?${fields}`;
  const response = await fetch(address, { headers: { Authorization: `Basic ${authToken}` } });
  const answer = await response.text();
  if (!response.ok) throw new Error(answer);
  return answer;
}
