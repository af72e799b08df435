import { FILE_MISSING, FOLDER_MISSING } from "#libs/shared/sqlite_wire.ts";

/** The engine's words for a file that is cut, overwritten or not one of its own. */
export const DAMAGE = /disk image is malformed|file is not a database/;

/** Such an error has a screen, and needs no other words. */
export function hasScreenOfItsOwn(errorText: string): boolean {
  return [FOLDER_MISSING, FILE_MISSING].some((words) => errorText.includes(words)) || DAMAGE.test(errorText);
}
