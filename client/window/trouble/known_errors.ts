import { tellsOfMissingNotes } from "#libs/shared/sqlite_wire.ts";

/** The engine's words for a file that is cut, overwritten or not one of its own. */
export const DAMAGE = /disk image is malformed|file is not a database/;

/** Such an error has a screen, and needs no other words. */
export function hasScreenOfItsOwn(errorText: string): boolean {
  return tellsOfMissingNotes(errorText) || DAMAGE.test(errorText);
}
