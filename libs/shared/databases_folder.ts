import { launchFacts } from "./launch_facts.ts";

/**
 * Where the knowledge bases lie, for programs of Node. Development and staging have a folder of their own: two applications
 * at once on the same databases would overwrite each other's notes.
 */
export function databasesFolder(homeFolder: string): string {
  const isApart = launchFacts.isStaging || Boolean(process.env.KESSARO_DEV_SERVER);
  return `${homeFolder}/${isApart ? "kessaro-dev" : "kessaro"}`;
}
